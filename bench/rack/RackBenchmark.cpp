// How much the I/O server adds to the time that the rack's registers take: full scans of 4 racks
// with 16 modules that both clients use.
//
// The program stands in the place of the board's registers. It records the register accesses of one
// scan and makes the same ones alone.

#include "BusRegisters.h"
#include "LadderSection.h"
#include <Measure.h>
#include <backplane/Board.h>
#include <bsp/KeptMemory.h>
#include <bsp/Processor.h>
#include <rackio/ModuleBus.h>
#include <rackio/ModuleScan.h>

#include <cstdio>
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

backplane::Kind rackKind;
std::unique_ptr<backplane::Board> board;

constexpr std::uint8_t RACKS = 4;

std::unique_ptr<backplane::Rack> makeRack() {
    std::string error;
    auto rack = backplane::Rack::open("", error);
    rack->rebuild(rackKind);
    constexpr ModuleType MODULES[] = {ModuleType::AI8, ModuleType::AO4, ModuleType::DI16,
                                      ModuleType::DO16};
    for (std::uint8_t number = 0; number < RACKS; ++number)
        for (std::uint8_t slot = 0; slot < std::size(MODULES); ++slot)
            rack->plug(number, slot, MODULES[slot]);
    return rack;
}

void declareModules() {
    ladderSide.getLadInScanType = [] { return std::uint8_t{InScan}; };
    ladderSide.getLadOutScanType = [] { return std::uint8_t{OutScanMirror}; };
    IOSInitPointerMioAreas(0);
    IOSInitMIOArea(1);
    IOSInitMIOArea(2);
    ucHcBlkOnline = 1;
    ucMIOClients = IO_BOTH;
    for (std::uint8_t rack = 0; rack < RACKS; ++rack) {
        const LadderRef records[] = {&nvol1131.sAnalogIn[rack], &nvol1131.sAnalogOut[rack],
                                     &nvol1131.sPoint[rack * 8 + 4],
                                     &nvol1131.sPoint[rack * 8 + 6]};
        nvol1131.sAnalogIn[rack].bIsThere = 1;
        constexpr std::uint8_t TYPES[] = {IO_8AI, IO_4AO, IO_16DI, IO_16DO};
        for (std::uint8_t slot = 0; slot < std::size(TYPES); ++slot) {
            IOSSetModule(rack, slot, TYPES[slot], 0, IO_LADDER, records[slot]);
            IOSSetModule(rack, slot, TYPES[slot], 0, IO_BLOCKS);
            if (getInOutType(TYPES[slot]) == IO_OUTPUT)
                IOSAddMIOPoint(rack, slot, 0, IO_WHOLE_GROUP, IO_LADDER);
        }
    }
}

void scan() {
    IOSMIOScanOut();
    IOSMIOScanIn();
}

void replay() {
    for (const Access& access : accesses) {
        if (access.write)
            board->write(access.address, access.value);
        else
            board->read(access.address);
    }
}

void measure(const char* name, backplane::Kind kind) {
    rackKind = kind;
    IMBInit();
    if (!IMBTryAcquireBus())
        std::puts("The bus was refused.");
    declareModules();
    scan();
    accesses.clear();
    recording = true;
    scan();
    recording = false;

    const double whole = microseconds(500, 20, scan);
    const double registers = microseconds(500, 20, replay);
    std::printf("%-14s %5zu register accesses  scan %6.1f us  registers alone %6.1f us  "
                "I/O server %5.1f us  ratio %.2f\n",
                name, accesses.size(), whole, registers, whole - registers, whole / registers);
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
    measure("Standard rack", backplane::Kind::Standard);
    measure("Shared rack", backplane::Kind::Shared);
}
