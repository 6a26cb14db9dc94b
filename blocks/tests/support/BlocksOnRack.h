// A cold start of the function blocks on a rack of their own: the real channel services, I/O
// server, shell and bus.
#pragma once

#include <APShell/Shell.h>
#include <Redund/Redundancy.h>
#include <blocks/FBAccess.h>
#include <blocks/Types.h>
#include <rackio/ModuleAreas.h>
#include <rackio/ModuleBus.h>

#include <OwnRack.h>

using namespace blocks;

/// A rack with a module of each kind in rack 2, and the HC block, out of service.
struct BlocksOnRack {
    static constexpr std::uint8_t RACK = 2;

    BlocksOnRack() {
        using enum backplane::ModuleType;
        unsigned slot = 0;
        for (const auto type : {AI8, AO4, DI16, DO16})
            plant->plug(RACK, slot++, type);
        IMBInit();
        redundancy().RedundancyFirstStartUp();
        connectToBlocks();
        IOSInitPointerMioAreas(StartKind::Cold);
        FBFirstTime();
        hc = FBInstantiate(kHcBlock.ddItem).value();
    }

    int declare(const std::array<std::uint8_t, 4>& types, std::uint8_t rack = RACK) {
        return writeParameter(hc, static_cast<std::uint16_t>(8 + rack), SUB_WHOLE, types);
    }
    /// The modules in use by the blocks, and the HC block in Auto.
    void startScan() {
        declare({IO_8AI, IO_4AO, IO_16DI, IO_16DO});
        writeParameter(hc, kHcBlock.indexOf(names::MODE_BLK), 1, bits8{AUTO});
        for (int i = 0; i < 4; ++i)
            FbkApExecuteFunctionBlock(hc);
    }

    const OwnRack plant;
    std::uint8_t hc;
};
