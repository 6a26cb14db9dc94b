// The module-bus layer: finds out by probing which bus hardware the module sits on and serves every
// operation with the driver for it.
//
// A byte access takes several register accesses, and so does the probe, that must not be
// interleaved with another thread's. None of them is a kernel call, so nothing can come between
// them.

#include <rackio/ModuleBus.h>

#include "BusRegisters.h"
#include "remote/Pages.h"
#include <Platform/Log.h>
#include <Redund/Redundancy.h>
#include <bsp/Processor.h>
#include <rackio/IoTypes.h>

namespace {

constexpr char IN_AN_ACCESS[] = "in an access to the module bus";

constexpr std::uint8_t SHARED_RACK_LATCH = 79; ///< rack 15, slot 4: where the interface is found
constexpr std::uint8_t REMOTE_IO_LATCH = 47;   ///< rack 15, slot 2

// --- drivers -------------------------------------------------------------------------------------

/// One kind of bus hardware.
struct IMBif {
    std::uint8_t (*GetByte)(std::uint8_t rack, std::uint8_t slot, std::uint8_t offset);
    void (*PutByte)(std::uint8_t value, std::uint8_t rack, std::uint8_t slot, std::uint8_t offset);
    bool (*CheckReadyStatus)(std::uint8_t rack, std::uint8_t slot);
    void (*RaiseFail)();
    bool (*TryAcquireBus)(); ///< this and the next one: where two controllers take turns
    void (*ReleaseBus)();
    const char* name;
};

// One controller on the bus: the latch selects the module, its bytes are inverted.

void select(std::uint8_t rack, std::uint8_t slot) {
    writeRegister(SELECT_LATCH, static_cast<std::uint8_t>(rack + 16 * slot));
}

template <std::uint32_t Window>
std::uint8_t IMB_GetByte(std::uint8_t rack, std::uint8_t slot, std::uint8_t offset) {
    select(rack, slot);
    return static_cast<std::uint8_t>(~readRegister(Window + offset));
}
template <std::uint32_t Window>
void IMB_PutByte(std::uint8_t value, std::uint8_t rack, std::uint8_t slot, std::uint8_t offset) {
    select(rack, slot);
    writeRegister(Window + offset, static_cast<std::uint8_t>(~value));
}
bool IMB_CheckReadyStatus(std::uint8_t rack, std::uint8_t slot) {
    select(rack, slot);
    return !(readRegister(BUS_STATUS) & MODULE_NOT_READY);
}
void IMB_RaiseFail() {
    writeRegister(FAIL_LINE, 1);
}

// Two controllers on the bus: the interface takes command sequences. What follows the five bytes of
// an access, a read or a write, makes it one.

template <std::uint32_t Window>
void sendCommand(std::uint8_t control, std::uint8_t address, std::uint8_t offset,
                 std::uint8_t value) {
    writeRegister(Window + CONTROL, control);
    writeRegister(Window + COMMAND_PORT, 0xAA);
    writeRegister(Window + COMMAND_PORT, address);
    writeRegister(Window + COMMAND_PORT, offset);
    writeRegister(Window + COMMAND_PORT, value);
}
constexpr std::uint8_t COMMAND_END = 0x55;

std::uint8_t commandAddress(std::uint8_t rack, std::uint8_t slot) {
    return static_cast<std::uint8_t>(rack * IO_SLOTS + slot);
}

template <std::uint32_t Window>
std::uint8_t HC_GetByte(std::uint8_t rack, std::uint8_t slot, std::uint8_t offset) {
    sendCommand<Window>(0x55, commandAddress(rack, slot), offset, 0);
    writeRegister(Window + COMMAND_PORT, COMMAND_END);
    return readRegister(WINDOW + COMMAND_PORT);
}
template <std::uint32_t Window>
void HC_PutByte(std::uint8_t value, std::uint8_t rack, std::uint8_t slot, std::uint8_t offset) {
    sendCommand<Window>(0x55, commandAddress(rack, slot), offset, value);
    writeRegister(Window + COMMAND_PORT, COMMAND_END);
    writeRegister(Window + COMMAND_PORT, 0);
}
template <std::uint32_t Window>
bool HC_CheckReadyStatus(std::uint8_t rack, std::uint8_t slot) {
    sendCommand<Window>(0x55, commandAddress(rack, slot), 0, 0);
    return !(readRegister(Window + CONTROL) & ADDRESSED_NOT_READY);
}
template <std::uint32_t Window>
void HC_RaiseFail() {
    sendCommand<Window>(0xAA, commandAddress(15, 7), 63, 0);
    writeRegister(Window + COMMAND_PORT, COMMAND_END);
}

bool busGranted() {
    return interfaceStatus() & BUS_GRANTED;
}

/// Revision 1 of the interface cannot tell who was first: with a partner present nobody gets the
/// bus.
bool HC_TryAcquireBus() {
    if (interfaceStatus() & PARTNER_PRESENT)
        return false;
    writeRegister(FAIL_LINE, 1);
    if (busGranted())
        return true;
    IMB_GetByte<WINDOW>(15, 7, 63); // a bus cycle, so that the interface looks again
    if (busGranted())
        return true;
    writeRegister(FAIL_LINE, 0);
    return false;
}
void HC_ReleaseBus() {
    writeRegister(FAIL_LINE, 0);
}

bool HC_TryAcquireBus2() {
    writeRegister(FAIL_LINE, 1);
    readRegister(WINDOW + ID_REGISTER); // gives the interface the time to decide
    return busGranted();
}
void HC_ReleaseBus2() {
    writeRegister(FAIL_LINE, 0);
    readRegister(WINDOW + ID_REGISTER);
}

template <std::uint32_t Window>
constexpr IMBif oneController(const char* name) {
    return {.GetByte = IMB_GetByte<Window>,
            .PutByte = IMB_PutByte<Window>,
            .CheckReadyStatus = IMB_CheckReadyStatus,
            .RaiseFail = IMB_RaiseFail,
            .name = name};
}
constexpr IMBif sIMBif = oneController<WINDOW>("Standard IMB");
constexpr IMBif sIORif = oneController<WINDOW>("Standard Access IMB IO Redundant Revision 0x03");
constexpr IMBif sFastIORif =
    oneController<FAST_WINDOW>("Fast Access IMB IO Redundant Revision 0x03");

template <std::uint32_t Window>
constexpr IMBif twoControllers(bool (*tryAcquire)(), void (*release)(), const char* name) {
    return {.GetByte = HC_GetByte<Window>,
            .PutByte = HC_PutByte<Window>,
            .CheckReadyStatus = HC_CheckReadyStatus<Window>,
            .RaiseFail = HC_RaiseFail<Window>,
            .TryAcquireBus = tryAcquire,
            .ReleaseBus = release,
            .name = name};
}
/// By revision of the interface, from 1.
constexpr IMBif asHCif[] = {
    twoControllers<WINDOW>(HC_TryAcquireBus, HC_ReleaseBus, "IMB Redund Revision 0x01"),
    twoControllers<WINDOW>(HC_TryAcquireBus2, HC_ReleaseBus2, "IMB Redund Revision 0x02"),
};
constexpr IMBif asFastHCif[] = {
    twoControllers<FAST_WINDOW>(HC_TryAcquireBus, HC_ReleaseBus,
                                "Fast Access IMB Redund Revision 0x01"),
    twoControllers<FAST_WINDOW>(HC_TryAcquireBus2, HC_ReleaseBus2,
                                "Fast Access IMB Redund Revision 0x02"),
};

// --- state ---------------------------------------------------------------------------------------

struct Bus {
    const IMBif* driver; ///< null: not probed yet
    std::uint8_t identification;
    RackKind rackKind;
    bool held;
};
Bus bus;

// --- probing -------------------------------------------------------------------------------------

constexpr std::uint8_t _kaucProbValues[] = {0x00, 0xFF, 0x55, 0xAA};

/// The revision of the redundancy interface; 0 when there is none or it does not work.
std::uint8_t _IMBProbation() {
    writeRegister(SELECT_LATCH, SHARED_RACK_LATCH);
    UdpLogMsg("IMBProbation: Entering");
    std::uint8_t identification = readRegister(WINDOW + ID_REGISTER);
    UdpLogMsg("IMBProbation first Try: ID_REGISTER = %X", identification);
    if (identification != 193 && identification != 194) {
        writeRegister(SELECT_LATCH, REMOTE_IO_LATCH);
        identification = readRegister(WINDOW + ID_REGISTER);
        UdpLogMsg("IMBProbation second Try: ID_REGISTER = %X", identification);
        if (identification != 209 && identification != 210)
            return 0;
    }
    bus.identification = identification;

    for (const std::uint8_t value : _kaucProbValues) {
        writeRegister(WINDOW + PROBE_BOX, value);
        UdpLogMsg("IMBProbation: PROBBOX_REGISTER <= %d", value);
        const std::uint8_t answer = readRegister(WINDOW + PROBE_BOX);
        UdpLogMsg("IMBProbation: PROBBOX_REGISTER = %d", answer);
        if (answer != value) {
            UdpLogMsg("IMBProbation failed");
            return 0;
        }
    }
    const std::uint8_t revision = readRegister(WINDOW + REVISION_REGISTER);
    UdpLogMsg("IMBProbation: Success and REVISION_REG = %d", revision);
    return revision;
}

/// An interface of an unknown revision is left alone: the bus is used as a standard one.
void _IMBLoadDriver() {
    const std::uint8_t revision = _IMBProbation();
    const bool fast = IMBCanUseFastAddress();
    switch (revision) {
    case 1:
    case 2:
        bus.rackKind = RACK_SHARED;
        bus.driver = &(fast ? asFastHCif : asHCif)[revision - 1];
        readRegister(WINDOW + MESSAGE_BOX); // what the partner said before is not for us
        break;
    case 3:
        bus.rackKind = RACK_REMOTE_IO;
        bus.driver = fast ? &sFastIORif : &sIORif;
        bus.held = true; // nobody else uses the scanner
        remote::endFormerScan();
        bus.held = false;
        break;
    default:
        bus.driver = &sIMBif;
    }
}

/// Every operation begins here; the first one in the life of the module probes.
void IMBLoadDriver() {
    if (!bus.driver) [[unlikely]]
        _IMBLoadDriver();
}

bool holdsBus() {
    IMBLoadDriver();
    return bus.held;
}

} // namespace

bool isSharedRack() {
    IMBLoadDriver();
    return bus.rackKind == RACK_SHARED;
}

void IMBInit() {
    plugIntoRack();
    bus = {};
    redund::connectBus(IMBTryAcquireBus);
}

std::uint8_t IMBGetByte(std::uint8_t rack, std::uint8_t slot, std::uint8_t offset) {
    if (!holdsBus() || !inRack(rack, slot) || offset >= IO_WINDOW_SIZE)
        return 0;
    const processor::Undivided access(IN_AN_ACCESS);
    return bus.driver->GetByte(rack, slot, offset);
}

void IMBPutByte(std::uint8_t value, std::uint8_t rack, std::uint8_t slot, std::uint8_t offset) {
    if (!holdsBus() || !inRack(rack, slot) || offset >= IO_WINDOW_SIZE)
        return;
    const processor::Undivided access(IN_AN_ACCESS);
    bus.driver->PutByte(value, rack, slot, offset);
}

bool IMBCheckReadyStatus(std::uint8_t rack, std::uint8_t slot) {
    const processor::Undivided access(IN_AN_ACCESS);
    return !holdsBus() || !inRack(rack, slot) || bus.driver->CheckReadyStatus(rack, slot);
}

RackKind IMBRackType() {
    IMBLoadDriver();
    return bus.rackKind;
}

std::uint8_t IMBGetSlotNumber() {
    IMBLoadDriver();
    return bus.identification;
}

const char* IMBGetInterfaceName() {
    IMBLoadDriver();
    return bus.driver->name;
}

bool IMBCanUseFastAddress() {
    return readRegister(INTERFACE_VERSION) > 1;
}

BusLogic IMBGetBusLogic() {
    return {readRegister(backplane::LOGIC_VERSION), readRegister(INTERFACE_VERSION),
            readRegister(backplane::LOGIC_DEVICE)};
}

void IMBRaiseFail() {
    if (holdsBus())
        bus.driver->RaiseFail();
}

void IMBLowerFail() {
    if (holdsBus())
        IMBPutFailRegister(FAIL_LINE_LOW);
}

void IMBPutFailRegister(FailLine line) {
    writeRegister(FAIL_LINE, line);
}

void IMBPutForceLed(bool on) {
    writeRegister(FORCE_LED, on);
}

bool IMBTryAcquireBus() {
    bus.held = !isSharedRack() || bus.driver->TryAcquireBus();
    return bus.held;
}

void IMBReleaseBus() {
    if (isSharedRack())
        bus.driver->ReleaseBus();
}
