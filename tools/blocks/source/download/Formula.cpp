/*
 * Changes a block's formula and whether it runs. Planning comes first: it settles whether the
 * formula will run afterwards and, if so, tries it on a sample of the block type, so that an error
 * shows before any expression is written. Writing then stops a running formula only where it must,
 * writes the expressions that differ and starts it again. Each stop or start has its opposite
 * entered in the journal beforehand.
 */
#include "download/Formula.h"

#include "text/Sample.h"
#include <blocks/FormulaLine.h>
#include <blocks/names/Calculation.h>
#include <tools/TextFile.h>

namespace hsehost {
namespace {

enum Command : std::uint8_t { STOP = 0, ACTIVATE = 1, RUNNING = 3, CLEAR_ERROR = 4 };

void order(const Plan& plan, Command command) {
    plan.session.write(plan.block.objectOf("OP_CMD_FMTH"), command);
}

/// A block that shows an error takes no other command.
void start(const Plan& plan) {
    order(plan, CLEAR_ERROR);
    order(plan, ACTIVATE);
}

bool isDue(const Line& line) {
    return line.duty == Duty::Write && (isOfFormula(line.item) || startsFormula(line.item));
}

// Gives the sample the expressions as they will be after the download, then the same two commands
// as `start`. The formula passes only if the sample then reads RUNNING.
void requireFormula(const Plan& plan) {
    const blocks::BlockType& type = *plan.block.type;
    Sample sample(type);
    for (std::uint16_t i = 0; const blocks::Parameter* const parameter = type.find(i); ++i)
        if (const Item item{parameter, i}; isOfFormula(item))
            sample.give(i, plan.next(item));
    const std::uint16_t order = type.indexOf(blocks::names::OP_CMD_FMTH);
    for (const Command command : {CLEAR_ERROR, ACTIVATE})
        sample.give(order, bytesOf(command));
    if (sample.value(order)[0] == RUNNING)
        return;
    const auto read = [&](const char* name) {
        const Item item = parseItem(type, name);
        return textOf(item, sample.value(item.relativeIndex));
    };
    // An ERROR_LINE of 3 leads to EXPRESSION_3 and the strategy line that sets it. If the plan has
    // no such line, the message falls back to the line of `plan.wanted`.
    const std::string name = "EXPRESSION_" + read("ERROR_LINE");
    const auto line = std::ranges::find_if(
        plan.lines, [&](const Line& one) { return one.item.parameter->name.text == name; });
    const Bytes text = sample.value(parseItem(type, name).relativeIndex);
    const auto formula = ByteReader(text).take<blocks::Text<100>>();
    const std::string unknown(blocks::formula::unknownWord(formula));
    throw Failure(tools::atLine(line == plan.lines.end() ? plan.wanted.line : line->line,
                                "the formula has an error at word " + read("ERROR_COL") +
                                    (unknown.empty() ? "" : ", \"" + unknown + "\"") + ": " +
                                    read("ERROR_CODE")));
}

} // namespace

bool isOfFormula(const Item& item) {
    return std::string_view(item.parameter->name.text).starts_with("EXPRESSION_");
}

bool startsFormula(const Item& item) {
    return item.parameter->name == blocks::names::OP_CMD_FMTH;
}

bool runsFormula(const Plan& plan) {
    const std::uint16_t index = plan.block.type->indexOf(blocks::names::OP_CMD_FMTH);
    return index != 0 && plan.session.read(application(plan.block.index + index)).at(0) == RUNNING;
}

void stopFormula(const Plan& plan) {
    // Entered before the command goes out, so that the entry exists even if sending throws. It
    // holds `plan` by reference, so the plan must outlive it.
    plan.journal.add([&plan] { start(plan); });
    order(plan, STOP);
}

/// A download that breaks off may leave the formula stopped: the next one has to know that it runs.
void planFormula(Plan& plan) {
    if (std::ranges::none_of(plan.lines, isDue))
        return;
    // The present state is the default, and a new block counts as stopped. A command line to be
    // written overrides it: 0 means stopped, anything else running.
    plan.willRunFormula = !plan.isNew && runsFormula(plan);
    for (Line& line : plan.lines)
        if (!startsFormula(line.item))
            continue;
        else if (line.duty == Duty::Write)
            plan.willRunFormula = line.value[0] != 0;
        else if (plan.willRunFormula)
            line.isKnown = false;
    if (plan.willRunFormula)
        requireFormula(plan);
    const bool computes = !plan.isNew && plan.modes().actual == blocks::AUTO;
    plan.formula = computes ? Plan::Formula::Waiting : Plan::Formula::Due;
}

void writeFormula(Plan& plan, const std::function<void(Line&)>& write) {
    std::vector<Line*> due;
    // A changed command line is only reported here, as the stop and start below carry it out.
    // Changed expressions are collected first, because whether there are any decides about the
    // stop.
    for (Line& line : plan.lines) {
        if (!isDue(line) || plan.isInForce(line, plan.read(line.item)))
            continue;
        if (startsFormula(line.item))
            plan.tellChange(line.item, plan.read(line.item), line.value);
        else
            due.push_back(&line);
    }
    // A running formula with one changed expression is stopped, written and started again. With
    // none changed and still meant to run, it goes on without interruption.
    if (runsFormula(plan) && (!plan.willRunFormula || !due.empty()))
        stopFormula(plan);
    for (Line* const line : due)
        tools::forLine(line->line, [&] { write(*line); });
    if (plan.willRunFormula && !runsFormula(plan)) {
        plan.journal.add([&plan] { order(plan, STOP); });
        start(plan);
        if (!runsFormula(plan))
            throw Failure(plan.block.tag + ": its formula does not start");
    }
    plan.formula = Plan::Formula::Done;
}

} // namespace hsehost
