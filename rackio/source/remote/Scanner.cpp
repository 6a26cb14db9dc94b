// The master scanner: its configuration, its start and stop, and its status.
//
// It takes a configuration only while it stands, and loses the one before with its stop. The
// STANDBY of a pair keeps its scanner configured and standing.

#include "Handlers.h"
#include "remote/Pages.h"

#include <Redund/Redundancy.h>

#include <algorithm>

using namespace remote;

// IOR_INIT means not configured, IOR_STANDBY configured and standing, IOR_EXCHANGE running. A
// failed start, stop or read falls back to IOR_INIT, from which the next IOSTreatSM configures
// anew.
std::uint8_t ucSMState = IOR_INIT;
std::array<std::uint8_t, IOR_RACKS * IOR_PAIRS * 16> ucIORPointStatus;

namespace {

// Bytes of a slave scanner, which is slot 0 of its rack.
constexpr std::uint8_t SLAVE_RUN = 33, SLAVE_CODES = 34;

// Cleared only when master and slaves have obeyed a stop, so restScanner goes on trying until
// then.
bool mayRun = true; ///< this module's scanner

bool partnerDrove = false; ///< the outputs, until this module has taken over

using ModuleCodes = std::array<std::uint8_t, IOR_RACKS * IOR_PAIRS>;
// The codes last written and read back without error. IOSTreatSM configures again as soon as the
// active area yields others.
ModuleCodes configuredCodes;

struct {
    std::uint8_t master;
    std::array<std::uint8_t, IOR_RACKS> slaves;
    std::array<std::uint8_t, CARDS> cards;
} ucIORModuleStatus;

// --- configuration, start and stop ---------------------------------------------------------------

ModuleCodes codesOfActiveArea() {
    constexpr std::uint8_t CODES[] = {41, 42, 61, 62}; // from IO_16DI_IOR on
    ModuleCodes codes;
    const ModuleArea& area = IOSgetMIOArea(MioArea::Active);
    for (std::size_t pair = 0; pair < codes.size(); ++pair) {
        // A type below IO_16DI_IOR gives a negative difference, which the cast turns into a huge
        // index, so one comparison rejects both ends. Such a pair gets code 0, while IO_16DI_IOR +
        // 2 gets 61. A pair has one code, taken from its even slot.
        const auto index = static_cast<std::size_t>(area[2 * pair].type - IO_16DI_IOR);
        codes[pair] = index < std::size(CODES) ? CODES[index] : 0;
    }
    return codes;
}

IORResult checkConfigurable() {
    constexpr std::uint8_t READY_FOR_COMMANDS = 0x20;
    if (!IOR_CheckMSReady())
        return IOR_SILENT;
    return MASTER_STATUS.get() & READY_FOR_COMMANDS ? IOR_DONE : IOR_NOT_CONFIGURABLE;
}

IORResult IOR_WriteHWConfig(const ModuleCodes& codes) {
    if (const IORResult result = checkConfigurable())
        return result;
    if (CONFIGURED.get())
        return IOR_CONFIGURED_ALREADY;
    for (std::uint8_t pair = 0; pair < codes.size(); ++pair) {
        MODULE_CODES.put(codes[pair], pair);
        IMBPutByte(codes[pair], pair / IOR_PAIRS, 0, SLAVE_CODES + pair % IOR_PAIRS);
    }
    // Set last, when master and slaves have all their codes.
    CONFIGURED.put(YES);
    return IOR_DONE;
}

IORResult IOR_CheckHWConfig(const ModuleCodes& codes) {
    ModuleCodes found;
    IORResult result = IOR_GetMSBytes(MODULE_CODES.page, MODULE_CODES.offset, found);
    if (result == IOR_DONE && found != codes)
        result = IOR_CHECK_FAILED;
    logIf(DBG_IOR_SCAN, "IOR_CheckHWConfig = %d", result);
    return result;
}

/// Starts or stops the master and the slaves.
IORResult switchScan(bool on) {
    if (const IORResult result = checkConfigurable())
        return result;
    const std::uint8_t run = on ? YES : 0;
    MASTER_RUN.put(run);
    for (std::uint8_t rack = 0; rack < IOR_RACKS; ++rack)
        IMBPutByte(run, rack, 0, SLAVE_RUN);
    // The scanners are all told first and then read back. One that does not show the wanted value
    // fails the whole switch, though others may have obeyed.
    bool obeyed = MASTER_RUN.get() == run;
    for (std::uint8_t rack = 0; rack < IOR_RACKS; ++rack)
        obeyed = IMBGetByte(rack, 0, SLAVE_RUN) == run && obeyed;
    return obeyed ? IOR_DONE : on ? IOR_NOT_STARTED : IOR_NOT_STOPPED;
}

void IOR_StartScan() {
    if (!partnerDrove) // else they go on until this module's own are there
        renewOutputs();
    partnerDrove = false;
    // Set before the attempt, because a start that fails may still have set some scanners going,
    // and restScanner must then stop them.
    mayRun = true;
    ucIO_RunScan = switchScan(true) == IOR_DONE;
    ucSMState = ucIO_RunScan ? IOR_EXCHANGE : IOR_INIT;
    logIf(DBG_IOR_SCAN, " ++ IOSTreatSM Init--> StartScan %s ", ucIO_RunScan ? "OK" : "FAILED");
}

IORResult IOR_StopScan() {
    ucIO_RunScan = false;
    ucSMState = IOR_INIT;
    return switchScan(false);
}

/// Leaves the scanner standing. False when it does not take the configuration.
bool configure(const ModuleCodes& codes) {
    // Stop, write and check follow one another only while each succeeds. The state becomes
    // IOR_STANDBY at the very end; on failure it stays at the IOR_INIT that IOR_StopScan has set,
    // and the next IOSTreatSM repeats the whole sequence.
    IORResult result = IOR_StopScan();
    if (result == IOR_DONE) {
        result = IOR_WriteHWConfig(codes);
        logIf(DBG_IOR_SCAN,
              " IOSTreatSM Init--> IOR_WriteHWConfig = [%x %x %x %x] ucRet=%d DevRole=%d", codes[0],
              codes[1], codes[2], codes[3], result,
              redundancy().RedDeviceRoleIsPrimary() ? 0xFF : 0);
    }
    if (result == IOR_DONE)
        result = IOR_CheckHWConfig(codes);
    if (result == IOR_DONE) {
        configuredCodes = codes;
        ucSMState = IOR_STANDBY;
    }
    return result == IOR_DONE;
}

// --- status --------------------------------------------------------------------------------------

bool isActive(std::uint8_t status) {
    // Bit 4 set and bit 5 clear: 0x90 is active, 0xB0 and 0xA0 are not.
    return (status & 0x30) == 0x10;
}

/// Two active cards of a pair would both drive the terminals: the first one has to go.
void separateActiveCards() {
    constexpr std::uint8_t EVERY = 10;
    static std::uint8_t findings = 0;
    const auto& cards = ucIORModuleStatus.cards;
    for (std::uint8_t first = 0; first < CARDS; first += 2) {
        if (!isActive(cards[first]) || !isActive(cards[first + 1]))
            continue;
        UdpLogMsg(" -+- IOR - pair with both cards Active found: %d  and %d ", first, first + 1);
        // The counter is shared by all pairs and moves with each finding, so the command is tried
        // on the first, the eleventh and so on. A turn that comes while no command is allowed is
        // spent, and the next try is ten findings later.
        if (findings == 0 && ScanCommand::allowed()) {
            IORResponse response;
            const ScanCommand command;
            command.ended(IOR_DoSendcmd(IOR_FORCE_FAIL_PERMANENT, first / IO_SLOTS,
                                        first % IO_SLOTS, {}, response));
            UdpLogMsg(" -+- IOR - IOR_DoSendcmd Force Fail PERMANENT ");
        }
        findings = (findings + 1) % EVERY;
    }
}

bool readTable(Register first, std::span<std::uint8_t> bytes, const char* name) {
    const IORResult result = IOR_GetMSBytes(first.page, first.offset, bytes);
    if (result != IOR_DONE) {
        logIf(ucIOSLogLevel, "ERROR!!! IOSUpdateIORStatus %s IOR_GetMSBytes=%d", name, result);
        ucSMState = IOR_INIT;
    }
    return result == IOR_DONE;
}

bool GetModuleIDIOR() {
    const IORResult result = IOR_GetMSBytes(IDENTIFICATIONS.page, IDENTIFICATIONS.offset,
                                            {ladderSide.ucIORModuleIdHW, CARDS});
    if (result != IOR_DONE) {
        logIf(DBG_IOR_SCAN,
              " IOS_TreatSM -> GetModuleIDIOR ERROR=%d ucSMState: iIORExchange --> iIORInit",
              result);
        ucSMState = IOR_INIT;
    }
    return result == IOR_DONE;
}

void IOSUpdateIORStatus() {
    auto& status = ucIORModuleStatus;
    // The first table that cannot be read ends the chain, and the later ones keep their former
    // bytes. Active cards are then not compared, as old and new statuses could be mixed.
    const bool read = readTable(MASTER_STATUS, {&status.master, 1}, "MS_STATUS") &&
                      readTable(SLAVE_STATUSES, status.slaves, "SS_STATUS") &&
                      readTable(CARD_STATUSES, status.cards, "IO_MODULE_STATUS") &&
                      GetModuleIDIOR();
    if (read && redundancy().RedDeviceRoleIsPrimary())
        separateActiveCards();
}

} // namespace

void remote::restScanner() {
    // Only in IOR_INIT, since a stop in IOR_STANDBY would cost the scanner its configuration.
    if (mayRun && ucSMState == IOR_INIT)
        mayRun = switchScan(false) != IOR_DONE;
}

void remote::endFormerScan() {
    mayRun = true;
    partnerDrove = false;
    drivenPairs.reset();
    // Has to come first, as restScanner does nothing outside IOR_INIT.
    ucSMState = IOR_INIT;
    restScanner();
}

// One step of the state machine. If nothing fails, a PRIMARY passes from IOR_INIT through
// IOR_STANDBY to IOR_EXCHANGE within one call and reads the status from the next one on. A module
// in the other role stays in IOR_STANDBY and reads the status at once.
void IOSTreatSM() {
    if (!IOR_CheckMSReady()) {
        logIf(DBG_IOR_SCAN, "IOS_TreatSM --> ERROR = iRet= %d", IOR_SILENT);
        ucIORModuleStatus = {};
        ucIORPointStatus = {};
        std::fill_n(ladderSide.ucIORModuleIdHW, CARDS, 0);
        ucSMState = IOR_INIT;
        return;
    }
    const ModuleCodes codes = codesOfActiveArea();
    const bool active = redundancy().RedDeviceRoleIsPrimary();
    partnerDrove = partnerDrove || !active;
    const bool isNew = ucSMState == IOR_INIT || codes != configuredCodes;
    // Losing the PRIMARY role while exchanging also goes through configure, which stops the scan
    // and leaves the scanner configured but standing.
    if ((isNew || (ucSMState == IOR_EXCHANGE && !active)) && !configure(codes))
        return;
    if (ucSMState == IOR_STANDBY && active)
        return IOR_StartScan();
    IOSUpdateIORStatus();
}

void IOS_SetSMStateInit() {
    ucSMState = IOR_INIT;
}

RemotePartner IOR_GetRemoteStatus() {
    constexpr std::uint8_t LINKS_TO_RACKS = 0x0F, PARTNER_REPORTED = 0x10, PARTNER_RUNS = 0x20;
    const std::uint8_t links = IOR_CheckMSReady() ? LINKS.get() : 0;
    // 0x31 gives Runs and 0x11 Failed. 0x30 lacks a link to a rack and 0x21 a report, so both give
    // Unknown, as does a silent master.
    if (!(links & LINKS_TO_RACKS) || !(links & PARTNER_REPORTED))
        return RemotePartner::Unknown;
    return links & PARTNER_RUNS ? RemotePartner::Runs : RemotePartner::Failed;
}

std::array<bool, IOR_RACKS + 1> IOR_GetLocalScannersStatus() {
    std::array<bool, IOR_RACKS + 1> good{};
    if (!IOR_CheckMSReady())
        return good;
    for (std::uint8_t rack = 0; rack < IOR_RACKS; ++rack)
        good[rack] = SLAVE_STATUSES.get(rack) & STATUS_GOOD;
    good[IOR_RACKS] = MASTER_STATUS.get() & STATUS_GOOD;
    return good;
}

std::optional<std::uint8_t> GetIORStatus(unsigned index) {
    constexpr unsigned FIRST = 4;
    const auto bytes = bytesOf(ucIORModuleStatus);
    // The order of the members of ucIORModuleStatus fixes the numbering: index 4 is the master's
    // byte, 5 that of slave 0. An index below 4 wraps round to a huge number and is rejected by
    // the same test.
    return index - FIRST < bytes.size() ? std::optional(bytes[index - FIRST]) : std::nullopt;
}
