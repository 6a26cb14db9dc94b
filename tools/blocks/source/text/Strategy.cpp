/*
 * Turns the text of a strategy file into a Strategy, or throws a Failure that says what is wrong.
 * The text is read twice: the first pass takes the device, the macrocycle, the blocks and their
 * settings, the second the links, publications and subscriptions, which may name blocks from
 * further down. Between the passes the blocks are reordered, and the second pass then refers to
 * them by index. Last come the checks that need the whole file, on the schedule and the channels;
 * they run outside the line loop and so add the line to their message themselves.
 */
#include "text/Strategy.h"

#include "text/Bindings.h"
#include "text/Sample.h"
#include <APShell/ApplicationTime.h>
#include <APShell/Links.h>
#include <HseNma/NmibRecords.h>
#include <HseSmk/SmPdus.h>
#include <blocks/Instances.h>
#include <blocks/names/Calculation.h>
#include <blocks/names/Common.h>
#include <blocks/names/Control.h>
#include <blocks/names/Device.h>
#include <tools/TextFile.h>

#include <iterator>
#include <map>

namespace hsehost {
namespace {

using blocks::Role;
using Words = std::vector<std::string>;

// Bounds the offsets of blocks as well as the macrocycle itself.
constexpr std::uint32_t LONGEST_MACROCYCLE = 3'600'000; ///< ms
// Holds for a subscription whose line has no "stale" part.
constexpr std::uint8_t USUAL_STALE_LIMIT = 3;

// Both bounds are included: with 1 as the least, "1" passes and "0" fails.
std::uint32_t parseNumber(const std::string& text, std::uint32_t least, std::uint32_t most) {
    const auto number = bsp::parseNumber<std::uint32_t>(text);
    if (!number || *number < least || *number > most)
        throw Failure("\"" + text + "\" is no number from " + std::to_string(least) + " to " +
                      std::to_string(most));
    return *number;
}

// The excluded characters keep names easy to split: a dot ends a block's tag, a slash a device's,
// and an equals sign makes a line a setting. An empty text fails too, since text[0] is then the
// closing null, which is no letter.
std::string parseTag(const std::string& text) {
    if (text.size() > sizeof(hse::Tag) || text.find_first_of("./=:") != text.npos ||
        !std::isalpha(static_cast<unsigned char>(text[0])))
        throw Failure("a tag begins with a letter, has at most 32 characters, and none of . / = :");
    return text;
}

/// Whether two lines set the same value.
bool overlap(const Item& one, const Item& other) {
    // Element 0 is the whole, so OUT_SCALE overlaps OUT_SCALE.2, while OUT_SCALE.1 and OUT_SCALE.2
    // may both be set.
    return one.parameter == other.parameter && one.ordinal == other.ordinal &&
           (one.element == other.element || one.element == 0 || other.element == 0);
}

/// Whether the parameter is an order, which a block obeys once and at once, or one behind which a
/// download cannot go on.
bool isOrder(const Item& item) {
    using namespace blocks::names;
    constexpr std::array ORDERS{RESTART,    RES_STATUS, WRITE_LOCK, SET_FSTATE,
                                CLR_FSTATE, OP_CMD_SPG, OP_CMD_INT};
    return std::ranges::count(ORDERS, item.parameter->name) > 0;
}

/// A list is as long as its line has it: what that lacks is as in a new block. Not in a formula's
/// locals, which are no settings.
void complete(Strategy::Setting& setting, const blocks::BlockType& type) {
    const Item& item = setting.item;
    // If the line gives two elements of a list of four, the last two come from a fresh Sample.
    // That is a new block for each call, so earlier settings of the file do not show in it.
    if (item.parameter->isStatic && setting.value.size() < item.size())
        setting.value = overlaid(joined(Sample(type).value(item.relativeIndex)), setting.value);
}

Words wordsOf(std::string_view text) {
    std::istringstream in{std::string(text)};
    return {std::istream_iterator<std::string>(in), {}};
}

/// How many blocks a module has after the download. The file may name those that every module has.
std::size_t countBlocks(const std::vector<Strategy::Block>& wanted) {
    std::size_t count = 0;
    // A type counts with what the file names or what a module starts with, whichever is more. With
    // one at first start, naming none or one gives 1, and naming three gives 3.
    for (const blocks::BlockType* type : blockTypes())
        count += std::max<std::size_t>(type->atFirstStart,
                                       std::ranges::count(wanted, type, &Strategy::Block::type));
    return count;
}

class Parser {
public:
    Strategy parse(const std::string& text) {
        // Settings belong to the block last added, so this pass must run while the blocks are
        // still in the order of the file.
        takeLines(text, false);
        // A HART module has the points of a loop when a TBH block has that.
        std::ranges::stable_partition(
            _strategy.blocks, [](const Strategy::Block& block) { return hasLoop(*block.type); });
        // An End holds an index into the blocks. The order must therefore be final before this
        // pass, and must not change after it.
        takeLines(text, true);
        if (_strategy.tag.empty())
            throw Failure("a line must name the module: " + std::string(STATEMENTS[0].form));
        checkSchedule();
        checkChannels();
        _strategy.hasEnd = text.ends_with('\n');
        return _strategy;
    }

private:
    struct Statement {
        std::string_view form; ///< words in brackets may be left out
        void (Parser::*take)(const Words& words);
        bool joins; ///< names blocks, which may come later in the file
    };

    // The form serves both as the pattern and as the help in the message. The takers rely on the
    // word count checked here and index their words without asking again.
    const Statement& statementOf(const Words& words) {
        for (const Statement& statement : STATEMENTS) {
            const Words form = wordsOf(statement.form);
            if (form[0] != words[0])
                continue;
            // Counts the words before the bracket. "block TAG TYPE [at MS]" needs 3 and has 5 in
            // full, so a line has either 3 words, or 5 with "at" as the fourth. A form without a
            // bracket needs all its words, and a wrong count fails before words[needed] is read.
            const std::size_t needed =
                wordsOf(statement.form.substr(0, statement.form.find('['))).size();
            if (words.size() != needed &&
                (words.size() != form.size() || words[needed] != form[needed].substr(1)))
                throw Failure("write it so: " + std::string(statement.form));
            return statement;
        }
        throw Failure("\"" + words[0] + "\" begins no line; \"qkrm-blocks --help\" shows a file");
    }

    void takeLines(const std::string& text, bool joining) {
        tools::forEachLine(text, [&](const std::string& line, int number) {
            _line = number;
            takeLine(line, joining);
        });
    }

    void takeLine(const std::string& line, bool joining) {
        // The first equals sign divides the line, so a value may contain more of them. This is
        // asked before the words are looked at, so a line with such a sign is never a statement.
        if (const auto equals = line.find('='); equals != line.npos) {
            if (!joining)
                takeSetting(std::string(bsp::trimmed(line.substr(0, equals))),
                            std::string(bsp::trimmed(line.substr(equals + 1))));
        } else if (const Words words = wordsOf(line); !words.empty()) {
            if (const Statement& statement = statementOf(words); statement.joins == joining)
                (this->*statement.take)(words);
        }
    }

    void takeSetting(const std::string& name, const std::string& value) {
        if (_strategy.blocks.empty())
            throw Failure("a parameter stands behind the line of its block");
        Strategy::Block& block = _strategy.blocks.back();
        const Item item = parseItem(*block.type, name);
        if (item.parameter->write == blocks::rules::readOnly)
            throw Failure(name + " can only be read");
        if (isOrder(item))
            throw Failure(name + " is an order, and no setting: \"qkrm-blocks write\" gives it");
        for (const Strategy::Setting& other : block.settings)
            if (overlap(item, other.item))
                throw Failure(name + " has its value in line " + std::to_string(other.line) +
                              " already");
        block.settings.push_back({_line, item, parseValue(item, value)});
        complete(block.settings.back(), *block.type);
        // Read after complete(), so that the channel comes from the value in its final length.
        if (isBinding(item))
            block.channel = answered<be16>(block.settings.back().value);
    }

    void takeDevice(const Words& words) {
        if (!_strategy.tag.empty())
            throw Failure("a file is for one device");
        _strategy.tag = parseTag(words[1]);
        _strategy.deviceIndex =
            static_cast<std::uint16_t>(parseNumber(words[2], 1, hse::MAX_DEVICE_INDEX - 1));
    }

    void takeMacrocycle(const Words& words) {
        // 0 means that no line has told the macrocycle yet.
        if (_macrocycleLine != 0)
            throw Failure("line " + std::to_string(_macrocycleLine) +
                          " tells the macrocycle already");
        _macrocycleLine = _line;
        _strategy.macrocycle = parseNumber(words[1], 1, LONGEST_MACROCYCLE);
    }

    void takeBlock(const Words& words) {
        std::vector<Strategy::Block>& all = _strategy.blocks;
        Strategy::Block block{_line, parseTag(words[1]), &parseType(words[2])};
        if (words.size() > 3)
            block.offset = parseNumber(words[4], 0, LONGEST_MACROCYCLE);
        if (std::ranges::count(all, block.tag, &Strategy::Block::tag) > 0)
            throw Failure("there is a block " + block.tag + " already");
        all.push_back(block);
        // The new block is already in the list, so the counts include it: with a maximum of 1, the
        // second block makes 2 and fails.
        if (std::ranges::count(all, block.type, &Strategy::Block::type) > block.type->maximum ||
            countBlocks(all) > blocks::BLOCK_SLOTS)
            throw Failure("a module has no room for another " + words[2] + " block");
    }

    Strategy::End parseEnd(const std::string& name, Role role) {
        // A tag has no dot, so the first one ends it and the rest, such as SP.VALUE, may have its
        // own. Without a dot the tag equals the name, which is refused.
        const std::string tag = name.substr(0, name.find('.'));
        const auto block = std::ranges::find(_strategy.blocks, tag, &Strategy::Block::tag);
        if (block == _strategy.blocks.end() || tag == name)
            throw Failure("\"" + name + "\" is no parameter of a block in this file");
        const Item item = parseItem(*block->type, name.substr(tag.size() + 1));
        if (item.parameter->role != role || item.element != 0)
            throw Failure(name + (role == Role::Input ? " is no input" : " is no output"));
        const Strategy::End end{static_cast<std::size_t>(block - _strategy.blocks.begin()), item};
        // An input has one source at most, be it a link or a subscription. An output never matches
        // here, as its parameter has the other role, and so may feed several inputs.
        if (std::ranges::count(_strategy.links, end, &Strategy::Link::input) > 0 ||
            std::ranges::count(_strategy.subscriptions, end, &Strategy::Subscription::input) > 0)
            throw Failure(name + " has a source already");
        return end;
    }

    void takeLink(const Words& words) {
        const Strategy::Link link{_line, parseEnd(words[1], Role::Output),
                                  parseEnd(words[2], Role::Input)};
        checkFit(*link.output.item.parameter, *link.input.item.parameter);
        _strategy.links.push_back(link);
    }

    /// Each value between modules takes a VCR, and the alerts take one.
    void checkRoomForVcr() const {
        // Asked before the new value is added; the 1 is for the alerts. With a capacity of 10,
        // eight values leave room for a ninth, and nine do not.
        if (_strategy.publications.size() + _strategy.subscriptions.size() + 1 >=
            hse::CONFIGURED_VCRS.capacity)
            throw Failure("a module has no room for more published and subscribed values");
    }

    void takePublication(const Words& words) {
        checkRoomForVcr();
        const Strategy::End output = parseEnd(words[1], Role::Output);
        if (std::ranges::count(_strategy.publications, output, &Strategy::Publication::output) > 0)
            throw Failure(words[1] + " is published already");
        _strategy.publications.push_back({_line, output});
    }

    void takeSubscription(const Words& words) {
        checkRoomForVcr();
        // The device line was taken in the first pass, so the module's own tag is known here
        // wherever that line stands. The other module's output stays text, as its blocks are not
        // in this file.
        const std::size_t slash = words[2].find('/');
        if (slash == std::string::npos || words[2].substr(0, slash) == _strategy.tag)
            throw Failure("name another module's output, as DEVICE/BLOCK.OUTPUT");
        const auto staleLimit = static_cast<std::uint8_t>(
            words.size() > 3 ? parseNumber(words[4], 0, UINT8_MAX) : USUAL_STALE_LIMIT);
        _strategy.subscriptions.push_back({_line, parseEnd(words[1], Role::Input),
                                           words[2].substr(0, slash), words[2].substr(slash + 1),
                                           staleLimit});
    }

    /// A module starts no block before the one before it has had its execution time, and drops in
    /// silence what then lies beyond the macrocycle.
    void checkSchedule() const {
        // Sorts the blocks by offset; those with equal offsets keep their order in the list.
        // Blocks without an offset take no part.
        std::multimap<std::uint32_t, const Strategy::Block*> starts;
        for (const Strategy::Block& block : _strategy.blocks)
            if (block.offset)
                starts.emplace(*block.offset * TICKS_PER_MS, &block);
        std::uint32_t free = 0;
        for (const auto& [offset, block] : starts) {
            // Counted in ticks, like the execution time. If one block starts at 0 and runs for 30
            // ms, one set for 10 ms starts at 30. In a macrocycle of 30 ms that is too late, and
            // since the start differs from the offset, the message blames the blocks before it. It
            // is the start that must lie within the macrocycle, not the end.
            const std::uint32_t start = std::max(offset, free);
            if (start >= _strategy.macrocycle * TICKS_PER_MS)
                throw Failure(tools::atLine(
                    block->line, start == offset
                                     ? "the macrocycle is over by then"
                                     : "the blocks before this one fill the macrocycle"));
            free = start + block->type->executionTime;
        }
    }

    /// Modules in the wrong order would stop the plant before a block refuses its channel. Without
    /// an HC block there are none: the module drops the block that the file does not name, and all
    /// channels with it.
    void checkChannels() const {
        const auto rack = std::ranges::find(
            _strategy.blocks, blocks::FunctionInfoAccess(blocks::HC_TYPE), &Strategy::Block::type);
        for (const Strategy::Block& block : _strategy.blocks)
            for (const auto& [line, item, value, named] : block.settings) {
                // A setting that binds no channel counts as channel 0. Without a rack in the file,
                // 0 passes and any other channel is measured against IO_NONE.
                const std::uint16_t channel = isBinding(item) ? answered<be16>(value) : be16(0);
                const std::string misfit =
                    rack != _strategy.blocks.end() ? misfitIn(*rack, *block.type, channel)
                    : channel != 0 ? misfitOf(*block.type, IOChannel(channel), IO_NONE)
                                   : "";
                if (!misfit.empty())
                    throw Failure(tools::atLine(line, misfit));
            }
    }

    // The device line must stay first, since parse() quotes it when the module has no name. The
    // first words must differ, because statementOf() stops at the first match.
    static constexpr Statement STATEMENTS[] = {
        {"device TAG INDEX", &Parser::takeDevice, false},
        {"macrocycle MS", &Parser::takeMacrocycle, false},
        {"block TAG TYPE [at MS]", &Parser::takeBlock, false},
        {"link BLOCK.OUTPUT BLOCK.INPUT", &Parser::takeLink, true},
        {"publish BLOCK.OUTPUT", &Parser::takePublication, true},
        {"subscribe BLOCK.INPUT DEVICE/BLOCK.OUTPUT [stale EXECUTIONS]", &Parser::takeSubscription,
         true},
    };

    Strategy _strategy;
    int _line = 0, _macrocycleLine = 0;
};

} // namespace

// A Parser keeps what it has read, so each text gets a new one.
Strategy parseStrategy(const std::string& text) {
    return Parser().parse(text);
}

void checkFit(const blocks::Parameter& output, const blocks::Parameter& input) {
    // Compares the data types alone; which of the two is the output and which the input is for the
    // caller to see to, as parseEnd() does by role.
    if (output.type->index != input.type->index)
        throw Failure(std::string(output.name.text) + " and " + input.name.text +
                      " carry different kinds of values");
}

} // namespace hsehost
