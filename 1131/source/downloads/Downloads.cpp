// The program, the values and the tags of a download, and the tool's image of the project.

#include "downloads/Commands.h"

#include <Redund/Redundancy.h>

#include <algorithm>

namespace ladder {
namespace {

bool areBelow(std::span<const le16> indexes, std::size_t end) {
    return std::ranges::all_of(indexes, [end](std::uint16_t index) { return index < end; });
}

/// `extent` and `count` tell how far an area is in use.
void reach(std::size_t end, be16& extent, be32& count) {
    extent = static_cast<std::uint16_t>(std::max<std::size_t>(extent, end));
    count = extent;
}

/// Stages new values of parameters.
template <typename T, std::size_t Size, typename Wire>
HostResult stageValues(StagedValues<T, Size>& area, std::span<const le16> indexes,
                       std::span<const Wire> values, be16& extent, be32& count) {
    if (indexes.size() != values.size() || !areBelow(indexes, Size))
        return LADDER_FAILED;
    for (std::size_t i = 0; i < indexes.size(); ++i) {
        area.put(indexes[i], values[i]);
        reach(indexes[i] + 1, extent, count);
    }
    return LADDER_DONE;
}

/// Whether the tags in force, of which there are so many, end with these.
bool areLastTags(std::span<const SWireTag> tags, std::size_t count) {
    const auto isSame = [](const SWireTag& wire, const STag1131& tag) {
        return std::ranges::equal(wire.name, tag.name) && wire.index == tag.index &&
               wire.type == tag.type;
    };
    return tags.size() <= count &&
           std::ranges::equal(tags, std::span(nvol1131.asTag1131).first(count).last(tags.size()),
                              isSame);
}

} // namespace

HostResult DownloadFloat(Command& command) {
    StagedDownload& staged = command.staged;
    const std::size_t count = command.data.take<le16>();
    const auto indexes = command.data.records<le16>(count);
    const auto values = command.data.records<lefloat>(count);
    if (!command.data.good())
        return LADDER_FAILED;
    return stageValues(staged.FS, indexes, values, staged.uiFloatRangeS, staged.ulNumFS);
}

HostResult takeUsedValues(Command& command) {
    const std::uint16_t LS = command.data.take<le16>(), FS = command.data.take<le16>();
    if (!command.data.good() || LS > NUM_VALUES || FS > NUM_VALUES)
        return LADDER_FAILED;
    StagedDownload& staged = command.staged;
    reach(LS, staged.uiLongRangeS, staged.ulNumLS);
    reach(FS, staged.uiFloatRangeS, staged.ulNumFS);
    return LADDER_DONE;
}

HostResult DownloadDownloadInternalBool(Command& command) {
    const std::size_t count = command.data.take<le16>();
    const auto indexes = command.data.records<le16>(count);
    const auto values = command.data.bytes(count);
    if (!command.data.good() || !areBelow(indexes, NUM_BOOLS) ||
        std::ranges::any_of(indexes, [](std::uint16_t i) { return i < FIRST_FUNCTION_BOOL; }))
        return LADDER_FAILED;
    StagedDownload& staged = command.staged;
    for (std::size_t i = 0; i < count; ++i) {
        staged.internalBools.put(indexes[i], values[i]);
        if (!staged.hasSession) // which tells by its keep list how many there are
            staged.uiRangeBoolFunction = std::max<std::uint16_t>(
                staged.uiRangeBoolFunction, indexes[i] - FIRST_FUNCTION_BOOL + 1);
    }
    return LADDER_DONE;
}

/// An image has a size, and can be read back, from its last part on. That has a mark of its own: of
/// the numbers all are used up before they begin again.
HostResult DownloadCfg(Command& command) {
    constexpr std::uint16_t LAST_PART = 0xFFFF;
    StagedDownload& staged = command.staged;
    const bool last = command.data.take<le16>() == LAST_PART;
    const auto part = command.data.rest();
    const bool beginsAgain =
        command.block.first() && staged.lists[command.kind].latest != LAST_BLOCK;
    const std::size_t before = beginsAgain ? 0 : staged.ulPgxOffset;
    if (!command.data.good() || part.size() > staged.ucPgx.size() - before)
        return LADDER_FAILED;
    std::ranges::copy(part, staged.ucPgx.begin() + before);
    staged.ulPgxOffset = before + part.size();
    staged.ulPgxSize = last ? static_cast<std::uint32_t>(staged.ulPgxOffset) : 0;
    staged.lacksImageParts = !last;
    if (last)
        staged.ulPgxOffset = 0;
    return LADDER_DONE;
}

} // namespace ladder

using ladder::Block;

HostResult CLadderHW::DownloadProg(const HostLink& link, std::uint8_t block,
                                   std::span<const le16> words) {
    return ladder::takeBlock(link, ladder::PROGRAM_BLOCKS, block, [&](Block at) {
        const std::uint32_t before = at.first() ? 0 : staged.programWords;
        if (words.size() > staged.program.size() - before)
            return LADDER_FAILED;
        redundancy().RedSetStartOf1131Download();
        std::ranges::copy(words, staged.program.begin() + before);
        staged.programWords = before + static_cast<std::uint32_t>(words.size());
        return LADDER_DONE;
    });
}

HostResult CLadderHW::DownloadParam(const HostLink& link, std::uint8_t block,
                                    std::span<const le16> indexes, std::span<const le32> values) {
    return ladder::takeBlock(link, ladder::PARAMETER_BLOCKS, block, [&](Block) {
        return ladder::stageValues(staged.LS, indexes, values, staged.uiLongRangeS, staged.ulNumLS);
    });
}

HostResult CLadderHW::DownloadTag(const HostLink& link, std::uint8_t block,
                                  std::span<const SWireTag> tags) {
    if (awaitActivation() && staged.isRepeatedAlone(link, {ladder::TAG_BLOCKS, block}) &&
        ladder::areLastTags(tags, staged.tags))
        return LADDER_DONE;
    return ladder::takeBlock(link, ladder::TAG_BLOCKS, block, [&](Block at) {
        const std::size_t before = at.first() ? 0 : staged.tags;
        if (tags.size() > staged.asTag1131.size() - before ||
            !std::ranges::all_of(tags,
                                 [](auto& tag) { return ladder::isInArea(tag.type, tag.index); }))
            return LADDER_FAILED;
        if (at.first()) {
            STag1131 none{};
            std::ranges::fill(none.name, ' ');
            staged.asTag1131.fill(none);
        }
        std::ranges::transform(tags, staged.asTag1131.begin() + before, [](const SWireTag& wire) {
            STag1131 tag{{}, wire.index.get(), wire.type, 0};
            std::ranges::copy(wire.name, tag.name);
            return tag;
        });
        staged.tags = before + tags.size();
        return LADDER_DONE;
    });
}
