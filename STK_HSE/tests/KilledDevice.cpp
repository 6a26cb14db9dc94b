// A module for KilledDeviceTest to kill: it starts its stack as the module does, checks that it has
// one assignment and nothing of another, and then takes one after the other until it is killed.
//
//     killed_device DIRECTORY assignments

#include "smk/Smk.h"

#include <CommLib/Stack.h>
#include <HseOd/Smib.h>
#include <KeptProgram.h>
#include <OwnAddress.h>
#include <Platform/NvRam.h>
#include <Platform/Rtos.h>
#include <Platform/Socket.h>
#include <Platform/Traceback.h>
#include <Redund/Redundancy.h>
#include <bsp/Processor.h>
#include <labeling/Identity.h>

using namespace hse;

namespace {

NV_COLDZ std::uint32_t lives;
NV_COLDZ std::uint32_t confirmed; ///< number of the last assignment that was answered

/// Most have an index that the range of another one does not hold.
SSetAssignReqMsgPar assignment(std::uint32_t number) {
    const auto range = static_cast<std::uint16_t>(32 * (1 + number * 7 % 15));
    return {.deviceId = sDeviceIdentification.deviceId,
            .pdTag = padded<32>("TANK"),
            .redundancyState = D3_P_NO_CHANGE,
            .repeatTime = MIN_REPEAT_TIME + number,
            .deviceIndex = static_cast<std::uint16_t>(range - 1),
            .maxDeviceIndex = range,
            .operationalAddress = aaulLocalIpAddressArray[ITF_A]};
}

void start() {
    const bool cold = HrdwVerifyNVRamSignature() != NvRamState::Valid;
    if (cold)
        HrdwEraseNVRam();
    TracebackPowerOn();
    cold ? redundancy().RedundancyFirstStartUp() : redundancy().RedundancyNotFirstStartUp();
    AssemblyDeviceID();
    InitializePersistencyResources();
    RecoveryHsePersistency();
    InitHseStack();
    while (!smkIsOperational() && smkState() != SmkState::NoTag)
        RTOS_Sleep(1);
    if (cold)
        HrdwWriteNVRamSignature();
}

void check() {
    if (sDeviceIdentification.pdTag == BLANK_TAG)
        return require(confirmed == 0, "a confirmed assignment is lost");
    const std::uint32_t number = sNonVolSmkAttribs.hse_repeatTime - MIN_REPEAT_TIME;
    const SSetAssignReqMsgPar whole = assignment(number);
    require(number == confirmed || number == confirmed + 1, "a confirmed assignment is lost");
    require(sDeviceIdentification.deviceIndex == whole.deviceIndex, "another index");
    require(sNonVolRedSmParams.max_dev_index == whole.maxDeviceIndex, "another range");
    confirmed = number;
}

void assign(Socket& host, std::uint32_t number) {
    std::array<std::uint8_t, MAX_MESSAGE_LENGTH> datagram;
    ByteWriter out(datagram);
    const SSetAssignReqMsgPar wanted = assignment(number);
    putPdu(
        out,
        {{.service = SM_SET_ASSIGNMENT_INFO, .fdaAddress = SMK_FDA_ADDRESS}, bytesOf(wanted), {}});
    const bsp::IpAddress device = testAddress(0);
    host.sendto(datagram.data(), out.size(),
                {{device[0], device[1], device[2], device[3]}, SM_PORT});
    host.recv(datagram.data(), datagram.size());
    require(recordOf<SMsgHeader>(Bytes(datagram).first(sizeof(SMsgHeader)))->type() ==
                MessageType::Response,
            "an assignment is refused");
    confirmed = number;
}

} // namespace

int main(int, char** arguments) {
    processor::Visitor visitor("Module", 16);
    attachDirectory(arguments[1]);
    useTestAddresses();
    settings::set("hse-group", bsp::dotted(testGroup()));
    start();
    check();
    Socket host;
    const bsp::IpAddress own = testAddress(2);
    host.create(0, Socket::Datagram, own.data());
    ++lives;
    sayReady(lives, GetTraceBackHeader().restarts.get());
    for (;;)
        assign(host, confirmed + 1);
}
