#include "download/Formula.h"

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

/// The file's line with the error, or that of the block.
int lineOfError(Session& session, const Block& block, const Strategy::Block& wanted) {
    const int number = session.read(block.objectOf("ERROR_LINE")).at(0);
    const std::string name = "EXPRESSION_" + std::to_string(number);
    for (const Strategy::Setting& setting : wanted.settings)
        if (setting.item.parameter->name.text == name)
            return setting.line;
    return wanted.line;
}

/// The word of that line that the language does not know, behind a comma; empty for other errors.
std::string unknownWord(Session& session, const Block& block) {
    const int number = session.read(block.objectOf("ERROR_LINE")).at(0);
    if (number == 0)
        return "";
    const auto line =
        session.read<blocks::Text<100>>(block.objectOf("EXPRESSION_" + std::to_string(number)));
    const std::string word(blocks::formula::unknownWord(line));
    return word.empty() ? "" : ", \"" + word + "\"";
}

} // namespace

bool isOfFormula(const Item& item) {
    return std::string_view(item.parameter->name.text).starts_with("EXPRESSION_");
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

void startFormula(const Site& site, const Block& block, const Strategy::Block& wanted) {
    Session& session = site.session;
    site.journal.add([&session, block] { order(session, block, STOP); });
    start(session, block);
    if (runsFormula(site, block))
        return;
    const auto read = [&](const char* name) { return block.variable(name).read(session); };
    throw Failure(tools::atLine(lineOfError(session, block, wanted),
                                "the formula has an error at word " + read("ERROR_COL") +
                                    unknownWord(session, block) + ": " + read("ERROR_CODE")));
}

} // namespace hsehost
