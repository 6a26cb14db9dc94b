// net-snmp decodes the requests, finds the variables, runs the phases of a set and encodes the
// answers. It gets its datagrams from our sockets and knows nothing of the machine: init_snmp,
// which reads configuration files, stored state and MIB files, is never called, and none of the
// library's own modules is started.

#include "Agent.h"

#include <bsp/Guard.h>
#include <bsp/Processor.h>

// Each needs those before it.
// clang-format off
#include <net-snmp/net-snmp-config.h>
#include <net-snmp/net-snmp-includes.h>
#include <net-snmp/agent/net-snmp-agent-includes.h>
#include <net-snmp/agent/agent_callbacks.h>
#include <net-snmp/library/large_fd_set.h>
// clang-format on

#include <algorithm>
#include <map>

namespace snmp::agent {
namespace {

/// Of a request. Decoding it holds the processor.
constexpr int LONGEST_MESSAGE = 4096;
constexpr int USUAL_CACHE = -1; ///< of the places that the library has looked up

Communities communities;
std::map<const Socket*, netsnmp_session*> sessions;

// --- who is let in -------------------------------------------------------------------------------

/// Takes the same time wherever they differ.
bool isCommunity(std::span<const u_char> given, const std::string& community) {
    if (community.empty() || given.size() != community.size())
        return false;
    unsigned difference = 0;
    for (std::size_t i = 0; i < community.size(); ++i)
        difference |= given[i] ^ static_cast<u_char>(community[i]);
    return difference == 0;
}

/// Looks at the head of a message only: a stranger's is not decoded, which may take a millisecond.
bool mayRead(u_char* message, std::size_t length) {
    u_char community[COMMUNITY_MAX_LEN];
    std::size_t size = sizeof community;
    long version;
    return snmp_comstr_parse(message, &length, community, &size, &version) &&
           (isCommunity({community, size}, communities.read) ||
            isCommunity({community, size}, communities.write));
}

/// Only requests reach the agent.
int admit(int operation, netsnmp_session* session, int id, netsnmp_pdu* pdu, void* state) {
    constexpr int HANDLED = 1;
    constexpr std::array REQUESTS{SNMP_MSG_GET, SNMP_MSG_GETNEXT, SNMP_MSG_GETBULK, SNMP_MSG_SET};
    if (operation != NETSNMP_CALLBACK_OP_RECEIVED_MESSAGE ||
        std::ranges::count(REQUESTS, pdu->command) == 0)
        return HANDLED;
    return handle_snmp_packet(operation, session, id, pdu, state);
}

/// Is asked for each variable of a request; a refusal answers noAccess.
int checkAccess(int, int, void* question, void*) {
    auto& view = *static_cast<view_parameters*>(question);
    const netsnmp_pdu& pdu = *view.pdu;
    if (pdu.command == SNMP_MSG_SET &&
        !isCommunity({pdu.community, pdu.community_len}, communities.write))
        view.errorcode = VACM_NOACCESS;
    return SNMP_ERR_NOERROR;
}

// --- values --------------------------------------------------------------------------------------

std::vector<oid> toLibrary(const Oid& identifier) {
    return {identifier.begin(), identifier.end()};
}

void encode(netsnmp_variable_list& field, Type type, const Value& value) {
    const auto put = [&](u_char tag, const auto& parts) {
        snmp_set_var_typed_value(&field, tag, parts.data(), parts.size() * sizeof parts[0]);
    };
    switch (type) {
    case Type::Integer:
        return put(ASN_INTEGER, std::array{long{std::int32_t(std::get<std::uint32_t>(value))}});
    case Type::Counter:
        return put(ASN_COUNTER, std::array{u_long{std::get<std::uint32_t>(value)}});
    case Type::TimeTicks:
        return put(ASN_TIMETICKS, std::array{u_long{std::get<std::uint32_t>(value)}});
    case Type::Text:
        return put(ASN_OCTET_STR, std::get<std::string>(value));
    case Type::IpAddress:
        return put(ASN_IPADDRESS, std::get<Address>(value));
    case Type::ObjectId:
        return put(ASN_OBJECT_ID, toLibrary(std::get<Oid>(value)));
    case Type::Branch:
        break;
    }
}

// Managers write texts and integers only.

int errorOf(const netsnmp_variable_list& field, const Syntax& syntax) {
    return syntax.type == Type::Text
               ? netsnmp_check_vb_type_and_max_size(&field, ASN_OCTET_STR, syntax.maximum)
               : netsnmp_check_vb_int_range(&field, 0, static_cast<int>(syntax.maximum));
}

Value decode(const netsnmp_variable_list& field) {
    if (field.type == ASN_OCTET_STR)
        return std::string(field.val.string, field.val.string + field.val_len);
    return static_cast<std::uint32_t>(*field.val.integer);
}

/// A set acts in the commit phase, which comes only when all its variables are acceptable.
int handle(netsnmp_mib_handler*, netsnmp_handler_registration* registration,
           netsnmp_agent_request_info* phase, netsnmp_request_info* requests) {
    const Node& node = *static_cast<const Node*>(registration->my_reg_void);
    for (netsnmp_request_info* request = requests; request; request = request->next) {
        processor::poll();
        netsnmp_variable_list& field = *request->requestvb;
        if (phase->mode == MODE_GET)
            encode(field, node.syntax.type, node.read());
        else if (phase->mode == MODE_SET_COMMIT)
            node.write(decode(field));
        else if (phase->mode == MODE_SET_RESERVE1)
            if (const int error = errorOf(field, node.syntax))
                netsnmp_set_request_error(phase, request, error);
    }
    return SNMP_ERR_NOERROR;
}

bool registerVariable(const Node& node, const Oid& identifier) {
    netsnmp_handler_registration* registration = netsnmp_create_handler_registration(
        node.name.c_str(), handle, toLibrary(identifier).data(), identifier.size(),
        node.write ? HANDLER_CAN_RWRITE : HANDLER_CAN_RONLY);
    if (!registration)
        return false;
    registration->my_reg_void = const_cast<Node*>(&node);
    return (node.write ? netsnmp_register_scalar(registration)
                       : netsnmp_register_read_only_scalar(registration)) == MIB_REGISTERED_OK;
}

// --- the way to the sockets ----------------------------------------------------------------------

Socket& socketOf(const netsnmp_transport* transport) {
    return *static_cast<Socket*>(transport->data);
}

/// The library keeps the peer of a message with it, and frees it.
void notePeer(const SocketAddress& peer, void*& note, int& length) {
    note = netsnmp_memdup(&peer, sizeof peer);
    length = sizeof peer;
}

int receive(netsnmp_transport* transport, void* buffer, int size, void** peer, int* peerLength) {
    SocketAddress sender;
    const int length =
        socketOf(transport).recvfrom(buffer, std::min(size, LONGEST_MESSAGE), sender);
    if (length <= 0 || !mayRead(static_cast<u_char*>(buffer), static_cast<std::size_t>(length)))
        return -1;
    notePeer(sender, *peer, *peerLength);
    return length;
}

int transmit(netsnmp_transport* transport, const void* message, int length, void** peer, int*) {
    const auto& to = *static_cast<const SocketAddress*>(*peer);
    return socketOf(transport).sendto(message, length, to) ? length : -1;
}

} // namespace

void start(Communities admitted) {
    communities = std::move(admitted);
    netsnmp_register_loghandler(NETSNMP_LOGHANDLER_NONE, LOG_DEBUG);
    netsnmp_ds_set_boolean(NETSNMP_DS_LIBRARY_ID, NETSNMP_DS_LIB_DISABLE_V3, true);
    netsnmp_ds_set_boolean(NETSNMP_DS_APPLICATION_ID, NETSNMP_DS_AGENT_DISABLE_PERL, true);
    char onlyModules[] = "none";
    add_to_init_list(onlyModules);
    if (init_agent("qkrm") != 0 ||
        snmp_register_callback(SNMP_CALLBACK_APPLICATION, SNMPD_CALLBACK_ACM_CHECK, checkAccess,
                               nullptr) != SNMPERR_SUCCESS)
        bsp::endForMistake("The SNMP agent cannot start");
    // Without it the library seeks each variable of a walk from the beginning of its list.
    netsnmp_set_lookup_cache_size(USUAL_CACHE);
}

bool serve(const Node& branch, const Oid& identifier) {
    bool all = true;
    walk(branch, identifier, [&](const Node& node, const Oid& own) {
        all = all && (node.syntax.type == Type::Branch || registerVariable(node, own));
    });
    return all;
}

void attach(Socket& socket) {
    netsnmp_transport* transport = SNMP_MALLOC_TYPEDEF(netsnmp_transport);
    transport->sock = socket.descriptor();
    transport->data = &socket;
    transport->msgMaxSize = LONGEST_MESSAGE;
    transport->f_recv = receive;
    transport->f_send = transmit;

    netsnmp_session session;
    snmp_sess_init(&session);
    session.callback = admit;
    session.isAuthoritative = SNMP_SESS_AUTHORITATIVE;
    sessions[&socket] = snmp_add(&session, transport, nullptr, nullptr);
    if (!sessions[&socket])
        bsp::endForMistake("The SNMP agent cannot use its socket");
}

void answer(Socket& socket) {
    netsnmp_large_fd_set ready;
    netsnmp_large_fd_set_init(&ready, FD_SETSIZE);
    NETSNMP_LARGE_FD_ZERO(&ready);
    NETSNMP_LARGE_FD_SET(socket.descriptor(), &ready);
    snmp_read2(&ready);
    netsnmp_large_fd_set_cleanup(&ready);
}

void sendColdStart(Socket& socket, const SocketAddress& to, const Oid& enterprise,
                   std::uint32_t upTime) {
    const std::string& community = communities.read;
    netsnmp_pdu* trap = snmp_pdu_create(SNMP_MSG_TRAP);
    trap->version = SNMP_VERSION_1;
    trap->community = static_cast<u_char*>(netsnmp_memdup(community.c_str(), community.size() + 1));
    trap->community_len = community.size();
    trap->enterprise = snmp_duplicate_objid(toLibrary(enterprise).data(), enterprise.size());
    trap->enterprise_length = enterprise.size();
    std::ranges::copy(socket.local().ip, trap->agent_addr);
    trap->trap_type = SNMP_TRAP_COLDSTART;
    trap->time = upTime;
    notePeer(to, trap->transport_data, trap->transport_data_length);
    if (snmp_send(sessions.at(&socket), trap) == 0)
        snmp_free_pdu(trap);
}

} // namespace snmp::agent
