// How long a walk of the private MIB takes, beside one of as many constants in a plain agent on the
// same library, and how late the blocks start while walks repeat.

#include "Measure.h"
#include <RunningModule.h>
#include <Snmp/Mib.h>
#include <bsp/Guard.h>
#include <bsp/Processor.h>
#include <rackio/MeasuringSupply.h>

// Each needs those before it.
// clang-format off
#include <net-snmp/net-snmp-config.h>
#include <net-snmp/net-snmp-includes.h>
#include <net-snmp/agent/net-snmp-agent-includes.h>
// clang-format on

#include <arpa/inet.h>
#include <csignal>
#include <sys/prctl.h>

namespace {

constexpr int VARIABLES = 408, ROUNDS = 41;
constexpr std::uint16_t MODULE_PORT = 1161;

sockaddr_in placeOf(const std::string& address, std::uint16_t port) {
    return {AF_INET, htons(port), {inet_addr(address.c_str())}};
}

/// Starts a process that ends with this one, and answers where it listens.
sockaddr_in startPlainAgent() {
    char onlyModules[] = "none";
    const std::string address = "127.122.0.1";
    const auto port = static_cast<std::uint16_t>(20000 + getpid() % 10000);
    if (fork() != 0)
        return placeOf(address, port);
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    netsnmp_ds_set_boolean(NETSNMP_DS_APPLICATION_ID, NETSNMP_DS_AGENT_DISABLE_PERL, true);
    add_to_init_list(onlyModules);
    init_agent("plain");
    snmp::walk(snmp::privateMib(), snmp::PRIVATE_MIB, [](const auto& node, const auto& identifier) {
        static int constant = 1;
        std::vector<oid> instance(identifier.begin(), identifier.end());
        instance.push_back(0);
        if (node.read)
            netsnmp_register_read_only_int_instance(node.name.c_str(), instance.data(),
                                                    instance.size(), &constant, nullptr);
    });
    netsnmp_session session;
    snmp_sess_init(&session);
    session.callback = handle_snmp_packet;
    const std::string place = "udp:" + address + ":" + std::to_string(port);
    snmp_add(&session, netsnmp_transport_open_server("plain", place.c_str()), nullptr, nullptr);
    for (;;)
        agent_check_and_process(true);
}

/// An answer, with the type of a request, asks for the variable behind its own.
void walk(const sockaddr_in& agent) {
    constexpr char FIRST[] = "\x30\x28\2\1\1\4\6public\xA1\x1B\2\1\1\2\1\0\2\1\0\x30\x10\x30\x0E"
                             "\6\x0A\x2B\6\1\4\1\x83\xD2\x41\1\3\5\0";
    constexpr std::size_t TYPE_AT = 13; ///< in a message shorter than 128 bytes
    constexpr timeval PATIENCE{10, 0};
    const int manager = socket(AF_INET, SOCK_DGRAM, 0);
    setsockopt(manager, SOL_SOCKET, SO_RCVTIMEO, &PATIENCE, sizeof PATIENCE);
    unsigned char message[128];
    ssize_t length = sizeof FIRST - 1;
    std::copy_n(FIRST, length, message);
    for (int row = 0; row < VARIABLES; ++row) {
        sendto(manager, message, length, 0, reinterpret_cast<const sockaddr*>(&agent),
               sizeof agent);
        length = recv(manager, message, sizeof message, 0);
        if (length <= 0 || message[TYPE_AT] != SNMP_MSG_RESPONSE)
            bsp::endForMistake("No answer for row %d", row);
        message[TYPE_AT] = SNMP_MSG_GETNEXT;
    }
    close(manager);
}

} // namespace

int main() {
    const sockaddr_in plain = startPlainAgent(); // before there are threads
    const RunningModule module;
    const sockaddr_in own = placeOf(module.address, MODULE_PORT);
    {
        const processor::Visitor visitor("Benchmark", 16);
        ps_setup.fill(NO_SUPPLY);
    }
    std::vector<double> ofModule, ofConstants;
    for (int round = 0; round < ROUNDS; ++round) {
        ofModule.push_back(medianMicroseconds(1, [&] { walk(own); }));
        ofConstants.push_back(medianMicroseconds(1, [&] { walk(plain); }));
    }
    std::printf("A walk takes %.1f ms, one of constants %.1f ms: %.2f times (at most 1.5)\n",
                median(ofModule) / 1000, median(ofConstants) / 1000,
                median(ofModule) / median(ofConstants));
    module.reportLateness("while walks repeat", {[&] { walk(own); }});
    module.finish();
}
