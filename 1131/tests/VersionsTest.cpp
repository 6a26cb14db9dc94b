// The versions of a running program: rungs come, go, move, and look at another input. Nothing goes
// on that nobody has switched, and everything still does when somebody does.
//
// EDITS and SEED in the environment say how many versions, and which (docs/endurance.md).

#include "Engine.h"
#include <1131/Mirrored.h>

#include <Environment.h>

#include <algorithm>
#include <random>
#include <vector>

namespace {

/// Each latches bool %0 when input %i goes on, or off. LD %0 and bools %1 to %5 are its own, too.
constexpr std::string_view RUNGS[] = {
    "LDPEC %i; STSM %0;",
    "LDNEC %i; STSM %0;",
    "LDFF 0; ANDPEC %i; STSM %0;",
    "LDFF 0; ANDNEC %i; STSM %0;",
    "LDM %0; ORPEC %i; STM %0;",
    "LDM %0; ORNEC %i; STM %0;",
    "LDC %i; STPEM %1; LDM %1; STSM %0;",
    "LDC %i; STNEM %1; LDM %1; STSM %0;",
    "LDM %0; STM %1; LDPEC %i; STM %2; _CUPr %2,%3,%1,0,%0,%4,%5; LDPEM %3; STSM %0;",
    "LDC %i; STM %1; LDPEM %1; STSM %0;",
    "LDC %i; STM %1; LDNEM %1; STSM %0;",
    "LDC %i; STM 0; LDPEM 0; STSM %0;",
    "LDC %i; STM 0; LDNEM 0; STSM %0;",
    "LDC %i; STM %1; _OR2 %1,0,%1; LDPEM 0; STSM %0;",
    "LDPEC %i; STM 0; LDM 0; STSM %0;",
    "LDM %1; STSM %0; LDC %i; STPEM %1;",
    "LDPEM %1; STSM %0; LDC %i; STM %1;",
    "LDNEM %1; STSM %0; LDC %i; STM %1;",
    "LDC %i; STM %1; _TONr %1,%2,0,%0; LDPEM %2; STSM %0;",
};
// TIMER is the last entry of RUNGS, so a new kind of rung has to go in before it.
constexpr std::size_t KINDS = std::size(RUNGS), TIMER = KINDS - 1, INPUTS = 8;
constexpr std::size_t MOST = 20;        ///< rungs
constexpr std::uint16_t BOOLS = 8;      ///< for each
constexpr std::uint16_t LATCHES = 1000; ///< none is soon used again

struct Rung {
    std::size_t kind, input;
    std::uint16_t latch;

    bool operator==(const Rung&) const = default;

    // With input 3 and latch 16, "LDPEC %i; STSM %0;" becomes "LDPEC 3; STSM 16;", and %1 would be
    // 17. A number without % stays as it is, so all rungs that use bool 0 share it.
    std::string text() const {
        std::string text;
        for (const char* c = RUNGS[kind].data(); *c; ++c)
            if (*c != '%')
                text += *c;
            else
                text += std::to_string(*++c == 'i' ? input : latch + (*c - '0'));
        return text;
    }
};

/// As a module does, whose partner is to get the program.
struct Partnership : redund::Redundancy {
    void RedSetEndOf1131Download() override { makeRoomForResults(false); }
} partnership;

class Versions : public EngineTest {
protected:
    // The run begins with an empty program. Each rung then arrives as a change to a program that
    // is running.
    Versions() {
        redund::connect(partnership);
        start();
        download();
        pLadder->ChooseMode(RunMode::Run);
    }

    std::size_t below(std::size_t end) { return _random() % end; }

    // Stages the rungs as the next version without committing it, so that a test can choose the
    // moment. The latch's LD and all eight bools of each rung are marked to be kept, as the tests
    // compare them across the change.
    void prepare() {
        StagedDownload& staged = startDownload();
        std::string text;
        for (const Rung& rung : rungs) {
            text += rung.text();
            staged.keepLD.set(rung.latch);
            for (int i = 0; i < BOOLS; ++i)
                staged.keepB.set(rung.latch + i);
        }
        stage(text + "_END");
        staged.LS.put(0, 1);
    }
    void download() {
        prepare();
        commit();
    }

    // Makes one random change: a new rung, another input, a removal or a move. It becomes a move,
    // too, when a timer was to get another input or the program is already full.
    void edit() {
        const auto place = [this] { return rungs.begin() + below(rungs.size() + 1); };
        Rung rung{below(KINDS), below(INPUTS), 0};
        const std::size_t what = below(4);
        if (rungs.empty() || (what == 0 && rungs.size() < MOST)) {
            // Runs 8, 16 and so on up to 8000, then starts at 8 again. It is never 0, the bool
            // that rungs share, and a latch returns only after 1000 new rungs.
            rung.latch = _latch = _latch % (LATCHES * BOOLS) + BOOLS;
            rungs.insert(place(), rung);
            if (rung.kind == TIMER && isOn(rung.input))
                B[rung.latch] = BOOL_ON; // its timer runs out
            return;
        }
        const auto old = rungs.begin() + below(rungs.size());
        if (what == 1 && old->kind != TIMER) {
            // A rung that takes the edge from the input itself may look at any other. The rest see
            // the edge in a bool, which would really switch if the new input were in another
            // state, so they only change to one in the same state.
            if (old->text().find("EC ") != std::string::npos ||
                isOn(old->input) == isOn(rung.input))
                old->input = rung.input;
            return;
        }
        rung = *old;
        // The copy above is needed because this makes `old` invalid. The new place is then drawn
        // from the shortened list.
        rungs.erase(old);
        if (what != 2)
            rungs.insert(place(), rung);
    }

    bool isOn(std::size_t input) { return rack->get(input, backplane::Unit::Bit) == 1; }
    // One letter for each rung, in the order of the program.
    std::string latches() const {
        std::string text;
        for (const Rung& rung : rungs)
            text += letter(B[rung.latch]);
        return text;
    }
    std::string program() const {
        std::string text;
        for (const Rung& rung : rungs)
            text += rung.text() + '\n';
        return text;
    }

    void switchInputs(auto isOn) {
        // Called anew for each input, so that a random choice differs between them. The pause
        // gives the running program time to see the inputs.
        for (std::size_t i = 0; i < INPUTS; ++i)
            input(i, isOn());
        RTOS_Sleep(300);
    }

    static constexpr auto& B = nvol1131.B;
    std::vector<Rung> rungs;

private:
    std::uint16_t _latch = 0;
    std::mt19937 _random{static_cast<std::uint32_t>(fromEnvironment("SEED", 1))};
};

TEST_F(Versions, SwitchNothing) {
    for (unsigned long edits = fromEnvironment("EDITS", 300); edits > 0; --edits) {
        switchInputs([this] { return below(2) != 0; });
        // With some latches off while their inputs stay as they are, a false edge in the next
        // version would show.
        for (const Rung& rung : rungs)
            if (below(2))
                B[rung.latch] = BOOL_OFF; // somebody has stopped it
        RTOS_Sleep(100);
        const std::string version = program();
        for (std::size_t left = 1 + below(3); left > 0; --left)
            edit();
        // Taken after the edits, which reorder the rungs, but before the download, so that it
        // lines up with the letters afterwards.
        const std::string expected = latches();
        download();
        ASSERT_EQ(latches(), expected) << version << "became\n" << program();

        if (below(4) == 0) {
            // Off, on, off gives every input both edges, so each latch must come on, whichever
            // edge its rung waits for.
            for (const bool on : {false, true, false})
                switchInputs([on] { return on; });
            ASSERT_EQ(latches(), std::string(rungs.size(), '1')) << program();
        }
    }
}

TEST_F(Versions, MissNoEdgeOfARungThatStays) {
    for (unsigned long edits = fromEnvironment("EDITS", 300); edits > 0; --edits) {
        switchInputs([] { return false; });
        for (const Rung& rung : rungs) {
            // Everything is off before the edge, so a latch that is on at the end can only come
            // from it.
            std::fill_n(&B[rung.latch], BOOLS, BOOL_OFF);
            nvol1131.LD[rung.latch] = 0;
        }
        RTOS_Sleep(100);
        const std::vector<Rung> before = rungs;
        edit();
        prepare();
        // The activation is not awaited. With the random pause that follows, the inputs may switch
        // before, during or after the change of versions.
        ASSERT_EQ(pLadder->commitDownload({}, 0), LADDER_DONE);
        RTOS_Sleep(below(150)); // up to the first scans of the new version
        switchInputs([] { return true; });
        for (const Rung& rung : rungs) {
            const bool stays = std::ranges::find(before, rung) != before.end();
            // Only rungs with "PE" in their text, those for a rising edge, must have latched, as
            // the inputs only go on. A moved rung counts as one that stays; one with another input
            // does not.
            ASSERT_TRUE(!stays || B[rung.latch] || rung.text().find("PE") == std::string::npos)
                << rung.text() << " in\n"
                << program();
        }
    }
}

TEST_F(Versions, GiveTheEdgeOfARelayThatTheySwitch) {
    const struct {
        const char* rungs;
        bool before; ///< whether the relay is on
    } cases[] = {
        {"STM 10; LDNEM 10; STSM 20; _END", true},
        {"STM 10; LDPEM 10; STSM 20; _END", false},
        {"STPEM 10; LDM 10; STSM 20; _END", false},
        {"STNEM 10; LDM 11; STM 12; LDM 10; STSM 20; _END", true},
    };
    input(0, true);
    for (const auto& c : cases) {
        // The first two downloads bring the relay into its state and hold it there. Only the third
        // switches it, by its new condition: input 0 is on, so adding ANDC 1 turns the result off.
        // Bool 20 must stay off until then.
        for (const bool on : {c.before, c.before, !c.before}) {
            EXPECT_EQ(B[20], BOOL_OFF) << c.rungs;
            startDownload().keepB.set(10).set(20);
            stage((on ? "LDC 0; " : "LDC 0; ANDC 1; ") + std::string(c.rungs));
            commit();
        }
        EXPECT_EQ(B[20], BOOL_ON) << c.rungs;
        B[20] = BOOL_OFF;
    }
}

/// They share their relays, as copied rungs do.
TEST_F(Versions, StartNothingByOneMoreOfEqualRungs) {
    // Only the fourth rung looks at this input. The version that adds it brings a condition that
    // is already true, which must not pass for an edge in the relays shared with the first three.
    input(3, true);
    for (const std::string rung : {"STM 10; LDPEM 10; STSM 20;", "STPEM 10; LDM 10; STSM 20;",
                                   "STM 10; LDPEM 10; STM 11; LDM 11; STSM 20;"}) {
        std::string program;
        for (int i = 0; i < 4; ++i) {
            program += "LDC " + std::to_string(i) + "; " + rung;
            startDownload().keepB.set(20);
            stage(program + "_END");
            commit();
            EXPECT_EQ(B[20], BOOL_OFF) << program;
        }
        // A real edge in the first rung still has to get through.
        input(0, true);
        RTOS_Sleep(100);
        EXPECT_EQ(B[20], BOOL_ON) << program;
        input(0, false);
        B[20] = BOOL_OFF;
    }
}

TEST_F(Versions, BeginASequenceOnlyBehindAStop) {
    const struct {
        const char* project;
        RunMode mode;
        const char* latches; ///< of a sequence's first step, and of an input that is on
    } cases[] = {
        {"PLANT A", RunMode::Run, "00"},
        {"PLANT A", RunMode::Stop, "10"},
        {"PLANT B", RunMode::Run, "11"},
    };
    switchInputs([] { return true; });
    // Each case gets bools and an input of its own, so that nothing latched by the one before can
    // count.
    int own = 10, channel = 0; // of each version
    for (const auto& c : cases) {
        // The mode must have taken effect before the commit, because what starts depends on
        // whether the program was stopped at the change.
        pLadder->ChooseMode(c.mode);
        RTOS_Sleep(100);
        const auto next = [&own] { return std::to_string(own++); };
        const std::string pulse = next(), step = next(), latch = next();
        startDownload(c.project);
        stage("LDFF 0; STPEM " + pulse + "; LDM " + pulse + "; STSM " + step + "; LDPEC " +
              std::to_string(channel++) + "; STSM " + latch + "; _END");
        commit();
        pLadder->ChooseMode(RunMode::Run);
        RTOS_Sleep(100);
        // The first case uses 10 to 12 and leaves `own` at 13, so these are the step in 11 and the
        // latch in 12.
        EXPECT_EQ((std::string{letter(B[own - 2]), letter(B[own - 1])}), c.latches) << c.project;
    }
}

} // namespace
