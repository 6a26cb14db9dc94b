/*
 * Tries the serial line between the modules from the console. One module sends random frames at a
 * pace the line can follow, while the other watches the link layer's counters and works out the
 * rate. Start the receiving side first, as it counts only what arrives after its start.
 */
#include "console/LineTest.h"

#include "link/Link.h"
#include <Platform/Console.h>
#include <Platform/Rtos.h>
#include <bsp/Text.h>

#include <algorithm>
#include <random>

namespace redund {
namespace {

/// 0 for a text that is no count.
std::uint32_t countIn(const char* text) {
    return bsp::parseNumber<std::uint16_t>(text).value_or(0);
}

} // namespace

bool txsync(int connection, char* const* arguments) {
    constexpr std::uint32_t BYTES_PER_MS = 10; // a little less than the line carries
    const std::uint32_t count = countIn(arguments[1]);
    if (count == 0)
        return false;
    std::minstd_rand random(RTOS_GetTicks());
    std::array<std::uint8_t, 248> room;
    std::uint32_t frames = 0, bytes = 0;
    for (; frames < count; ++frames) {
        // The length is 1 plus a remainder of 0 to 248 - 1, so a frame is never empty and never
        // exceeds the buffer.
        const auto frame = std::span(room).first(1 + random() % room.size());
        std::ranges::generate(frame, [&] { return static_cast<std::uint8_t>(random()); });
        if (!media().transmit(frame, SYNC_PATH_SERIAL))
            break;
        bytes += frame.size();
        // A frame of 248 bytes is followed by 25 ms of sleep, one of 5 bytes by 1 ms.
        RTOS_Sleep(1 + frame.size() / BYTES_PER_MS);
    }
    DbgAddReply(connection, "%u messages, %u bytes sent", frames, bytes);
    return true;
}

bool rxsync(int connection, char* const* arguments) {
    constexpr std::uint32_t PATIENCE_MS = 10000, POLL_MS = 10;
    const std::uint32_t count = countIn(arguments[1]);
    if (count == 0)
        return false;
    const SerialTraffic before = serialTraffic;
    const std::uint32_t start = RTOS_GetTicks();
    std::uint32_t frames = 0, lastArrival = start;
    while (frames < count && RTOS_GetTicks() - lastArrival < PATIENCE_MS) {
        RTOS_Sleep(POLL_MS);
        if (serialTraffic.frames - before.frames != frames)
            lastArrival = RTOS_GetTicks();
        // Taken as a difference from the start, which stays right when the unsigned counter wraps.
        frames = serialTraffic.frames - before.frames;
    }
    const std::uint32_t bytes = serialTraffic.bytes - before.bytes;
    const double seconds = (RTOS_GetTicks() - start) / 1000.0;
    DbgAddReply(connection, "%u messages, %u bytes in %.2f s: %.0f bytes/s", frames, bytes, seconds,
                bytes / seconds);
    return true;
}

} // namespace redund
