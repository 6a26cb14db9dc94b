// Everything is registered before the agent's thread runs, so no request finds half a MIB.

#include <Snmp/Snmp.h>

#include "Agent.h"
#include "SystemGroup.h"
#include <Platform/HostInterface.h>
#include <Platform/Rtos.h>
#include <Platform/Service.h>
#include <bsp/Guard.h>
#include <bsp/IpAddress.h>
#include <bsp/Kernel.h>

#include <algorithm>

namespace snmp {
namespace {

Service
    service({.name = "SNMP agent", .type = Socket::Datagram, .port = 1161, .setting = "snmp-port"});
settings::Secret readCommunity("snmp-read-community", "public",
                               "SNMP community that reads; an empty one lets nobody in");
settings::Secret writeCommunity("snmp-write-community", "k5t8v6x9",
                                "SNMP community that also sets; an empty one lets nobody in");
settings::Address trapAddress("snmp-trap-address", "192.168.164.1",
                              "gets the trap coldStart; from a loopback address only another does");
settings::Port trapPort("snmp-trap-port", "162", "UDP port that the trap is sent to");

/// By interface. They outlast the thread that waits for them.
std::array<Socket, 2>& sockets() {
    static auto* const both = new std::array<Socket, 2>;
    return *both;
}

void registerGroup(const Node& group, const Oid& identifier, const std::string& name) {
    if (!agent::serve(group, identifier))
        bsp::endForMistake("Error registering MIB %s with the SNMP agent.", name.c_str());
}

void registerWithSnmpAgent() {
    Oid identifier = PRIVATE_MIB;
    identifier.push_back(0);
    for (const Node& group : privateMib().children) {
        const std::uint32_t number = ++identifier.back();
        registerGroup(group, identifier, "ZARNDEVICEGroup" + std::to_string(number));
    }
}

void snmpRegisterManagementVariables() {
    setDefaultValues();
    registerWithSnmpAgent();
}

/// A module that is on this machine only sends nothing beyond it.
void announceStart() {
    const Address receiver = trapAddress.value();
    if (bsp::isLoopback(settings::interfaceA.value()) && !bsp::isLoopback(receiver))
        return;
    SocketAddress to{.port = trapPort.value()};
    std::ranges::copy(receiver, to.ip);
    agent::sendColdStart(sockets()[0], to, SNMPGetSysObjectID(), sysUpTime());
}

void doSnmpTask(std::uintptr_t) {
    SocketSet waiting;
    for (Socket& socket : sockets())
        waiting.add(socket);
    announceStart();
    for (;; kernel::relinquish()) // threads of the same priority run between two requests
        if (Socket* socket = waiting.await(RTOS_FOREVER))
            agent::answer(*socket);
}

void snmpd_load() {
    constexpr std::uint32_t STACK = 32768, TIME_SLICE = 10, PRIORITY = 8;
    RTOS_CreateThread(doSnmpTask, 0, "SNMPd", STACK, TIME_SLICE, PRIORITY);
}

} // namespace
} // namespace snmp

void startSNMP() {
    using namespace snmp;
    agent::start({readCommunity.value(), writeCommunity.value()});
    registerGroup(systemGroup(), SYSTEM_GROUP, systemGroup().name);
    snmpRegisterManagementVariables();
    for (const std::uint32_t interface : {0, 1}) {
        resetEthernetCounters(interface);
        if (service.listen(sockets()[interface], interface))
            agent::attach(sockets()[interface]);
    }
    snmpd_load();
}
