/*
 * Moves I/O values between the modules of the rack and the records of their two clients, the
 * ladder and the blocks. A constant table indexed by module type supplies handlers and group
 * counts; loops over the active area pick a handler there and pass it through one common exchange
 * step. Scan-in and scan-out both settle first whether the rack is local or remote, then ask
 * whether the supplies permit I/O, and only then touch modules. That first decision is kept in
 * ucIO_RunScan, which later checks on local modules rely on. Around a download, separate functions
 * fill the blocks' new records ahead and switch off outputs left behind.
 */
#include <rackio/ModuleScan.h>

#include "Handlers.h"
#include "areas/Slot.h"
#include "remote/Pages.h"
#include <bsp/KeptMemory.h>
#include <bsp/Processor.h>
#include <rackio/Downloads.h>
#include <rackio/PowerSupply.h>
#include <rackio/RemoteIo.h>

#include <algorithm>
#include <utility>

namespace {

// Size and address come from the same argument, so they cannot disagree. The table keeps the
// address, so the image must have static storage.
template <typename Image>
constexpr IoServerInfo row(ScanHandler read, ScanHandler write, std::uint8_t inGroups,
                           std::uint8_t inPoints, std::uint8_t outGroups, std::uint8_t outPoints,
                           IODirection direction, const Image& image) {
    return {read,      write,     inGroups,      inPoints, outGroups,
            outPoints, direction, sizeof(Image), &image};
}

/// A module that speaks in commands, and has transducer blocks.
constexpr IoServerInfo speaking(IoServerInfo info, ScanHandler readAll,
                                void (*executeBlocks)(const ConfModule&)) {
    // Works on a copy and returns it, which lets these helpers wrap one another inside the
    // constant initializer.
    info.readAll = readAll;
    info.executeBlocks = executeBlocks;
    return info;
}

// The flag keeps the module out of readAheadForBlocks and IOSReadForBlocks. An extra read there
// would take counts that the regular scan then misses.
constexpr IoServerInfo counting(IoServerInfo info) {
    info.losesByReading = true;
    return info;
}

// The first byte is the number of commands that follow: 1 here, 3 in the list for outputs.
constexpr std::uint8_t kIORInputLstDwnCmd[] = {1, IOR_START_EXCHANGE};
constexpr std::uint8_t kIOROutputLstDwnCmd[] = {3, IOR_SAFE_BEHAVIOURS, IOR_SAFE_VALUES,
                                                IOR_START_EXCHANGE};

// The direction must already be set, since it selects the command list. The remote flag lets a
// module be scanned while local scanning is off, and makes exchange call its handler outside the
// undivided section.
constexpr IoServerInfo remoteRow(IoServerInfo info) {
    info.isRemote = true;
    info.commands = info.direction == IO_INPUT ? kIORInputLstDwnCmd : kIOROutputLstDwnCmd;
    return info;
}

} // namespace

// clang-format off
constinit const std::array<IoServerInfo, IO_TYPES> ksIoServerInfo = std::to_array<IoServerInfo>({
    /* none     */ {},
    /* NoIO     */ {},
    /* 8DI      */ row(IOSRdDI, nullptr, 1, 8, 0, 0, IO_INPUT, ksData8DI),
    /* 16DI     */ row(IOSRdDI, nullptr, 2, 8, 0, 0, IO_INPUT, ksData16DI),
    /* 8DO      */ row(nullptr, IOSWrDO, 0, 0, 1, 8, IO_OUTPUT, ksData8DO),
    /* 16DO     */ row(nullptr, IOSWrDO, 0, 0, 2, 8, IO_OUTPUT, ksData16DO),
    /* 8DI4DO   */ row(IOSRd8DI4DO, IOSWrDO, 1, 8, 1, 4, IO_MIXED, ksData8DI4DO),
    /* 8AI      */ row(IOSRdAI, nullptr, 1, 8, 0, 0, IO_INPUT, ksData8AI),
    /* 4AO      */ row(nullptr, IOSWr4AO, 0, 0, 1, 4, IO_OUTPUT, ksData4AO),
    /* 8Temp    */ speaking(row(IOSRdTemp, nullptr, 1, 8, 0, 0, IO_INPUT, ksData8Temp),
                            RdTemp, CallTempExe),
    /* 16Pul    */ counting(row(IOSRdPul, nullptr, 2, 8, 0, 0, IO_INPUT, ksData16Pul)),
    /* 8HartIn  */ speaking(row(IOSRdHart, nullptr, 8, 9, 8, 0, IO_INPUT, ksWiredHart),
                            RdHart, CallTbhExe),
    /* 8HartOut */ speaking(row(nullptr, IOSWrHart, 8, 9, 8, 9, IO_OUTPUT, ksWiredHart),
                            RdHart, CallTbhExe),
    /* 16DI_IOR */ remoteRow(row(IOSRdDIRed, nullptr, 2, 8, 0, 0, IO_INPUT, ksData16DI)),
    /* 16DO_IOR */ remoteRow(row(nullptr, IOSWrDORed, 0, 0, 2, 8, IO_OUTPUT, ksData16DO)),
    /* 8AI_IOR  */ remoteRow({IOSRdAIRed, nullptr, 1, 8, 0, 0, IO_INPUT}),
    /* 8AO_IOR  */ remoteRow({nullptr, IOSWrAORed, 0, 0, 1, 8, IO_OUTPUT}),
});
// clang-format on

bool ucIO_RunScan;
std::uint8_t ucScanType;
NV_COLDZ std::uint8_t ucCurrentReadsInterval;

namespace {

// Counts the scans made with ucScanType 1 since the last one with 0.
std::uint8_t ucDigitalScanCnt;

/// A scan may wait, for the remote-I/O mailbox or in a block, and the other client may be given the
/// scan meanwhile.
class OneScan {
public:
    // The exchange returns the former value: false for the outermost scan, which becomes the
    // owner, and true for one that comes in while it waits.
    OneScan() : _first(!std::exchange(running, true)) {}
    // Only the owner clears the flag. For a refused scan _first is false, so this stores true
    // again and the owner's claim survives.
    ~OneScan() { running = !_first; }
    explicit operator bool() const { return _first; }

private:
    static inline bool running = false;
    const bool _first;
};

/// The clients whose records are those of the module in the active area. A download of the blocks
/// may have put another module's record into their image already, or given a HART area to another
/// slot.
IOClients clientsOf(const ConfModule& module, std::size_t place) {
    // The ladder always stays in the set if it uses the module; only the blocks can drop out, when
    // the declared type or area no longer matches.
    const ModuleInfo& declared = sModuleInfo[place];
    const bool same = declared.type == module.type && declared.area == module.blocks;
    // Nothing is declared for the place now and no HART area is involved, so the blocks' old
    // record has not been given away and may still be served.
    const bool leftAlone = declared.type <= IO_NOIO && !module.blocks.hartNumber();
    return usersOf(module) & (same || leftAlone ? IO_BOTH : IO_LADDER);
}

void exchange(ScanHandler handler, IOClients clients, ConfModule& module, std::size_t place,
              std::uint8_t groups) {
    const auto rack = static_cast<std::uint8_t>(place / IO_SLOTS);
    const auto slot = static_cast<std::uint8_t>(place % IO_SLOTS);
    if (ksIoServerInfo[module.type].isRemote)
        return handler(clients, module, rack, slot, groups);
    // Holds until the end of the function, so the search for the module and the parking of the
    // select belong to the same undivided section. Remote handlers have returned before this, as
    // they may wait for the mailbox.
    const processor::Undivided undivided("in the exchange with a module");
    handler(clients, module, rack, slot, groups);
    lookForModule(module, place);
    parkModuleSelect();
}

bool scansLocalModules() {
    return ucIO_RunScan && IMBRackType() != RACK_REMOTE_IO;
}

bool isScanned(const ConfModule& module) {
    // The range check has to come before the table lookup, which would otherwise run past the end
    // for an unknown type.
    return module.clients != 0 && module.type < IO_TYPES &&
           (scansLocalModules() || ksIoServerInfo[module.type].isRemote);
}

/// The groups of discrete outputs in the window of a local module, a bit for each.
int outputGroups(std::uint8_t type) {
    // 16DO has 2 groups: (1 << 2) - 1 = 3, bits 0 and 1. 8DI4DO has 1, giving 1, shifted to 2
    // because its outputs are group 1 of the window. Analog and remote types have another write
    // handler and yield 0.
    const IoServerInfo& info = ksIoServerInfo[type];
    const int groups = info.write == IOSWrDO ? (1 << info.outGroups) - 1 : 0;
    return type == IO_8DI4DO ? groups << 1 : groups;
}

/// Gives the blocks' record of a module what the ladder puts out there. Of a frozen one nobody
/// knows.
void takeOutputsOfLadder(const ConfModule& module, BlocksRef blocks) {
    const IOClients ladder = usersOf(module) & ~restingOutputs();
    if (module.type == IO_4AO) {
        if (const auto* record = recordOfLadder<SAnalogOut>(ladder, module))
            std::ranges::copy(record->value, blocks.as<Image4AO>()->outputs.begin());
    } else if (module.type == IO_8HARTOUT) {
        // Only the current of each loop is copied; the other variables in the blocks' record stay
        // as they are.
        if (const auto* record = recordOfLadder<SAnalogHart>(ladder, module))
            for (std::size_t loop = 0; loop < HART_LOOPS; ++loop)
                blocks.as<ImageHart>()->loops[loop].variables[HART_CURRENT].value =
                    record->channel[loop].value[HART_CURRENT];
    }
}

/// Calls the handlers of one direction for every module of the active area that a client uses,
/// but for those of the client `passedOver`.
template <typename HandlerOf>
void scanModules(HandlerOf handlerOf, std::uint8_t IoServerInfo::* groups,
                 const ScanType& blocksScanType, IOClients passedOver = 0) {
    ModuleArea& area = IOSgetMIOArea(MioArea::Active);
    for (std::size_t place = 0; place < area.size(); ++place) {
        ConfModule& module = area[place];
        // A module used by both clients is left out entirely if one of them is passed over, not
        // just written for the other.
        if (!isScanned(module) || (usersOf(module) & passedOver))
            continue;
        const IoServerInfo& info = ksIoServerInfo[module.type];
        const ScanHandler handler = handlerOf(module, place);
        if (!handler)
            continue;
        const IOClients clients = clientsOf(module, place);
        exchange(handler, clients, module, place, info.*groups);
        if (info.executeBlocks && (clients & IO_BLOCKS) && blocksScanType != BlockStop)
            info.executeBlocks(module);
    }
}

// The full read is taken only when the ladder awaits it. An 8HartOut has no plain read, so at
// other times this gives null and scan-in skips the module.
ScanHandler readerOf(const ConfModule& module, std::size_t place) {
    const IoServerInfo& info = ksIoServerInfo[module.type];
    return info.readAll && ladderAwaits(module, place) ? info.readAll : info.read;
}
ScanHandler writerOf(const ConfModule& module, std::size_t) {
    return ksIoServerInfo[module.type].write;
}

bool usesRemoteIo() {
    return ladderSide.getTypeOfRack() == REMOTE_RACK && IMBRackType() == RACK_REMOTE_IO;
}

/// The local modules are scanned only where the configuration and the hardware agree on a local
/// rack.
void chooseLocalScan() {
    // Worked out anew in every scan of a rack not run as remote I/O, so a changed configuration
    // takes effect without a restart.
    ucIO_RunScan = ladderSide.getTypeOfRack() <= LOCAL_RACK && IMBRackType() != RACK_REMOTE_IO;
    IOS_SetSMStateInit();
    if (!ucIO_RunScan && DBG_IOS_MIOCFG)
        UdpLogMsg("Config nao compativel com hardware!!! Scan nao será Realizado!!! ");
}

void scanOut(IOClients passedOver) {
    const OneScan scan;
    if (!scan)
        return;
    if (!usesRemoteIo())
        chooseLocalScan(); // the first scan-out after a start comes before any scan-in
    else if (ladderSide.getLadOutScanType() == LadStop)
        IOSTreatSM(); // a stopped ladder has no scan-in, and hosts may set its outputs
    remote::restScanner();
    if (IsRackStatusPS_EnableInOut())
        scanModules(writerOf, &IoServerInfo::outGroups, ucBlkOutScanType, passedOver);
}

/// Writes one module for those of its clients that are in the set.
void writeModule(std::size_t place, IOClients clients) {
    ConfModule& module = IOSgetMIOArea(MioArea::Active)[place];
    if (!isScanned(module))
        return;
    if (const IoServerInfo& info = ksIoServerInfo[module.type]; info.write)
        exchange(info.write, clientsOf(module, place) & clients, module, place, info.outGroups);
}

/// With the interval 2 the HART modules see 0, 1, 1, 0, 1, 1, ...
void alternateHartScan() {
    // Runs after the modules were read, so it sets the value for the next scan. Interval 2 from
    // type 0 and count 0: 0 < 2 gives 1; count 1 gives 1 again; count 2 fails, resets the count
    // and gives 0. With interval 0 the type stays 0.
    if (ucScanType == 1)
        ++ucDigitalScanCnt;
    const bool variables = ucDigitalScanCnt < ucCurrentReadsInterval;
    if (!variables)
        ucDigitalScanCnt = 0;
    ucScanType = variables;
}

void scanIn() {
    if (usesRemoteIo())
        IOSTreatSM();
    else
        chooseLocalScan();
    // Stands before the supply check so that it runs in every scan, also while the modules are
    // held back.
    getRackStatusAndTakeAction();
    if (!IsRackStatusPS_EnableInOut())
        return;
    scanModules(readerOf, &IoServerInfo::inGroups, ucBlkInScanType);
    alternateHartScan();
}

} // namespace

void IOSMIOScanIn() {
    const OneScan scan;
    if (!scan)
        return;
    // Done under the guard, so it cannot fall into the middle of another scan that is waiting.
    IOSChkNewDownload();
    scanIn();
}

void IOSMIOScanOut() {
    scanOut(0);
}

void scanOutModulesOfBlocks() {
    scanOut(IO_LADDER);
}

// Does nothing if a scan is already running, and the caller is not told. It relies on the last
// choice of local scanning instead of making a new one.
void scanOutModule(std::size_t place) {
    const OneScan scan;
    if (scan && IsRackStatusPS_EnableInOut())
        writeModule(place, IO_BOTH);
}

void readAheadForBlocks() {
    if (!downloadUnderWay() || !IsRackStatusPS_EnableInOut())
        return;
    const ModuleArea& active = IOSgetMIOArea(MioArea::Active);
    for (std::size_t place = 0; place < active.size(); ++place) {
        // A copy, so changes exchange makes to the module itself are dropped, while values still
        // reach the blocks' record it refers to.
        ConfModule next = IOSgetMIOArea(MioArea::Backup)[place];
        const IoServerInfo& info = ksIoServerInfo[next.type];
        // If both clients will use the module but only the ladder has a matching record now, what
        // remains is the blocks.
        const IOClients isNewFor = clientsOf(next, place) & ~clientsOf(active[place], place);
        const bool tellsAtOnce =
            info.read && !info.readAll && !info.losesByReading && !info.isRemote;
        if ((isNewFor & IO_BLOCKS) && tellsAtOnce && isScanned(next) &&
            holdsModule(place / IO_SLOTS, place % IO_SLOTS, next.type))
            exchange(info.read, IO_BLOCKS, next, place, info.inGroups);
        // With the type unchanged, the blocks start from the values the ladder has put out, not
        // from whatever their new record holds.
        if ((isNewFor & IO_BLOCKS) && next.type == active[place].type)
            takeOutputsOfLadder(active[place], next.blocks);
    }
}

void switchOffGroupsLeft(std::size_t place, std::uint8_t before, std::uint8_t next) {
    // From 16DO to 8DO: 3 & ~1 = 2, so group 1 is cleared. From 16DO to 8DI4DO: 3 & ~2 = 1, so
    // group 0 is. Groups the next type also drives are left untouched.
    const int left = outputGroups(before) & ~outputGroups(next);
    if (left == 0 || !scansLocalModules())
        return;
    const processor::Undivided undivided("in the exchange with a module");
    for (const std::uint8_t group : {0, 1})
        if (left >> group & 1)
            IMBPutByte(0, place / IO_SLOTS, place % IO_SLOTS, group);
    parkModuleSelect();
}

void makeFirstScan() {
    if (usesRemoteIo())
        return; // there the blocks have no modules
    // Has to precede the writes, because writeModule skips local modules until ucIO_RunScan is
    // set.
    chooseLocalScan();
    for (std::size_t place = 0; place < IO_RACKS * IO_SLOTS; ++place)
        writeModule(place, IO_BLOCKS);
    // The ordinary scan-in below uses the full read only where the ladder awaits it, so the blocks
    // get theirs here.
    for (std::size_t place = 0; place < IO_RACKS * IO_SLOTS; ++place)
        if (ksIoServerInfo[IOSgetMIOArea(MioArea::Active)[place].type].readAll)
            IOSReadForBlocks(place);
    scanIn();
    if (!(ucMIOClients & IO_LADDER))
        releaseOutputs();
}

void IOSReadForBlocks(std::size_t place) {
    ConfModule& module = IOSgetMIOArea(MioArea::Active)[place];
    const IoServerInfo& info = ksIoServerInfo[module.type];
    const ScanHandler handler = info.readAll ? info.readAll : info.read;
    if (!handler || sModuleInfo[place].type != module.type ||
        !(clientsOf(module, place) & IO_BLOCKS) || info.losesByReading || info.isRemote)
        return;
    // Handlers see InScan for this one exchange, whatever state the blocks' scan is in; the former
    // value must be put back or a stopped scan would stay switched on.
    const ScanType usual = std::exchange(ucBlkInScanType, InScan);
    exchange(handler, IO_BLOCKS, module, place, info.inGroups);
    ucBlkInScanType = usual;
    if (info.executeBlocks)
        info.executeBlocks(module);
}
