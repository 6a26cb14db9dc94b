// Preparation: once for each download, the tool's word code becomes the word code that runs.
//
// Channel numbers become indexes into sChannel. Where the estimated run time since the last pause
// reaches the foreground time a yield follows, so that a long program leaves time for the threads
// below the ladder's.

#include <1131/Ladder.h>

#include <Platform/Log.h>

#include <algorithm>

namespace {

constexpr std::size_t MAX_OF_YIELDS = 65;
constexpr double TIME_TO_SLEEP_IN_S = 0.005;

std::size_t lengthOf(std::span<const be16> program) {
    std::size_t position = 0;
    while (program[position] != ladder::OPCODE_END)
        position += 1 + kasOpCodeInfo[program[position]].words;
    return position + 1;
}

void findChannels(const OpCodeInfo& info, be16* operand) {
    for (const ladder::Kind kind : info.operands) {
        if (kind == ladder::Kind::Channel)
            *operand = CLadder::Scan_sChannel(*operand).value_or(*operand);
        operand += kind != ladder::Kind::EdgeMemory;
    }
}

} // namespace

void CLadder::Pre_Process_opcode(std::span<const be16> downloaded,
                                 std::span<be16, ladder::PROGRAM_WORDS> prepared) {
    UdpLogMsg("Pre_Process_opcode called");
    const std::size_t length = lengthOf(downloaded);
    const std::size_t room = std::min(MAX_OF_YIELDS, prepared.size() - length);
    const double slice = nvol1131.sVar1131.ulForegroundTime / 1000.0;
    std::size_t yields = 0;
    double time = 0;

    be16* to = prepared.data();
    for (std::size_t position = 0; position < length;) {
        const OpCodeInfo& info = kasOpCodeInfo[downloaded[position]];
        const auto instruction = downloaded.subspan(position, 1 + info.words);
        be16* behind = std::copy(instruction.begin(), instruction.end(), to);
        findChannels(info, to + 1);
        to = behind;
        position += instruction.size();

        time += info.time;
        if (time < slice)
            continue;
        time = 0;
        if (yields < room) {
            *to++ = ladder::OPCODE_YIELD;
            ++yields;
            UdpLogMsg("_YIELD inserted");
        } else {
            UdpLogMsg("MAX_OF_YIELDS reached. Ladder will not grant %g TIME_TO_SLEEP_IN_S",
                      TIME_TO_SLEEP_IN_S);
        }
    }
    UdpLogMsg("Extra ladder time after YIELD = %f", time);
}

std::optional<std::uint16_t> CLadder::Scan_sChannel(std::uint16_t number) {
    std::optional<std::uint16_t> index = ladder::channelIndex(number);
    if (index)
        nvol1131.sChannel[*index] = {static_cast<std::uint16_t>(*index / 8),
                                     static_cast<std::uint8_t>(*index % 8), 0};
    return index;
}
