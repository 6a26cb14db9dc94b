// How much the I/O server adds to the time that the rack's registers take: full scans of 4 racks
// with 16 modules that both clients use, or with 16 pairs of remote cards.
//
// The program stands in the place of the board's registers. It records the register accesses of
// some scans and makes the same ones alone.

#include "BusRegisters.h"
#include "LadderSection.h"
#include <Figure.h>
#include <Measure.h>
#include <Redund/Redundancy.h>
#include <backplane/Board.h>
#include <bsp/KeptMemory.h>
#include <bsp/Kernel.h>
#include <bsp/Processor.h>
#include <rackio/HartImage.h>
#include <rackio/ModuleBus.h>
#include <rackio/ModuleScan.h>
#include <rackio/RemoteIo.h>
#include <rackio/ScanOwner.h>
#include <rackio/Temperature.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <vector>

NV_1131 LadderSection nvol1131;

namespace {

using backplane::ModuleType;

struct Access {
    std::uint32_t address;
    std::uint8_t value;
    bool write;
};
std::vector<Access> accesses;
bool recording = false;

constexpr std::uint8_t RACKS = 4, SLOTS = 4;

/// Four racks that are filled alike. The others are compared with the first.
struct Plant {
    const char* name;
    backplane::Kind kind;
    std::array<ModuleType, SLOTS> modules;
    std::array<IOType, SLOTS> types;
};
using enum ModuleType;
constexpr Plant PLANTS[] = {
    {"standard rack",
     backplane::Kind::Standard,
     {AI8, AO4, DI16, DO16},
     {IO_8AI, IO_4AO, IO_16DI, IO_16DO}},
    {"shared rack",
     backplane::Kind::Shared,
     {AI8, AO4, DI16, DO16},
     {IO_8AI, IO_4AO, IO_16DI, IO_16DO}},
    {"temperature modules",
     backplane::Kind::Standard,
     {TEMP8, TEMP8, TEMP8, TEMP8},
     {IO_8TEMP, IO_8TEMP, IO_8TEMP, IO_8TEMP}},
    {"HART modules",
     backplane::Kind::Standard,
     {HART_IN8, HART_IN8, HART_IN8, HART_OUT8},
     {IO_8HARTIN, IO_8HARTIN, IO_8HARTIN, IO_8HARTOUT}},
    {"remote racks",
     backplane::Kind::Remote,
     {AI8_REMOTE, AO8_REMOTE, DI16_REMOTE, DO16_REMOTE},
     {IO_8AI_IOR, IO_8AO_IOR, IO_16DI_IOR, IO_16DO_IOR}},
};

const Plant* plant;
std::unique_ptr<backplane::Board> board;

/// Every HART loop has a device with eight variables.
std::unique_ptr<backplane::Rack> makeRack() {
    std::string error;
    auto rack = backplane::Rack::open("", error);
    rack->rebuild(plant->kind);
    backplane::HartDevice device;
    for (std::uint8_t code = 0; code < HART_CURRENT; ++code)
        device.set({.code = code, .value = 1.5 * code});
    for (std::uint8_t number = 0; number < RACKS; ++number)
        for (std::uint8_t slot = 0; slot < SLOTS; ++slot) {
            rack->plug(number, slot, plant->modules[slot]);
            for (unsigned loop = 0; isHartType(plant->types[slot]) && loop < HART_LOOPS; ++loop)
                rack->setDevice(number * 1000 + slot * 100 + loop * 10 + backplane::LOOP_POINT,
                                device);
        }
    return rack;
}

/// The ladder's record of the module with that number, as a download leaves it.
LadderRef recordOf(IOType type, std::size_t number) {
    switch (type) {
    case IO_8AI:
    case IO_8AI_IOR:
        nvol1131.sAnalogIn[number].bIsThere = 1;
        return &nvol1131.sAnalogIn[number];
    case IO_4AO:
        return &nvol1131.sAnalogOut[number];
    case IO_8AO_IOR:
        return &nvol1131.sAnalogOutX[number];
    case IO_8TEMP:
        std::ranges::copy(ksData8Temp.channel, nvol1131.sTemperatureIn[number].channel);
        nvol1131.sTemperatureIn[number].failed = IO_FAULT;
        return &nvol1131.sTemperatureIn[number];
    case IO_8HARTIN:
    case IO_8HARTOUT:
        for (SHart& loop : nvol1131.sAnalogHart[number].channel)
            loop = {.VarC = {0, 1, 2, 3, 4, 5, 6, 7}, .enabled = 1};
        return &nvol1131.sAnalogHart[number];
    default:
        return &nvol1131.sPoint[2 * number];
    }
}

/// As the HC block and the blocks of the module leave it.
void declareForBlocks(std::uint8_t rack, std::uint8_t slot, IOType type) {
    IOSSetModule(rack, slot, type, IO_BLOCKS);
    ModuleInfo& declared = sModuleInfo[rack * IO_SLOTS + slot];
    declared.type = type;
    const IoServerInfo& info = ksIoServerInfo[type];
    std::memcpy(declared.area.bytes(), info.image, info.imageSize);
    if (type == IO_8TEMP)
        declared.area.as<ImageTemp>()->configuring = 0;
}

void declareModules() {
    const bool remote = plant->kind == backplane::Kind::Remote;
    ladderSide.getLadInScanType = [] { return InScan; };
    ladderSide.getLadOutScanType = [] { return OutScanMirror; };
    ladderSide.ladderGetActualMacrocyle = [] { return std::uint32_t{100}; };
    blocksSide.SmGetTargetFbMacrocycle = [] { return std::uint32_t{100 * 32}; };
    ladderSide.getTypeOfRack = []() -> std::uint32_t {
        return plant->kind == backplane::Kind::Remote ? REMOTE_RACK : LOCAL_RACK;
    };
    ladderSide.ucIORModuleIdHW = nvol1131.ucIORModuleIdHW.data();
    ladderSide.ucSaveMode = nvol1131.ucSaveMode.data();
    ladderSide.ucSaveIORSafeBehavior = nvol1131.ucSaveIORSafeBehavior.data();
    IOSInitPointerMioAreas(StartKind::Cold);
    ucMIOClients = remote ? IO_LADDER : IO_BOTH;
    const int cards = remote ? 2 : 1;
    for (std::uint8_t rack = 0; rack < RACKS; ++rack)
        for (std::uint8_t slot = 0; slot < SLOTS * cards; ++slot) {
            const IOType type = plant->types[slot / cards];
            IOSSetModule(rack, slot, type, IO_LADDER, recordOf(type, rack * SLOTS + slot / cards));
            if (!remote)
                declareForBlocks(rack, slot, type);
            if (getInOutType(type) == IO_OUTPUT)
                IOSAddMIOPoint(rack, slot, 0, IO_WHOLE_GROUP, IO_LADDER);
        }
}

/// Modules that are served in turns make scans differ: a round has so many of them.
constexpr int SCANS = 32;

void scan() {
    for (int i = 0; i < SCANS; ++i) {
        IOSMIOScanOut();
        IOSMIOScanIn();
    }
}

void replay() {
    for (const Access& access : accesses) {
        if (access.write)
            board->write(access.address, access.value);
        else
            board->read(access.address);
    }
}

/// Whether the last module exchanges its values.
bool isConfigured() {
    constexpr std::uint8_t GOOD = 0x80;
    switch (plant->types.back()) {
    case IO_8TEMP:
        return nvol1131.sTemperatureIn.back().failed == 0;
    case IO_8HARTOUT:
        return nvol1131.sAnalogHart.back().channel[HART_LOOPS - 1].status[0] == GOOD;
    case IO_16DO_IOR:
        return ucIO_RunScan && getModuleState(RACKS - 1, IO_SLOTS - 1).state == iIORExchange;
    default:
        return true;
    }
}

/// Leaves the accesses of a round.
void startPlant() {
    IMBInit();
    redundancy().RedundancyFirstStartUp();
    if (!IMBTryAcquireBus())
        std::puts("The bus was refused.");
    declareModules();
    for (int round = 0; round < 20; ++round)
        scan();
    if (!isConfigured()) {
        std::printf("%s: the modules do not work.\n", plant->name);
        std::exit(1);
    }
    accesses.clear();
    recording = true;
    scan();
    recording = false;
}

void measure() {
    startPlant();
    const kernel::Time idleBefore = kernel::idleTime();
    const double whole = microseconds(20, 20, scan) / SCANS;
    const double slept = static_cast<double>(kernel::idleTime() - idleBefore) / kernel::MILLISECOND;
    const double registers = microseconds(20, 20, replay) / SCANS;
    const double access = 1000 * registers * SCANS / static_cast<double>(accesses.size());
    static const double firstAccess = access;

    const std::string name = plant->name;
    const std::string times = worded("%.1f us against %.1f", whole, registers);
    if (plant->types[0] == PLANTS[0].types[0])
        return report(name + ": a scan beyond its accesses", whole - registers, "us", under(100),
                      times);
    report(name + ": a scan against its accesses", whole / registers, "times", atMost(1.5), times);
    report("  an access against the standard rack's", access / firstAccess, "times", atMost(2),
           worded("%.1f ns against %.1f", access, firstAccess));
    if (plant->kind == backplane::Kind::Remote)
        report("  its scans have slept", slept, "ms", atMost(0));
}

} // namespace

void plugIntoRack() {
    board.reset();
    std::string error;
    board = backplane::Board::plug(makeRack(), 1, error);
}

std::string IMBRackPlace() {
    return {};
}

std::uint8_t readRegister(std::uint32_t address) {
    if (recording)
        accesses.push_back({address, 0, false});
    return board->read(address);
}

void writeRegister(std::uint32_t address, std::uint8_t value) {
    if (recording)
        accesses.push_back({address, value, true});
    board->write(address, value);
}

int main() {
    processor::Visitor thread("Benchmark", 16);
    for (const Plant& next : PLANTS) {
        plant = &next;
        measure();
    }
}
