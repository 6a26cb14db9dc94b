// An engine that scans a rack of its own.
#pragma once

#include "TestProgram.h"
#include <1131/LadderHW.h>
#include <Redund/Redundancy.h>
#include <rackio/ModuleAreas.h>
#include <rackio/ModuleBus.h>

#include <OwnRack.h>

using namespace ladder;

/// A module in a rack of its own: 16 inputs in slot 0 and 16 outputs in slot 1.
class EngineTest : public testing::Test {
protected:
    explicit EngineTest(backplane::Kind kind = backplane::Kind::Standard) {
        const bool isRemote = kind == backplane::Kind::Remote;
        using enum backplane::ModuleType;
        rack->rebuild(kind);
        rack->plug(0, 0, isRemote ? DI16_REMOTE : DI16);
        rack->plug(0, 1, isRemote ? DO16_REMOTE : DO16);
        rack->setSupply(0, backplane::Supply::Good);
        IMBInit();
        redundancy().RedundancyFirstStartUp();
        IOSInitPointerMioAreas(StartKind::Cold);
    }

    static void start() {
        pLadder = new CLadderHW;
        pLadder->InitLadder(StartKind::Cold);
    }

    /// Opens a session with the rack's modules, as the configuration tool does.
    static StagedDownload& startDownload(const char* identity = "PLANT A") {
        StagedDownload& staged = pLadder->staged;
        staged.beginSession({});
        std::string padded = identity;
        padded.resize(sizeof staged.aucIdentity, ' ');
        padded.copy(staged.aucIdentity, padded.size());
        for (int group = 0; group < 4; ++group) {
            staged.sPoint[group].configured = FLAG_ON;
            staged.sPoint[group].input = group < 2 ? FLAG_ON : FLAG_OFF;
        }
        staged.aucRetainPointMask[2] = staged.aucRetainPointMask[3] = 0xFF;
        return staged;
    }
    static void stage(std::string_view text) {
        std::vector<be16> words = wordCode(text);
        std::copy(words.begin(), words.end(), pLadder->staged.program.begin());
        pLadder->staged.programWords = static_cast<std::uint32_t>(words.size());
    }
    /// Commits, and waits for the scans that take the download and the new modules over.
    static void commit() {
        EXPECT_EQ(pLadder->commitDownload({}, 0), LADDER_DONE);
        RTOS_Sleep(200);
    }

    void input(unsigned channel, bool on) { rack->set(channel, on, backplane::Unit::Bit); }
    bool output(unsigned channel) { return rack->get(channel, backplane::Unit::Bit) == 1; }

    OwnRack rack;
};
