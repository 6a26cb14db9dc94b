// No output moves by itself: with steady inputs a block keeps its outputs, whatever happens to its
// mode, to its neighbours and to the module.
//
// Each block stands between the neighbours that it would have in a loop. A block downstream answers
// with the output that it has taken; one upstream, and remote hosts, hold their setpoint and follow
// the handshake. Then modes, restarts, failures and numbers that are none are drawn at random. A
// type that controls has a row with its settings in SCENES.
//
// With --gtest_shuffle and --gtest_repeat each round draws anew.

#include "LivelyBlock.h"
#include "RackBlocks.h"
#include "Setting.h"
#include <blocks/ModeCalc.h>
#include <blocks/Resource.h>
#include <blocks/names/Calculation.h>
#include <blocks/names/Control.h>
#include <blocks/names/Device.h>
#include <blocks/names/Io.h>
#include <blocks/names/Logic.h>
#include <blocks/names/Transfer.h>

#include <cmath>
#include <random>

namespace {

using namespace names;

enum Event : unsigned {
    RESTART = 1 << 0, ///< of the module, or of its schedule
    TARGET = 1 << 1,  ///< for the mode
    BAD_INPUT = 1 << 2,
    NO_NUMBER = 1 << 3, ///< in an input
    FAR_AWAY = 1 << 4,  ///< a block downstream does not take its output, and then asks for one
    TRACKING = 1 << 5,
    FAULT_STATE = 1 << 6, ///< of the resource block
    MOVE = 1 << 7,        ///< measurement and setpoints, while the block does not control
    BYPASSING = 1 << 8,   ///< or no longer
    // one of the targets
    OUT_OF_SERVICE = 1 << 9,
};
constexpr unsigned EVENTS = 9;

constexpr std::uint16_t LOOP_OPTIONS = TRACK_ENABLE | BYPASS_ENABLE;
constexpr std::uint8_t BYPASS_ON = 2;

struct Scene {
    const char* name;
    const BlockType& type;
    std::vector<Setting> settings; ///< inputs are good; those that are not named have 40 or 0
    /// Outputs that stay, each with the input through which the next block answers, or BLOCK.
    std::vector<std::pair<ParameterName, ParameterName>> outputs;
    /// After which the type's description has the output step, or whose effect lies elsewhere.
    unsigned without = 0;

    friend void PrintTo(const Scene& scene, std::ostream* out) { *out << scene.name; }
};

const std::vector<Setting> LOOP = {{GAIN, 2}, {RESET, 10}, {RATE, 5},
                                   {SP, 40},  {OUT, 55},   {CONTROL_OPTS, LOOP_OPTIONS}};

/// The setpoint and the blocks upstream follow PV.
std::vector<Setting> trackingPv(std::vector<Setting> loop) {
    loop.push_back({CONTROL_OPTS, LOOP_OPTIONS | SP_TRACKS_PV_IN_MAN | SP_TRACKS_PV_IN_ROUT |
                                      SP_TRACKS_PV_IN_LO | PV_FOR_BKCAL_OUT});
    return loop;
}

const Scene SCENES[] = {
    {"Pid", kPidBlock, LOOP, {{OUT, BKCAL_IN}}},
    {"Epid", kEpidBlock, LOOP, {{OUT, BKCAL_IN}}},
    {"Apid", kApidBlock, LOOP, {{OUT, BKCAL_IN}}},
    {"PidTrackingPv", kPidBlock, trackingPv(LOOP), {{OUT, BKCAL_IN}}},
    {"ApidTrackingPv", kApidBlock, trackingPv(LOOP), {{OUT, BKCAL_IN}}},
    {"Splt",
     kSspltBlock,
     // where both lines meet, so that either path finds the same setpoint
     {{SP, 50}, {OUT_ARRAY, 10, 2}, {OUT_ARRAY, 10, 3}, {OUT_1, 10}, {OUT_2, 10}},
     {{OUT_1, BKCAL_IN_1}, {OUT_2, BKCAL_IN_2}}},
    {"Selector",
     kOsdlBlock,
     {{OUT_TYPE, 1}, {SP, 40}, {NOT_SEL_VAL_1, 7}, {OUT_1, 7}},
     {{OUT, BKCAL_IN}, {OUT_1, BKCAL_IN_1}}},
    {"Limiter",
     kOsdlBlock,
     {{GAIN, 1}, {GAIN_1, 2}, {SP, 40}},
     {{OUT, BKCAL_IN}, {OUT_1, BKCAL_IN_1}}},
    {"LimiterAtItsLimit",
     kOsdlBlock,
     {{GAIN, 1}, {GAIN_1, 2}, {SP, 100}},
     {{OUT, BKCAL_IN}, {OUT_1, BKCAL_IN_1}}},
    {"Delay", kPredBlock, {{PRED_SELECTOR, 1}, {DELAY_TIME, 5}}, {{OUT, BLOCK}}},
    {"Predictor", kPredBlock, {{PRED_SELECTOR, 2}, {DELAY_TIME, 5}, {FILTER, 3}}, {{OUT, BLOCK}}},
    {"Tf", kTfBlock, {{TF_C, 1}, {TF_E, 9}, {TF_F, 1}}, {{OUT, BLOCK}}, OUT_OF_SERVICE},
    {"Spg",
     kEspgBlock,
     {{START_VAL, 40, 1}, {START_VAL, 40, 2}, {DURATION, 1e6}, {BAL_TIME, 3}},
     {{OUT, BKCAL_IN}}},
    {"SpgFromProcess",
     kEspgBlock,
     {{START_VAL, 10, 1}, {START_VAL, 40, 2}, {DURATION, 100}, {START_TYPE, 3}},
     {{OUT, BKCAL_IN}}},
    {"Ao", kAoBlock, {{CHANNEL, 2100}, {SP, 40}, {SHED_OPT, 1}}, {{OUT, BLOCK}}},
    {"Do", kDoBlock, {{CHANNEL, 2300}, {SP_D, 1}, {CAS_IN_D, 1}, {RCAS_IN_D, 1}}, {{OUT_D, BLOCK}}},
    {"Step",
     kStepBlock,
     {{CHANNEL, 2300}, {GAIN, 2}, {RESET, 10}, {SP, 40}, {JOG_TIME, 30}, {OUT_D, 2}},
     {{OUT_D, BLOCK}}},
    {"Arth",
     kSarthBlock,
     {{ARITH_TYPE, 7}, {GAIN, 1}, {OUT_HI_LIM, 100}, {BAL_TIME, 3}},
     {{OUT, BLOCK}},
     BAD_INPUT | NO_NUMBER},
    {"Char",
     kScharBlock,
     {{CURVE_X, 0, 1}, {CURVE_X, 80, 2}, {CURVE_Y, 10, 1}, {CURVE_Y, 50, 2}},
     {{OUT_1, BLOCK}, {OUT_2, BLOCK}}},
    {"Intg", kSintgBlock, {{IN_1, 0}, {IN_2, 0}, {TOTAL_SP, 90}, {OUT, 60}}, {{OUT, BLOCK}}},
    {"Alarm", kSaalmBlock, {}, {{OUT, BLOCK}}},
    {"Timer", kStimeBlock, {{IN_D1, 1}, {TIMER_TYPE, 0}}, {{OUT_D, BLOCK}}},
    {"FlipFlop", kFfetBlock, {{OUT_D, 1}}, {{OUT_D, BLOCK}}},
    {"Llag", kSllagBlock, {{LAG_TIME, 9}, {LEAD_TIME, 3}}, {{OUT, BLOCK}}},
    {"Isel", kSiselBlock, {{SELECT_TYPE, 5}}, {{OUT, BLOCK}}},
};

class Steady : public RackBlocks, public testing::WithParamInterface<Scene> {
protected:
    Steady() {
        startScan();
        execute({0});
        auto features = read<bits16>(0, FEATURE_SEL);
        features |= FEATURE_BYPASS_IN_AUTO;
        EXPECT_EQ(write(0, FEATURE_SEL, features), WRITE_DONE);
        for (std::uint16_t i = COMMON_PARAMETERS; const Parameter* parameter = block.type.find(i);
             ++i)
            if (parameter->role == Role::Input)
                put({parameter->name, isFloat(*parameter) ? 40.0 : 0.0});
        for (const Setting& setting : scene.settings)
            put(setting);
    }

    static bool isFloat(const Parameter& parameter) {
        return parameter.type->index == TypeOf<FloatStatus>::value.index;
    }
    std::uint8_t* place(ParameterName name) {
        const std::uint16_t index = block.type.indexOf(name);
        const Parameter* parameter = index ? block.type.find(index) : nullptr;
        return parameter ? parameter->place(block, index) : nullptr;
    }
    FloatStatus* value(ParameterName name) { return reinterpret_cast<FloatStatus*>(place(name)); }

    /// Of a float or a discrete value.
    float number(ParameterName name) {
        return isFloat(*block.type.find(block.type.indexOf(name)))
                   ? value(name)->value.get()
                   : reinterpret_cast<DiscreteStatus*>(place(name))->value;
    }

    void put(const Setting& setting) { ::put(block, setting); }

    // --- the neighbours --------------------------------------------------------------------------

    bool isBypassed() { return place(BYPASS) && *place(BYPASS) == BYPASS_ON; }

    /// What comes from a block upstream or a remote host, which holds its value. The setpoint of a
    /// bypassed block is its output: they follow it until the cascade is closed.
    void answerUpstream(ParameterName input, ParameterName answer, float held) {
        FloatStatus* in = value(input);
        const FloatStatus* back = value(answer);
        if (!in || !back)
            return;
        const bool asked = (back->status & WITHOUT_LIMITS) == INITIALIZATION_REQUEST;
        if (isBypassed())
            held = blocks::downstream(back->status) == Downstream::Ready ? in->value : back->value;
        const FloatStatus value{asked ? INITIALIZATION_ACKNOWLEDGE : GOOD_CASCADE, held};
        if (input == CAS_IN)
            *in = value;
        else // by which the block knows that its host lives
            EXPECT_EQ(write(slot, input, value), WRITE_DONE);
    }
    void runNeighbours() {
        answerUpstream(CAS_IN, BKCAL_OUT, setpoint);
        answerUpstream(RCAS_IN, RCAS_OUT, setpoint);
        if (!scene.outputs.empty())
            answerUpstream(ROUT_IN, ROUT_OUT, value(scene.outputs[0].first)->value);
        for (std::size_t i = 0; i < scene.outputs.size(); ++i)
            if (FloatStatus* answer = value(scene.outputs[i].second))
                *answer = {downstream[i], value(scene.outputs[i].first)->value};
    }

    // --- what happens ----------------------------------------------------------------------------

    bool happens(unsigned oneIn) { return random() % oneIn == 0; }

    void drawTarget() {
        constexpr std::uint8_t TARGETS[] = {AUTO, AUTO | CAS, AUTO | RCAS, AUTO | ROUT, MAN, OOS};
        const std::uint8_t target = TARGETS[random() % std::size(TARGETS)];
        if (target != OOS || !(scene.without & OUT_OF_SERVICE))
            setMode(slot, target);
    }
    void drawDownstream() {
        const std::size_t path = random() % downstream.size();
        constexpr std::uint8_t ANSWERS[] = {GOOD_CASCADE, GOOD_CASCADE, NOT_INVITED,
                                            INITIALIZATION_REQUEST};
        downstream[path] = ANSWERS[random() % std::size(ANSWERS)];
    }
    /// A digital signal switches the output over to its present value.
    void drawTracking() {
        auto* switched = reinterpret_cast<DiscreteStatus*>(place(TRK_IN_D));
        if (!switched)
            return;
        *switched = {GOOD, static_cast<std::uint8_t>(happens(2))};
        *value(TRK_VAL) = {GOOD, value(OUT)->value};
    }
    bool controls() const { return block.staticArea.mode.actual & (AUTO | CAS | RCAS); }
    /// The process and all setpoints of a controller, while it does not see them.
    void move() {
        if (!value(RCAS_IN) || !value(IN))
            return;
        setpoint = value(IN)->value = static_cast<float>(random() % 100);
        if (!isBypassed())
            value(SP)->value = setpoint;
        runNeighbours();
    }
    /// With setpoint rates and a BUMPLESS_TYPE, which move the output when they are there later.
    void switchBypass() {
        if (!place(BYPASS) || !isNumber(value(PV)->value)) // which becomes the setpoint
            return;
        put({SP_RATE_UP, happens(2) ? 1 : INFINITE});
        put({SP_RATE_DN, happens(2) ? 1 : INFINITE});
        if (place(BUMPLESS_TYPE) && controlledFor > 1)
            *place(BUMPLESS_TYPE) = random() % 4;
        write(slot, BYPASS, static_cast<std::uint8_t>(isBypassed() ? 1 : BYPASS_ON));
        if (block.staticArea.mode.actual == OOS && !isBypassed()) // PV is old there
            value(SP)->value = setpoint;
        hasSwitched = true;
    }
    /// What was for one execution only.
    void restore() {
        controlledFor = controls() && !spoiled ? controlledFor + 1 : 0;
        if (spoiled)
            *std::exchange(spoiled, nullptr) = sound;
        if (std::exchange(hasSwitched, false)) {
            put({SP_RATE_UP, INFINITE});
            put({SP_RATE_DN, INFINITE});
            if (place(BUMPLESS_TYPE))
                *place(BUMPLESS_TYPE) = 0;
        }
    }
    /// For this execution only.
    void spoilAnInput(Event how) {
        std::vector<FloatStatus*> inputs;
        for (std::uint16_t i = COMMON_PARAMETERS; const Parameter* parameter = block.type.find(i);
             ++i)
            if (isFloat(*parameter) && (parameter->role == Role::Input ||
                                        parameter->name == RCAS_IN || parameter->name == ROUT_IN))
                inputs.push_back(value(parameter->name));
        if (inputs.empty())
            return;
        spoiled = inputs[random() % inputs.size()];
        if (how == NO_NUMBER && spoiled == value(IN))
            move();
        sound = *spoiled;
        if (how == NO_NUMBER)
            spoiled->value = NAN;
        else
            spoiled->status = BAD_SENSOR_FAILURE;
    }
    void draw() {
        const auto event = static_cast<Event>(1 << random() % EVENTS);
        if (scene.without & event)
            return;
        switch (event) {
        case RESTART:
            happens(2) ? void(FBPowerUp()) : FBResume();
            move();
            break;
        case TARGET:
            drawTarget();
            break;
        case BAD_INPUT:
        case NO_NUMBER:
            spoilAnInput(event);
            break;
        case FAR_AWAY:
            drawDownstream();
            break;
        case TRACKING:
            drawTracking();
            break;
        case FAULT_STATE:
            sRsPrmUsed.faultState = happens(2) ? FAULT_STATE_SET : 1;
            break;
        case MOVE:
            if (!controls())
                move();
            break;
        case BYPASSING:
            switchBypass();
            break;
        case OUT_OF_SERVICE:
            break;
        }
        happened += ' ' + std::to_string(event);
    }

    const Scene scene = GetParam();
    const std::uint8_t slot = FBInstantiate(scene.type.ddItem).value();
    const Block block = blockAt(slot);
    std::minstd_rand random{7 +
                            static_cast<unsigned>(testing::UnitTest::GetInstance()->random_seed())};
    float setpoint = 40;
    std::vector<std::uint8_t> downstream =
        std::vector<std::uint8_t>(scene.outputs.size(), GOOD_CASCADE);
    FloatStatus* spoiled = nullptr;
    FloatStatus sound{};
    bool hasSwitched = false; ///< the bypass
    int controlledFor = 0;    ///< executions
    std::string happened;
};

/// SCENES, and one with the defaults for every other type that computes. Those that only pass on or
/// convert what they are fed with have none.
std::vector<Scene> allScenes() {
    const BlockType* const others[] = {&kDensBlock, &kLcfBlock, &kFmthBlock, &kAequBlock,
                                       &kCtrwBlock, &kAdtBlock, &kDdtBlock};
    std::vector<Scene> scenes(std::begin(SCENES), std::end(SCENES));
    for (const std::uint8_t number : builtTypes()) {
        const BlockType& type = *FunctionInfoAccess(number);
        const auto hasCore = [&type](const Scene& scene) {
            return scene.type.execute == type.execute;
        };
        if (type.blockClass != BlockClass::FBFree || std::ranges::count(others, &type) ||
            std::ranges::any_of(SCENES, hasCore))
            continue;
        Scene scene{type.mnemonic, type, {}, {}};
        for (const Parameter& parameter : type.parameters)
            if (parameter.role == Role::Output)
                scene.outputs.emplace_back(parameter.name, BLOCK);
        scenes.push_back(scene);
    }
    return scenes;
}

INSTANTIATE_TEST_SUITE_P(Registry, Steady, testing::ValuesIn(allScenes()),
                         [](const auto& one) { return one.param.name; });

TEST_P(Steady, NoOutputMovesByItself) {
    const auto outputs = [this] {
        std::vector<float> values;
        for (const auto& [output, answer] : scene.outputs)
            values.push_back(number(output));
        return values;
    };
    const auto step = [this] {
        runNeighbours();
        execute({slot});
    };
    for (const Setting& setting : scene.settings)
        if (setting.name == SP)
            setpoint = static_cast<float>(setting.value);
    step();
    setMode(slot, AUTO);
    for (int i = 0; i < 100; ++i)
        step();
    if (place(START)) {
        put({START, 1});
        for (int i = 0; i < 200; ++i)
            step();
    }
    ASSERT_EQ(block.staticArea.mode.actual, AUTO);
    const std::vector<float> before = outputs();
    for (int i = 0; i < 20'000; ++i) {
        runNeighbours();
        if (happens(4))
            draw();
        execute({slot});
        happened += '.';
        restore();
        const std::vector<float> now = outputs();
        for (std::size_t k = 0; k < now.size(); ++k)
            ASSERT_NEAR(now[k], before[k], 0.01)
                << scene.outputs[k].first.text << " after" << i << ": "
                << happened.substr(happened.size() > 100 ? happened.size() - 100 : 0) << " mode "
                << int{block.staticArea.mode.target} << ' ' << int{block.staticArea.mode.actual};
    }
}

} // namespace
