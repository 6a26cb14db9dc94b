// What the configuration tool reads back in parts.
//
// The tool says how many bytes it still wants; an answer begins that many before the end and holds
// as many as have room. With the rest of the number the tool asks again.

#include "downloads/Commands.h"

namespace ladder {
namespace {

/// Answers the last of the `used` values of an area, at most `most` of them. Those of a committed
/// download are there when a scan has taken it over.
template <typename Wire, typename Value, std::size_t Extent>
HostResult upload(Command& command, std::span<const Value, Extent> area, std::size_t used,
                  std::size_t most) {
    pLadder->awaitActivation();
    const std::uint32_t wanted = command.data.take<le32>();
    const std::size_t values = wanted / sizeof(Wire);
    if (!command.data.good() || values > used || used > area.size())
        return LADDER_FAILED;
    for (const Value& value : area.subspan(used - values, std::min(values, most)))
        command.reply.put(Wire(value));
    command.count = wanted;
    return LADDER_DONE;
}

} // namespace

HostResult uploadImage(Command& command) {
    const StagedDownload& staged = command.staged;
    return upload<std::uint8_t>(
        command, std::span(staged.isShownTo(command.link) ? staged.ucPgx : nvol1131.ucPgx),
        pLadder->shown<SProjectStamp>(command.link).ulPgxSize, 950);
}

HostResult uploadLS(Command& command) {
    return upload<le32>(command, std::span(std::as_const(nvol1131.LS)),
                        pLadder->shown<SExtent>(command.link).ulNumLS, 237);
}

HostResult uploadFS(Command& command) {
    return upload<lefloat>(command, std::span(std::as_const(nvol1131.FS)),
                           pLadder->shown<SExtent>(command.link).ulNumFS, 237);
}

HostResult uploadFunctionBools(Command& command) {
    return upload<std::uint8_t>(command,
                                std::span(std::as_const(nvol1131.B)).subspan(FIRST_FUNCTION_BOOL),
                                pLadder->shown<SExtent>(command.link).uiRangeBoolFunction, 948);
}

} // namespace ladder
