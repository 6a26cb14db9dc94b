// A module on a rack of its own: the real bus layer and I/O server, and stand-ins for the two
// clients that the cases set as they need.
#pragma once

#include "LadderSection.h"
#include <backplane/Board.h>
#include <rackio/Clients.h>
#include <rackio/Downloads.h>
#include <rackio/ModuleAreas.h>
#include <rackio/ModuleBus.h>
#include <rackio/ModuleScan.h>
#include <rackio/PowerSupply.h>
#include <rackio/ScanOwner.h>

#include <OwnRack.h>
#include <gtest/gtest.h>
#include <memory>
#include <vector>

/// What the stand-ins answer.
struct TestClients {
    ScanType ladderInScan = InScan;
    ScanType ladderOutScan = OutScanMirror;
    std::uint32_t ladderScanTime = 40;
    std::uint8_t ladderCoils = 0xFF; ///< in each group, of the points that it has

    std::uint8_t featureSel = 0;
    std::uint32_t macrocycle = 1280; ///< 1/32 ms
    bool releasesChannels = true;
    std::vector<int> executed; ///< positions, by the scan

    bool primary = true; ///< the redundancy's answers
    bool standAlone = true;
};
extern TestClients clients;

class RackTest : public testing::Test {
protected:
    RackTest();

    /// Rebuilds the rack and starts the module on it, as the redundancy does in the end.
    void start(backplane::Kind kind = backplane::Kind::Standard, unsigned revision = 2);

    /// The other controller module of a shared rack, reduced to its registers.
    std::unique_ptr<backplane::Board> plugPartner();

    /// The record of the slot in the active area.
    static ConfModule& active(std::uint8_t rack, std::uint8_t slot) {
        return *IOSgetMIOAreaRS(MioArea::Active, rack, slot);
    }
    /// Declares the module for the blocks as the channel services do.
    static std::uint8_t declareForBlocks(std::uint8_t rack, std::uint8_t slot, std::uint8_t type);
    template <typename Image>
    static Image& image(std::uint8_t rack, std::uint8_t slot) {
        return *sModuleInfo[rack * IO_SLOTS + slot].area.as<Image>();
    }

    OwnRack rack;
};
