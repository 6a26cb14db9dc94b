/*
 * Turns the "block" lines of a ladder project into the tables of data for the module's 1131 block,
 * and tells what a change of these lines does. `parseBlockLine` fills the groups of a BlockLines
 * line by line. From the groups `sendBlockIo` derives the counts and the digital and analog
 * locators, while `lostName` and `tellOfParameters` compare two such sets by name, datum and
 * index. Order carries the meaning: the groups, KINDS, `countsOf` and the names follow one
 * sequence of kinds and have to change together.
 */
#include "BlockLines.h"

#include <1131/BlockPlaces.h>
#include <blocks/ResourceBlock.h>
#include <bsp/Text.h>

#include <numeric>

namespace host {
namespace {

using ladder::Datum;

struct Kind {
    std::string_view name;
    std::uint16_t values, failures; ///< data that follow one another
    bool (*takes)(const Datum& value);
    const char* what;
};

constexpr auto isBit = [](const Datum& datum) { return datum.isBit(); };
constexpr auto isWord = [](const Datum& datum) { return datum.isWord(); };
template <ladder::DataKind Only>
bool is(const Datum& datum) {
    return datum.kind == Only;
}

// The position of a row is also the number of its group in BlockLines, and each output kind stands
// at an odd position behind its input kind. `appendPair` and `namedParameters` rely on both.
constexpr Kind KINDS[] = {
    {"DI", 1, 1, isBit, "a bool or point"},
    {"DO", 1, 1, isBit, "a bool or point"},
    {"AI", 1, 1, isWord, "an LS, LD, FS or FD"},
    {"AO", 1, 1, isWord, "an LS, LD, FS or FD"},
    {"MDI", 64, 1, is<DATA_BOOL>, "the first of 64 bools"},
    {"MDO", 64, 1, is<DATA_BOOL>, "the first of 64 bools"},
    {"MAI", 16, 16, is<DATA_FD>, "the first of 16 FD"},
    {"MAO", 16, 16, is<DATA_FS>, "the first of 16 FS"},
};

// `first` is a copy, so the caller's datum keeps its index. An MAI that starts at FD 5 lists FD 5
// to FD 20.
void append(std::vector<Datum>& list, Datum first, std::size_t count) {
    for (; count > 0; --count, ++first.index)
        list.push_back(first);
}

/// The values of the inputs and outputs of one kind, then their flags.
void appendPair(std::vector<Datum>& list, const BlockLines& block, std::size_t inputs) {
    for (const std::size_t group : {inputs, inputs + 1})
        for (const auto& parameter : block.groups[group])
            append(list, parameter.value, KINDS[group].values);
    // A line without a failure has an empty Datum, which is listed all the same, so that the flags
    // behind it keep their places.
    for (const std::size_t group : {inputs, inputs + 1})
        for (const auto& parameter : block.groups[group])
            append(list, parameter.failure, KINDS[group].failures);
}

std::vector<Datum> digitalLocators(const BlockLines& block) {
    std::vector<Datum> list;
    appendPair(list, block, DI);
    for (const std::size_t group : {MDI, MDO})
        for (const auto& parameter : block.groups[group]) {
            // Here the flag comes before its values, unlike in the pairs. One DI and one MDI give
            // 1 + 1 + 1 + 64 = 67 data: the DI, its flag, the MDI's flag and its 64 bools.
            list.push_back(parameter.failure);
            append(list, parameter.value, KINDS[group].values);
        }
    return list;
}

std::vector<Datum> analogLocators(const BlockLines& block) {
    std::vector<Datum> list;
    appendPair(list, block, AI);
    appendPair(list, block, MAI);
    return list;
}

std::size_t parametersOf(const BlockLines& block) {
    return std::transform_reduce(block.groups.begin(), block.groups.end(), std::size_t{0},
                                 std::plus{}, std::ranges::size);
}

/// Without a device type the block keeps the inputs and outputs that it has, and its links.
bool isDeclared(const BlockLines& block) {
    // A tag alone is enough. Such a block is sent with its device type and with counts of 0, so it
    // does not count as one to be left as it is.
    return parametersOf(block) > 0 || !block.tag.empty();
}

void checkRoom(const BlockLines& block) {
    constexpr std::size_t MOST_RECORDS = std::tuple_size_v<decltype(SMirrorVars::multipleAnalog)>;
    const auto& n = block.groups;
    const std::vector<Datum> data = dataOf(block);
    if (parametersOf(block) > blocks::MOST_LADDER_PARAMETERS ||
        data.size() > ladder::NUM_LOCATORS ||
        std::max(n[MDI].size() + n[MDO].size(), n[MAI].size() + n[MAO].size()) > MOST_RECORDS)
        throw Failure("the 1131 block has no room for more inputs and outputs");
    // A line names just the first datum of a run. An MDI that starts 10 bools before the end of
    // the area is caught here by its other 54.
    if (!std::ranges::all_of(
            data, [](const Datum& one) { return ladder::isInArea(one.kind, one.index); }))
        throw Failure("its data pass the end of their area");
}

struct NamedParameter {
    std::string name; ///< by which the block's hosts know it
    Datum value;
    bool isOutput;
};
/// In the order of their indexes.
std::vector<NamedParameter> namedParameters(const BlockLines& block) {
    // Numbers start at 1 within each kind, indexes at 0 across all. Two DI and a DO give FFB_DI_1,
    // FFB_DI_2 and FFB_DO_1 at 0, 1 and 2, so one more DI moves the DO to 3 but leaves its name.
    std::vector<NamedParameter> parameters;
    for (std::size_t kind = 0; kind < block.groups.size(); ++kind)
        for (std::size_t i = 0; i < block.groups[kind].size(); ++i)
            parameters.push_back(
                {"FFB_" + std::string(KINDS[kind].name) + "_" + std::to_string(i + 1),
                 block.groups[kind][i].value, kind % 2 != 0});
    return parameters;
}

SNumIO countsOf(const BlockLines& block) {
    SNumIO io{};
    std::size_t kind = 0;
    for (be16* count : {&io.DI, &io.DO, &io.AI, &io.AO, &io.MDI, &io.MDO, &io.MAI, &io.MAO})
        *count = static_cast<std::uint16_t>(block.groups[kind++].size());
    return io;
}

std::vector<SIOLocator> locatorsOf(const BlockLines& block) {
    std::vector<SIOLocator> locators;
    for (const Datum& datum : dataOf(block))
        locators.push_back({.address = datum.index, .kind = datum.kind});
    return locators;
}

void add(std::string& list, const std::string& name) {
    list += (list.empty() ? "" : ", ") + name;
}

void sendLocators(Link& link, ladder::LadderCommandCode code, const std::vector<Datum>& locators) {
    Bytes list;
    for (const Datum& datum : locators)
        list.put(le16(datum.index)).put(datum.kind);
    const auto send = [&](std::uint8_t block, std::span<const std::uint8_t> part) {
        link.command(code, Bytes().add(part), block);
    };
    sendBlocks(list, send, ladder::LOCATOR_BLOCK_BYTES);
}

} // namespace

void parseBlockLine(std::istream& words, int line, BlockLines& block) {
    std::string name, value, failure, more;
    words >> name >> value >> failure >> more;
    // A "tag" without a name, or with a word too many, goes on to the search in KINDS, is not
    // found there and gets the message that shows the right form.
    if (name == "tag" && !value.empty() && failure.empty()) {
        if (value.size() > sizeof(blocks::BlockTag) || value.find('.') != value.npos)
            throw Failure("a block's tag has at most 32 characters and no \".\"");
        block.tag = value;
        return;
    }
    const Kind* kind = std::ranges::find(KINDS, name, &Kind::name);
    if (kind == std::end(KINDS) || value.empty() || !more.empty())
        throw Failure(
            "say \"block tag NAME\" or \"block DI|DO|AI|AO|MDI|MDO|MAI|MAO DATUM [BOOL]\"");
    const BlockLines::Parameter parameter{parseDatum(value),
                                          failure.empty() ? Datum{} : parseDatum(failure), line};
    if (!kind->takes(parameter.value) || !(failure.empty() || is<DATA_BOOL>(parameter.failure)))
        throw Failure(name + " takes " + kind->what + ", and a bool for its failure");
    block.groups[kind - KINDS].push_back(parameter);
    // The limits hold for the block as a whole, so the new line has to be in its group by now.
    // Checking after each one ties the error to the line that went over.
    checkRoom(block);
}

std::vector<Datum> dataOf(const BlockLines& block) {
    std::vector<Datum> data = digitalLocators(block);
    std::ranges::copy(analogLocators(block), std::back_inserter(data));
    return data;
}

std::vector<Datum> inputDataOf(const BlockLines& block) {
    // The outputs go with their failures, from a copy. What is left can have other positions than
    // in the block's own list, so the answer tells which data are inputs, not where they lie.
    BlockLines inputs = block;
    for (const std::size_t outputs : {DO, AO, MDO, MAO})
        inputs.groups[outputs].clear();
    return dataOf(inputs);
}

std::string lostName(const BlockLines& before, const BlockLines& block) {
    // Names are given anew when a line goes. Of the DI lines A and B, taking away A lets FFB_DI_1
    // carry B, and that name is the answer. Another failure flag or an added name counts as no
    // loss.
    const auto now = namedParameters(block);
    for (const NamedParameter& old : namedParameters(before)) {
        const auto present = std::ranges::find(now, old.name, &NamedParameter::name);
        if (present == now.end() || present->value != old.value)
            return old.name + " of the 1131 block would be " +
                   (present == now.end()
                        ? "gone"
                        : textOf(present->value) + ", no longer " + textOf(old.value));
    }
    return {};
}

void sendBlockIo(Link& link, const BlockLines& block) {
    const blocks::BlockType& type = blocks::k1131Block;
    const auto& n = block.groups;
    Bytes counts;
    // The position alone tells what a field is. A block that is not declared has counts of 0 as
    // well, and only its device type of 0 sets it apart from one that is to have no inputs and
    // outputs.
    for (const std::size_t field : std::initializer_list<std::size_t>{
             n[DI].size(), n[DO].size(), n[AI].size(), n[AO].size(), type.profile,
             type.profileRevision, isDeclared(block) ? blocks::PRODUCT_DEV_TYPE : 0u,
             blocks::PRODUCT_MANUFAC_ID, blocks::PRODUCT_DEV_REV, blocks::PRODUCT_DD_REV,
             n[MDI].size(), n[MDO].size(), n[MAI].size(), n[MAO].size(), type.profile})
        counts.put(le32(static_cast<std::uint32_t>(field)));
    link.command(COMMAND_IO_COUNTS, counts);
    sendLocators(link, COMMAND_DIGITAL_LOCATORS, digitalLocators(block));
    sendLocators(link, COMMAND_ANALOG_LOCATORS, analogLocators(block));
}

/// Only a module with the block serves views under the tag that it tells.
bool hasBlock(Link& link) {
    const Bytes reply = link.command(COMMAND_READ_IDENTITY);
    ByteReader in(reply);
    // What follows the identity is the tag, and it goes into the question just as it came,
    // untrimmed.
    in.skip(sizeof(SExtent::aucIdentity));
    const le16 one(1);
    return link.askPerhaps(SERVICE_VIEW_IDS, Bytes().add(in.rest()).put(one).put(one)).has_value();
}

std::string readBlockTag(Link& link) {
    if (!hasBlock(link))
        return {};
    const Bytes reply = link.command(COMMAND_READ_IDENTITY);
    const auto tag = std::span(reply).subspan(sizeof(SExtent::aucIdentity));
    return std::string(bsp::trimmed(std::string(tag.begin(), tag.end())));
}

void sendBlockTag(Link& link, const BlockLines& block) {
    if (block.tag.empty())
        return;
    link.command(COMMAND_BLOCK_TAG, Bytes().put(blocks::Text<32>::of(block.tag)));
    // This has to come after the command, since the question goes out under the tag that the
    // module tells by then.
    if (!hasBlock(link))
        tools::warn("the module has no 1131 block yet to be called " + block.tag);
}

void tellOfParameters(const BlockLines& before, const BlockLines& block) {
    const auto old = namedParameters(before), now = namedParameters(block);
    if (!isDeclared(block)) {
        if (std::ranges::any_of(old, &NamedParameter::isOutput))
            tools::warn("the project has no \"block\" line, so the motors and valves that the 1131 "
                        "block drives stay as they are, also behind \"stop\"");
        return;
    }
    // Has the new index of each old parameter. It is used on `now` as it is, which works because
    // names, counts and locators list the kinds in the same order.
    const auto places = ladder::placesAfter({countsOf(before), locatorsOf(before)},
                                            {countsOf(block), locatorsOf(block)});
    std::string gone, exchanged, renamed, moved;
    for (std::size_t i = 0; i < old.size(); ++i) {
        // There is no entry in `now` to compare with, so this case has to leave before the lookup.
        if (places[i] == blocks::NO_LADDER_PLACE) {
            add(gone, old[i].name);
            continue;
        }
        const NamedParameter& present = now[places[i]];
        if (present.value != old[i].value)
            add(exchanged, present.name);
        if (present.name != old[i].name)
            add(renamed, old[i].name + " is now " + present.name);
        // One parameter can be in several lists. If a DO goes from index 1 to 2 because a DI was
        // added, it keeps its name and its datum and is told of only here.
        if (present.isOutput && places[i] != i)
            add(moved, present.name);
    }
    const auto tell = [](const char* what, const std::string& names) {
        if (!names.empty())
            tools::warn(what + names);
    };
    tell("the 1131 block loses these, with their links: ", gone);
    tell("these of the 1131 block carry other data now: ", exchanged);
    tell("other names in the 1131 block; use these names in the blocks' file, and download it "
         "again: ",
         renamed);
    tell("outputs of the 1131 block with another index; download the blocks' files of modules that "
         "subscribe to these again, with these names: ",
         moved);
}

} // namespace host
