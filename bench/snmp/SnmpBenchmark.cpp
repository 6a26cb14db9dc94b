// How long a walk of the private MIB takes, beside one of as many constants in a plain agent on the
// same library, and how late the blocks start while walks repeat or a stranger floods the
// agent. The web benchmark runs walks and pages at once.

#include "Manager.h"
#include <Measure.h>
#include <RunningModule.h>
#include <Snmp/Mib.h>

// Each needs those before it.
// clang-format off
#include <net-snmp/net-snmp-config.h>
#include <net-snmp/net-snmp-includes.h>
#include <net-snmp/agent/net-snmp-agent-includes.h>
// clang-format on

#include <csignal>
#include <sys/prctl.h>

namespace {

using namespace manager;
using namespace std::string_literals;

constexpr int ROUNDS = 41;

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

/// Requests that would take long to decode, with a wrong community.
RunningModule::Load flood(const sockaddr_in& agent) {
    const auto field = [](char tag, const std::string& content) {
        const std::size_t size = content.size();
        return std::string{tag, '\x82', char(size >> 8), char(size)} + content;
    };
    std::string variables;
    while (variables.size() < 4000)
        variables += "\x30\5\6\1\x2B\5\0"s;
    const std::string request = field('\xA0', "\2\1\1\2\1\0\2\1\0"s + field(0x30, variables));
    return [agent, message = field(0x30, "\2\1\1\4\6nobody" + request),
            connection = socket(AF_INET, SOCK_DGRAM, 0)] {
        sendto(connection, message.data(), message.size(), 0,
               reinterpret_cast<const sockaddr*>(&agent), sizeof agent);
    };
}

} // namespace

int main() {
    const sockaddr_in plain = startPlainAgent(); // before there are threads
    const RunningModule module;
    const sockaddr_in own = placeOf(module.address, MODULE_PORT);
    deselectSupplies();
    std::vector<double> ofModule, ofConstants;
    for (int round = 0; round < ROUNDS; ++round) {
        ofModule.push_back(medianMicroseconds(1, [&] { walk(own); }));
        ofConstants.push_back(medianMicroseconds(1, [&] { walk(plain); }));
    }
    const double measured = median(ofModule) / 1000, constants = median(ofConstants) / 1000;
    report("a walk against one of constants", measured / constants, "times", atMost(1.5),
           worded("%.1f ms against %.1f", measured, constants));
    module.reportLateness("walks", {[&] { walk(own); }});
    module.reportLateness("a stranger's flood", {flood(own)});
    module.finish();
}
