// The setpoint generator, and its enhanced registration ESPG, which puts out its segment as a float
// too. OUT runs along a profile in time (SetpointProgram.h); here is what starts, pauses and resets
// it.
//
// The program pauses on PAUSE, outside Auto, and while the process that answers through BKCAL_IN
// deviates too far from OUT. That holds only its time: OUT still follows the recipe. In Man an
// operator may move the position.

#include "control/SetpointProgram.h"

#include <blocks/Inputs.h>
#include <blocks/ModeCalc.h>
#include <blocks/Types.h>
#include <blocks/names/Control.h>

namespace blocks {

namespace {

using namespace names;
using namespace spg;

constexpr std::uint16_t ALARMS = DV_HI_ALARM | DV_LO_ALARM | BLOCK_ALARM;

/// OP_CMD_SPG
enum Command : std::uint8_t {
    NO_COMMAND = 0,
    RESET_PROGRAM,
    START_PROGRAM,
    NEXT_SEGMENT,
    // Must stay the highest, because command refuses whatever lies above it.
    REPEAT_SEGMENT
};
/// PAUSE_CAUSE
enum PauseCause : std::uint8_t { NOT_IN_AUTO = 1, PAUSE_INPUT = 2, DEVIATION = 4 };

using SpgBlock = BlockOf<SpgStatic, SpgDynamic>;

// --- writes --------------------------------------------------------------------------------------

FBWriteResult segmentNumber(BlockWrite& write) {
    // The number is the last byte whether the value or the whole parameter is written; a status
    // alone passes unchecked. Above 10 it would index past the end of startVal, while 0 stands for
    // a program before its start.
    const bool hasValue = write.subindex == 2 || write.subindex == SUB_WHOLE;
    return write.storeIf(!hasValue || write.data.back() <= SEGMENTS, WRITE_BAD_INDEX);
}

/// START_VAL and DURATION
FBWriteResult recipe(BlockWrite& write) {
    Program program(SpgBlock{write.block});
    // Has to be taken before the write: Program refers to the live recipe, so afterwards the old
    // duration and slope could no longer be worked out for goOn.
    const Program::Course before = program.course();
    const FBWriteResult result = rules::any(write);
    program.goOn(before);
    if (program.continuation() != before.value)
        program.aimAnew();
    return result;
}

FBWriteResult command(BlockWrite& write) {
    const auto value = write.value<std::uint8_t>();
    const ModeBlock& mode = write.block.staticArea.mode;
    // Actual and target mode must both be Man, since only obeyOperator, which runs in Man, carries
    // out the two segment commands.
    const bool inMan = mode.actual == MAN && singleMode(mode.target) == MAN;
    if ((value == NEXT_SEGMENT || value == REPEAT_SEGMENT) && !inMan)
        return WRITE_WRONG_MODE;
    return write.storeIf(value <= REPEAT_SEGMENT);
}

// --- the block -----------------------------------------------------------------------------------

struct Spg {
    using Static = SpgStatic;
    using Dynamic = SpgDynamic;
    using Run = blocks::Run<Spg>;

    static constexpr Rows parameters{
        outputRow<&SpgDynamic::out>(OUT, rules::floatValue<MAN>),
        parameter<&SpgStatic::outRange>(OUT_RANGE, rules::scale<MAN>, VIEW_2),
        kGrantDeny,
        parameter<&SpgStatic::statusOpts>(
            STATUS_OPTS, rules::options<USE_UNCERTAIN_AS_GOOD | TARGET_TO_MAN_IF_BAD_IN>, VIEW_4),
        parameter<&SpgStatic::startVal>(START_VAL, recipe, VIEW_2),
        parameter<&SpgStatic::duration>(DURATION, recipe, VIEW_2),
        parameter<&SpgStatic::timeUnits>(TIME_UNITS, rules::range<1, 5>, VIEW_4),
        inputRow<&SpgDynamic::bkcalIn>(BKCAL_IN).in(VIEW_3),
        inputRow<&SpgDynamic::start>(START),
        parameter<&SpgStatic::startType>(START_TYPE, rules::range<AT_START_VAL, KEEPING_SLOPE>,
                                         VIEW_4)
            .means<StartType>(),
        inputRow<&SpgDynamic::pause>(PAUSE),
        parameter<&SpgDynamic::pauseCause>(PAUSE_CAUSE, rules::readOnly, VIEW_1 | VIEW_3)
            .means<PauseCause>(),
        parameter<&SpgStatic::autoCycle>(AUTO_CYCLE, rules::range<0, 1>, VIEW_2),
        outputRow<&SpgDynamic::stepPosn>(STEP_POSN, rules::whileManOrOos<segmentNumber>),
        outputRow<&SpgDynamic::timePosn>(TIME_POSN, rules::floatValue<MAN>),
        outputRow<&SpgDynamic::timePosnT>(TIME_POSN_T, rules::floatValue<MAN>),
        parameter<&SpgDynamic::command>(OP_CMD_SPG, command, VIEW_1 | VIEW_3).means<Command>(),
        parameter<&SpgDynamic::state>(SPG_STATE, rules::readOnly, VIEW_1 | VIEW_3).means<State>(),
        parameter<&SpgDynamic::preOut>(PRE_OUT, rules::readOnly, VIEW_1 | VIEW_3),
        inputRow<&SpgDynamic::resetIn>(RESET_IN),
        parameter<&SpgStatic::balTime>(BAL_TIME, rules::notNegative, VIEW_4),
        parameter<&SpgStatic::outageLim>(OUTAGE_LIM, rules::notNegative, VIEW_4),
        kUpdateEvent,
        kBlockAlarm,
        kAlarmSettings<ALARMS>,
        kDeviationLimits<&SpgStatic::outRange>,
        kDeviationAlarms,
        // of ESPG only
        outputRow<&SpgDynamic::stepAsFloat>(OUT_1).in(0),
    };

    static void makerDefaults(Run& run) { run.s.startType = AT_START_VAL; }
    // The new value is already stored here, and moveTo works out slope and time left from it. With
    // durations of 60, 30 and 45 s, a TIME_POSN_T of 70 leads to the beginning of segment 2:
    // TIME_POSN becomes 0 and TIME_POSN_T stays 70. Exactly 60 still belongs to segment 1.
    static void written(Run& run, std::uint16_t relativeIndex) {
        const ParameterName name = run.type.find(relativeIndex)->name;
        if (name == STEP_POSN)
            Program(run).moveTo(run.d.stepPosn.value);
        else if (name == TIME_POSN)
            Program(run).moveTo(run.d.stepPosn.value, run.d.timePosn.value);
        else if (name == TIME_POSN_T)
            Program(run).CalcStepTime(run.d.timePosnT.value);
    }
    static void modeInput(Run& run);
    static bool mayRun(Run& run) { return run.s.startType != 0; }
    static void outOfService(Run& run) { markOutputs(run, BAD_OUT_OF_SERVICE); }
    static void run(Run& run);
    static void after(Run& run) {
        run.d.stepAsFloat = {run.d.stepPosn.status, static_cast<float>(run.d.stepPosn.value)};
    }
};

/// Where the program starts at BKCAL_IN, that is a measurement and no answer of a cascade.
void Spg::modeInput(Run& run) {
    SpgDynamic& d = run.d;
    ModeCalcInput& input = d.modeInput;
    input.statusOpts = run.s.statusOpts;
    input.in = GOOD;
    // The worst status among the connected inputs counts. One that is absent is skipped, or an
    // unused PAUSE would spoil the result.
    for (const std::uint8_t status : {d.start.status, d.pause.status, d.resetIn.status})
        if (!isAbsent(status))
            input.in = std::min(input.in, status);
    const std::uint8_t answer = uncertainAsGood(trueStatus(d.bkcalIn), input.statusOpts);
    input.bkcalIn = run.s.startType != AT_START_VAL ? std::uint8_t{GOOD}
                    : isUsable(answer)              ? answer
                                                    : std::uint8_t{BAD};
}

// The order matters. With balancing cleared first, FindOutStartOption puts OUT straight at the
// start instead of letting it return there. moveTo(0) leaves a defined position, and forgets an
// earlier end, even if there is no first segment. atBeginning comes last because moveTo clears it.
void reset(SpgDynamic& d, Program& program) {
    d.state = READY;
    d.pauseCause = d.balancing = d.started = 0;
    program.moveTo(0);
    program.FindOutStartOption();
    d.atBeginning = true;
}

void pauseOutsideAuto(SpgDynamic& d) {
    // Added to the causes already there; runProgram builds them afresh once the block is in Auto
    // again. A finished program becomes PAUSED too, and finds its end again through hasEnded when
    // it goes on.
    d.pauseCause |= NOT_IN_AUTO;
    d.state = PAUSED;
}

/// Begins where the block behind it is, and answers it when it asks for that.
void followDownstream(SpgDynamic& d, Program& program) {
    if (isNumber(d.bkcalIn.value))
        d.out.value = d.bkcalIn.value;
    // Needs the OUT just set, as the way back is measured from it. Repeated in each execution in
    // IMan, so BAL_TIME only begins to run down afterwards.
    program.rejoin();
    if (downstream(d.bkcalIn.status) == Downstream::Requests)
        d.out.status = INITIALIZATION_ACKNOWLEDGE;
}

void obeyOperator(const SpgStatic& s, SpgDynamic& d, Program& program) {
    const std::uint8_t segment = d.stepPosn.value;
    // The array counts from 0, so duration[segment] belongs to the segment after the present one:
    // at segment 3 it is that of segment 4. Without a next segment the position stays.
    if (d.command == NEXT_SEGMENT && segment < SEGMENTS && s.duration[segment] != 0)
        program.moveTo(segment + 1);
    else if (d.command == REPEAT_SEGMENT)
        program.moveTo(segment);
    // Done without a command too, so that the way back always starts from the present OUT and
    // position, whichever of them was written.
    program.rejoin();
}

void startAnew(SpgDynamic& d, Program& program) {
    // False means that the first segment has no duration; the program then counts as finished at
    // once.
    d.started = program.FindOutStartOption();
    d.state = d.started ? RUNNING : FINISHED;
}

/// From the beginning, or from where an operator has put the position.
void start(SpgDynamic& d, Program& program) {
    if (d.atBeginning || d.timePosnT.value == 0 || program.hasEnded())
        return startAnew(d, program);
    // The position stands still until OUT has arrived. From 40 to a profile value of 50 with a
    // BAL_TIME of 10 s, OUT moves by 1 per second. started is left to advance, which sets it when
    // time first runs.
    program.SetBalTime(program.continuation(), d.out.value);
    d.state = RUNNING;
}

/// The program must not go on because the block that pauses it went out of service.
bool isPaused(const SpgBlock& spg) {
    const DiscreteStatus& pause = spg.d.pause;
    return isOn(pause, spg.s.statusOpts) ||
           (pause.value != 0 && isMissed(spg, spg.type.indexOf(PAUSE), pause.status));
}

void runProgram(const SpgBlock& spg, Program& program) {
    const SpgStatic& s = spg.s;
    SpgDynamic& d = spg.d;
    const bool deviates = d.dvHiAlm.state >= ACTIVE_REPORTED || d.dvLoAlm.state >= ACTIVE_REPORTED;
    // Deviation counts only once time has run; before that OUT may still be on its way to the
    // profile.
    d.pauseCause = (isPaused(spg) ? PAUSE_INPUT : 0) | (d.started && deviates ? DEVIATION : 0);
    // READY is kept even with a cause present, so a start is still accepted; the program then
    // pauses in the next execution.
    if (d.pauseCause != 0 && d.state != READY)
        d.state = PAUSED;
    switch (d.state) {
    case READY:
        // Only a change of START from 0 begins the program, so an input that stays on does not
        // start it again after a reset.
        if ((isOn(d.start, s.statusOpts) && d.previousStart == 0) || d.command == START_PROGRAM)
            start(d, program);
        break;
    case RUNNING:
        program.advance();
        break;
    case PAUSED:
        // Only the state changes here; time runs on from the next execution. A program whose time
        // never ran waits for a start again.
        if (d.pauseCause == 0)
            d.state = d.started ? RUNNING : READY;
        else if (d.pauseCause == DEVIATION)
            program.holdTime();
        break;
    case FINISHED:
        // The end value has been put out for one execution before the new cycle begins.
        if (s.autoCycle)
            startAnew(d, program);
        break;
    }
    // Noted only in Auto and without a reset, so a START that comes on meanwhile still counts as
    // new afterwards.
    d.previousStart = d.start.value;
}

void Spg::run(Run& run) {
    SpgStatic& s = run.s;
    SpgDynamic& d = run.d;
    Program program(run);
    // Set before the branches, because followDownstream may replace the status of OUT with its
    // acknowledgement.
    d.out.status = d.preOut.status = s.startType == AT_START_VAL ? GOOD_CASCADE : GOOD;
    d.stepPosn.status = d.timePosn.status = d.timePosnT.status = GOOD;
    if (isOn(d.resetIn, s.statusOpts) || d.command == RESET_PROGRAM) {
        reset(d, program);
        // A reset skips the branches below, so a request from downstream has to be answered here
        // as well.
        if (s.mode.actual == IMAN && downstream(d.bkcalIn.status) == Downstream::Requests)
            followDownstream(d, program);
    } else {
        // Compares with the OUT of the previous execution, and comes before runProgram, which
        // reads the resulting alarm states.
        checkDeviation(s, d, d.bkcalIn.value - d.out.value, s.outRange);
        if (s.mode.actual != AUTO)
            pauseOutsideAuto(d);
        if (s.mode.actual == IMAN)
            followDownstream(d, program);
        else if (s.mode.actual == MAN)
            obeyOperator(s, d, program);
        else
            runProgram(run, program);
    }
    // A command lasts one execution, even where the present mode or state has no use for it.
    d.command = NO_COMMAND;
}

constexpr Registration kSspg{
    .mnemonic = "SSPG",
    .purpose = "setpoint generator: a profile in time",
    .ddItem = 0x80020850,
    .profile = 0x0125,
    .modes = OOS | MAN | AUTO,
    .clearsSummary = true,
    .numberOfParameters = 40,
};

} // namespace

constinit const BlockType kSspgBlock = blockType<Spg>(kSspg);
constinit const BlockType kEspgBlock = blockType<Spg>(
    enhanced(kSspg, "ESPG", "setpoint generator that puts out its segment as a float too",
             0x0002068D, ALARMS));

} // namespace blocks
