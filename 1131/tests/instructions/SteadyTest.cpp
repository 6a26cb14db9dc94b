// No output moves by itself: with steady inputs an instruction keeps its output, whatever happens
// to its enable, to its mode and to the ladder.
//
// What the program does to it is drawn at random. A new instruction joins with its row in SCENES.
// With --gtest_shuffle and --gtest_repeat each round draws anew.

#include "TestInstruction.h"

#include <random>

using namespace ladder;

namespace {

struct Scene {
    const char* name;
    int out; ///< the output that stays
    Operands normal;
    /// What the program does now and then, beside disabling the instruction.
    std::vector<Operands> does;
    /// What moves together meanwhile: the measurement, and the setpoints that follow it.
    std::vector<int> process{};

    friend void PrintTo(const Scene& scene, std::ostream* out) { *out << scene.name; }
};

/// An _EPID, or a variant with two more operands before its operand `gap`.
Scene enhanced(const char* name, int gap = 99) {
    enum {
        TRACK = 3,
        KP = 5,
        TI,
        TD,
        WINDUP_LOW,
        WINDUP_HIGH,
        LOW,
        HIGH,
        BIAS,
        LOCAL_SP = 19,
        RANGE_HIGH = 21,
        AUTO = 43,
        SP = 53,
        PV,
        MANUAL_VALUE,
        TRACK_VALUE,
        OUT
    };
    const auto at = [gap](int n) { return n < gap ? n : n + 2; };
    return {name,
            at(OUT),
            {{KP, 2},
             {TI, 10},
             {TD, 1},
             {WINDUP_HIGH, 100},
             {LOW, 20},
             {HIGH, 100},
             {at(BIAS), 50},
             {at(RANGE_HIGH), 100},
             {13, gap == BIAS ? 100 : 0}, // the output of _EPID2 at 100 %, or the PID type
             {TRACK, OFF},
             {at(AUTO), ON},
             {at(SP), 40},
             {at(PV), 40},
             {at(MANUAL_VALUE), 50},
             {at(TRACK_VALUE), 50}},
            {{{at(AUTO), OFF}}, {{TRACK, ON}}, {{at(AUTO), OFF}, {TRACK, ON}}},
            {at(PV), at(SP), at(LOCAL_SP)}};
}

const Scene SCENES[] = {
    {"_PID",
     4,
     {{3, OFF}, {5, 40}, {6, 40}, {7, 50}, {8, 2}, {9, 50}, {11, 100}, {12, 10}, {13, 1}, {18, 1}},
     {{{3, ON}}},
     {6, 5}},
    enhanced("_EPID"),
    enhanced("_EPID2", 12),
    enhanced("_APID", 32),
    {"_STP", 3, {{4, 60}, {6, 1}, {7, 60}}, {}},
};

class Steady : public testing::TestWithParam<Scene> {
protected:
    bool happens(unsigned oneIn) { return random() % oneIn == 0; }
    /// Everything as it should be, or one of the things that the program does.
    void draw() {
        instruction.set(normal).set({{EN, ON}});
        const std::size_t what = random() % (scene.does.size() + 2);
        if (what == 1)
            instruction.set({{EN, OFF}});
        else if (what > 1)
            instruction.set(scene.does[what - 2]);
        if (what != 0 && happens(2))
            move();
        happened += ' ' + std::to_string(what);
    }
    void move() {
        const double value = 20 + random() % 60;
        for (const int n : scene.process) {
            instruction.set({{n, value}});
            for (auto& [fed, now] : normal)
                if (fed == n)
                    now = value;
        }
    }
    /// One scan, in which the measurement may be no number.
    void scan() {
        const bool spoils = !scene.process.empty() && happens(20);
        if (spoils)
            move();
        const int measurement = spoils ? scene.process[0] : EN;
        const double sound = instruction[measurement];
        instruction.scan({{measurement, spoils ? NO_NUMBER : sound}}).set({{measurement, sound}});
        happened += spoils ? '?' : '.';
    }

    const Scene scene = GetParam();
    Operands normal = scene.normal;
    TestInstruction instruction{scene.name, normal};
    std::minstd_rand random{7 +
                            static_cast<unsigned>(testing::UnitTest::GetInstance()->random_seed())};
    std::string happened;
};

INSTANTIATE_TEST_SUITE_P(Instructions, Steady, testing::ValuesIn(SCENES),
                         [](const auto& one) { return std::string(one.param.name).substr(1); });

TEST_P(Steady, NoOutputMovesByItself) {
    const double before = instruction.scan({}, 20)[scene.out];
    for (int i = 0; i < 20'000; ++i) {
        if (happens(6))
            draw();
        scan();
        ASSERT_NEAR(instruction[scene.out], before, 0.01)
            << happened.substr(happened.size() > 100 ? happened.size() - 100 : 0);
    }
}

/// Its numbers are cleared, but its bools are kept where they lie among those of the user that
/// last.
TEST_P(Steady, AfterAStopOfTheLadderItIsAsNew) {
    for (int round = 0; round < 500; ++round) {
        for (int i = 0; i < 12; ++i) {
            if (i % 4 == 0)
                draw();
            scan();
        }
        const auto bools = nvol1131.B;
        const std::minstd_rand sameAgain = random;
        Series outputs[2];
        for (const bool kept : {false, true}) {
            random = sameAgain;
            nvol1131.LD.fill(0);
            nvol1131.FD.fill(0);
            nvol1131.B = bools;
            if (!kept)
                nvol1131.B.fill(BOOL_OFF);
            for (int i = 0; i < 12; ++i) {
                if (i % 4 == 0)
                    draw();
                scan();
                outputs[kept].push_back(instruction[scene.out]);
            }
        }
        ASSERT_EQ(outputs[true], outputs[false]) << happened.substr(happened.size() - 60);
    }
}

} // namespace
