// The flexible mathematics block: outputs computed by ten lines of the user's own (Formula.h).
//
// The lines are edited while the program is stopped. A command checks and translates them, and only
// then do they replace the running copy. An execution in which a statement fails leaves nothing:
// all goes back to what the last good one left.

#include "calculation/Formula.h"
#include <blocks/Inputs.h>
#include <blocks/ModeCalc.h>
#include <blocks/Types.h>
#include <blocks/names/Calculation.h>
#include <bsp/KeptMemory.h>

namespace blocks {

namespace {

using namespace formula;
using namespace names;

/// OP_CMD_FMTH. It reads STOP or RUNNING.
enum Command : std::uint8_t { STOP = 0, ACTIVATE = 1, RESTORE = 2, RUNNING = 3, CLEAR_ERROR = 4 };
/// The ALERT_KEY with which a division by zero gives 0 and the execution stands.
constexpr std::uint8_t TOLERANT_KEY = 50;

using Lines = std::array<Line, LINES>;

struct FmthStatic : BlockStatic {
    Lines edited = allOf<LINES>(Line::of(""));
    be16 editedWritten = 0; ///< a bit for each line that was ever written
    Lines running = allOf<LINES>(Line::of(""));
    be16 runningWritten = 0;
    Program program; ///< the running lines, translated
    bits16 statusOpts = 0;
};

struct FmthDynamic : BlockDynamic {
    std::uint8_t errorLine = 0;
    std::uint8_t errorCol = 0;
    std::uint8_t errorCode = NO_ERROR;
    std::array<FloatStatus, 2> out = allOf<2>(NO_VALUE);
    std::array<DiscreteStatus, 2> outD = allOf<2>(NO_DISCRETE_VALUE);
    std::uint8_t command = STOP;
    std::array<FloatStatus, 10> in = allOf<10>(NO_VALUE);
    std::array<DiscreteStatus, 4> inD = allOf<4>(NO_DISCRETE_VALUE);
    std::array<befloat, 20> faux{};
    std::array<std::uint8_t, 10> baux{};

    Results lastGood{};

    void show(const Report& report) {
        errorLine = report.line;
        errorCol = report.column;
        errorCode = report.code;
    }
};

using FmthBlock = BlockOf<FmthStatic, FmthDynamic>;

// --- writes --------------------------------------------------------------------------------------

/// Whenever the module is killed, the running program is a whole one or empty.
bool activate(const FmthBlock& fmth) {
    FmthStatic& s = fmth.s;
    Program program;
    fmth.d.show(translate(s.edited, s.editedWritten, program));
    if (fmth.d.errorCode != NO_ERROR)
        return false;
    s.program.length = 0;
    bsp::orderStores();
    s.running = s.edited;
    s.runningWritten = s.editedWritten;
    s.program.steps = program.steps;
    bsp::orderStores();
    s.program.length = program.length;
    return true;
}

FBWriteResult writeCommand(BlockWrite& write) {
    const FmthBlock fmth{write.block};
    FmthDynamic& d = fmth.d;
    const auto command = write.value<std::uint8_t>();
    const bool restores = command == RESTORE && d.command == STOP;
    if (restores) {
        fmth.s.edited = fmth.s.running;
        fmth.s.editedWritten = fmth.s.runningWritten;
    }
    if (restores || command == CLEAR_ERROR)
        d.show({});
    if (restores ||
        (command == ACTIVATE && d.command == STOP && d.errorCode == NO_ERROR && activate(fmth))) {
        bsp::orderStores();
        d.command = RUNNING;
    }
    if (command == STOP)
        d.command = STOP;
    return WRITE_DONE;
}

/// While the program runs, a line takes only the text that it has.
FBWriteResult writeLine(BlockWrite& write) {
    const FmthBlock fmth{write.block};
    const Line& line = write.target<Line>();
    const auto index = static_cast<std::uint8_t>(&line - fmth.s.edited.data());
    if (fmth.d.command != STOP)
        return write.value<Line>().characters == line.characters ? WRITE_DONE : WRITE_WRONG_MODE;
    const FBWriteResult result = write.store();
    if (result == WRITE_DONE) {
        fmth.s.editedWritten |= static_cast<std::uint16_t>(1 << index);
        fmth.d.show(checkWords(line, index + 1));
    }
    return result;
}

// --- the block -----------------------------------------------------------------------------------

/// Whether the formula needs an input that has no value. It must not compute with what a block out
/// of service has left, nor a line with what came through a link that is gone.
bool needs(const FmthBlock& fmth, std::uint16_t index, Variable input, std::uint8_t status) {
    return isMissed(fmth, index, status) ||
           ((status & WITHOUT_LIMITS) == BAD_NOT_CONNECTED && asksFor(fmth.s.program, input));
}

/// The worst status of the inputs, but for those that nobody uses.
std::uint8_t worstStatus(const FmthBlock& fmth) {
    constexpr int NONE = 256;
    int worst = NONE;
    const auto consider = [&](const auto& inputs, std::uint16_t index, Bank bank) {
        for (std::uint8_t i = 0; const auto& input : inputs) {
            if (input.status < worst &&
                (!isAbsent(input.status) || needs(fmth, index, {bank, i}, input.status)))
                worst = input.status;
            ++index;
            ++i;
        }
    };
    consider(fmth.d.in, fmth.type.indexOf(IN_1), Bank::AI);
    consider(fmth.d.inD, fmth.type.indexOf(IN_D1), Bank::DI);
    return static_cast<std::uint8_t>(worst == NONE ? GOOD : worst);
}

std::uint8_t commonStatus(const FmthBlock& fmth) {
    const std::uint8_t worst = worstStatus(fmth);
    return isUsable(worst) ? worst : statusInCircle(fmth).value_or(worst);
}

void runProgram(const FmthBlock& fmth) {
    FmthDynamic& d = fmth.d;
    Results results{d.out, d.outD, d.faux, d.baux};
    Report report{d.errorLine, d.errorCol, d.errorCode};
    const Outcome outcome = evaluate(fmth.s.program, {d.in, d.inD, fmth.dt()},
                                     fmth.s.alertKey == TOLERANT_KEY, results, report);
    d.show(outcome == Outcome::Done ? Report{} : report);
    if (outcome != Outcome::Failed)
        d.lastGood = results;
    d.out = d.lastGood.analog;
    d.outD = d.lastGood.discrete;
    d.faux = d.lastGood.analogLocals;
    d.baux = d.lastGood.discreteLocals;
}

/// What a formula cannot compute when it comes back in Man stays as it was, and good. So does what
/// was off: a timer that locks it may have to hear first that another formula is back.
void stayWhereBadOrOff(auto& outputs, const auto& before) {
    for (std::size_t i = 0; i < outputs.size(); ++i)
        if (outputs[i].status < UNCERTAIN || before[i].value == 0)
            outputs[i] = {manualStatus(), before[i].value};
}

struct Fmth {
    using Static = FmthStatic;
    using Dynamic = FmthDynamic;
    using Run = blocks::Run<Fmth>;

    static constexpr auto common = commonWith(kAnyAlertKey);
    static constexpr Rows parameters{
        parameter<&Dynamic::errorLine>(ERROR_LINE, rules::readOnly),
        parameter<&Dynamic::errorCol>(ERROR_COL, rules::readOnly),
        parameter<&Dynamic::errorCode>(ERROR_CODE, rules::readOnly).means<ErrorCode>(),
        elements<&Dynamic::out>({OUT_1, OUT_2}, rules::floatValue<MAN>, 0, Role::Output),
        elements<&Dynamic::outD>(
            {OUT_D1, OUT_D2}, rules::noSuchElement<WRITE_READ_ONLY, rules::any>, 0, Role::Output),
        parameter<&Dynamic::command>(OP_CMD_FMTH, writeCommand).means<Command>(),
        elements<&Static::edited>({EXPRESSION_1, EXPRESSION_2, EXPRESSION_3, EXPRESSION_4,
                                   EXPRESSION_5, EXPRESSION_6, EXPRESSION_7, EXPRESSION_8,
                                   EXPRESSION_9, EXPRESSION_10},
                                  writeLine),
        elements<&Dynamic::in>({IN_1, IN_2, IN_3, IN_4, IN_5, IN_6, IN_7, IN_8, IN_9, IN_10},
                               rules::input, 0, Role::Input),
        elements<&Dynamic::inD>({IN_D1, IN_D2, IN_D3, IN_D4}, rules::input, 0, Role::Input),
        parameter<&Dynamic::faux>(FAUX, rules::noSuchElement<WRITE_DONE, rules::any>),
        parameter<&Dynamic::baux>(BAUX, rules::noSuchElement<WRITE_DONE, rules::any>),
        parameter<&Static::statusOpts>(
            STATUS_OPTS, rules::whileTargetOos<rules::masked<0xFF00 | USE_UNCERTAIN_AS_GOOD>>),
        kUnreportedUpdateEvent,
        kBlockAlarm,
    };
    static constexpr std::uint8_t inputsThenOutputs[] = {1,  5,  6,  25, 26, 27, 28, 29, 30, 31, 32,
                                                         33, 34, 35, 36, 37, 38, 10, 11, 12, 13};
    static constexpr std::array<ViewList, 4> ownViews{
        {inputsThenOutputs, {}, inputsThenOutputs, {}}};

    /// A formula that fails, or sets a status itself, is a reason of its own.
    static bool hasItsInputs(const Run& run) {
        return isUsable(worstStatus(run)) && run.d.errorCode == NO_ERROR &&
               !setsStatus(run.s.program);
    }
    static void run(Run& run) {
        FmthDynamic& d = run.d;
        if (isSetByHand(run.s, d))
            return markOutputs(run, manualStatus());
        const auto out = d.out;
        const auto outD = d.outD;
        markOutputs(run, commonStatus(run));
        if (d.command == RUNNING)
            runProgram(run);
        if (run.s.mode.actual == MAN) {
            stayWhereBadOrOff(d.out, out);
            stayWhereBadOrOff(d.outD, outD);
        }
    }
    static void outOfService(Run& run) { markOutputs(run, BAD_OUT_OF_SERVICE); }
};

} // namespace

constinit const BlockType kFmthBlock = blockType<Fmth>({
    .mnemonic = "FMTH",
    .purpose = "formulas of your own, in ten lines",
    .ddItem = 0x00020678,
    .profile = 0x8070,
    .modes = OOS | MAN | AUTO,
});

} // namespace blocks
