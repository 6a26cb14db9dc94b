#include "download/Formula.h"

#include "text/Sample.h"
#include <blocks/FormulaLine.h>
#include <blocks/names/Calculation.h>
#include <tools/TextFile.h>

namespace hsehost {
namespace {

enum Command : std::uint8_t { STOP = 0, ACTIVATE = 1, RUNNING = 3, CLEAR_ERROR = 4 };

void order(Session& session, const Block& block, Command command) {
    session.write(block.objectOf("OP_CMD_FMTH"), command);
}

/// A block that shows an error takes no other command.
void start(Session& session, const Block& block) {
    order(session, block, CLEAR_ERROR);
    order(session, block, ACTIVATE);
}

} // namespace

bool isOfFormula(const Item& item) {
    return std::string_view(item.parameter->name.text).starts_with("EXPRESSION_");
}

void requireFormula(const Strategy::Block& wanted,
                    const std::function<Buffer(const Item&)>& lineOf) {
    const blocks::BlockType& type = *wanted.type;
    Sample sample(type);
    for (std::uint16_t i = 0; const blocks::Parameter* const parameter = type.find(i); ++i)
        if (const Item item{parameter, i}; isOfFormula(item))
            sample.give(i, lineOf(item));
    const std::uint16_t order = type.indexOf(blocks::names::OP_CMD_FMTH);
    for (const Command command : {CLEAR_ERROR, ACTIVATE})
        sample.give(order, bytesOf(command));
    if (sample.value(order)[0] == RUNNING)
        return;
    const auto read = [&](const char* name) {
        const Item item = parseItem(type, name);
        return textOf(item, sample.value(item.relativeIndex));
    };
    const std::string name = "EXPRESSION_" + read("ERROR_LINE");
    const auto line = std::ranges::find_if(wanted.settings, [&](const Strategy::Setting& one) {
        return one.item.parameter->name.text == name;
    });
    const Bytes text = sample.value(parseItem(type, name).relativeIndex);
    const auto formula = ByteReader(text).take<blocks::Text<100>>();
    const std::string unknown(blocks::formula::unknownWord(formula));
    throw Failure(tools::atLine(line == wanted.settings.end() ? wanted.line : line->line,
                                "the formula has an error at word " + read("ERROR_COL") +
                                    (unknown.empty() ? "" : ", \"" + unknown + "\"") + ": " +
                                    read("ERROR_CODE")));
}

bool startsFormula(const Item& item) {
    return item.parameter->name == blocks::names::OP_CMD_FMTH;
}

bool runsFormula(const Site& site, const Block& block) {
    const std::uint16_t index = block.type->indexOf(blocks::names::OP_CMD_FMTH);
    return index != 0 && site.session.read(application(block.index + index)).at(0) == RUNNING;
}

void stopFormula(const Site& site, const Block& block) {
    site.journal.add([&session = site.session, block] { start(session, block); });
    order(site.session, block, STOP);
}

void startFormula(const Site& site, const Block& block) {
    site.journal.add([&session = site.session, block] { order(session, block, STOP); });
    start(site.session, block);
    if (!runsFormula(site, block))
        throw Failure(block.tag + ": its formula does not start");
}

} // namespace hsehost
