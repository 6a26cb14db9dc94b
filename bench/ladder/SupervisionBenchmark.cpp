// How much later the ladder's scans begin while a host reads all 600 IDs, each a view of 64 bytes.

#include <1131/LadderHW.h>
#include <Platform/Rtos.h>
#include <RunningModule.h>
#include <blocks/FBAccess.h>
#include <blocks/Types.h>
#include <bsp/Clock.h>
#include <bsp/Processor.h>
#include <tools/host/source/Link.h>

#include <algorithm>

namespace {

using namespace std::chrono_literals;
using host::Bytes;

constexpr std::uint32_t BACKGROUND_MS = 5;
constexpr std::uint16_t FIRST_VIEW = 201, IDS = 600;
constexpr auto MEASURED = 10s;

std::vector<std::chrono::nanoseconds> starts; ///< of the scans; belongs to the processor

/// Every pass begins by asking for the flexible block.
void noteStarts() {
    static const auto blockType = blocksSide.blockType;
    blocksSide.blockType = [](std::uint8_t slot) {
        if (slot == blocks::LADDER_BLOCK_SLOT)
            starts.push_back(bsp::now());
        return blockType(slot);
    };
}

std::vector<std::chrono::nanoseconds> takeStarts() {
    const processor::Visitor visitor("Benchmark", 16);
    return std::exchange(starts, {});
}

/// A scan is due at a tick of the clock, the background time after the one before.
void report(const char* what, host::Link& link) {
    takeStarts();
    std::size_t messages = 0;
    for (const auto end = tools::Clock::now() + MEASURED; link.awaitPublication(end);)
        ++messages;
    link.keepAlive();
    const auto times = takeStarts();
    std::vector<long> late;
    for (std::size_t i = 1; i < times.size(); ++i)
        late.push_back((times[i] - std::chrono::floor<std::chrono::milliseconds>(times[i - 1]) -
                        BACKGROUND_MS * 1ms) /
                       1us);
    std::ranges::sort(late);
    std::printf("%-12s %4zu messages, %zu scans late by %ld us, 99 %%: %ld us, at worst %ld us\n",
                what, messages, late.size(), late[late.size() / 2], late[late.size() * 99 / 100],
                late.back());
}

} // namespace

int main() {
    const RunningModule module;
    const auto tag = blocks::Text<32>::of("LOGIC").characters;
    {
        const processor::Visitor visitor("Benchmark", 16);
        blocks::FBInstantiate(blocks::k1131Block.ddItem);
        blocks::setFFBTag(tag);
        pLadder->SetBackForeGroundTimes(BACKGROUND_MS, 10);
        pLadder->ChooseMode(1);
        noteStarts();
    }
    host::Link link(tools::parseAddress(module.address));
    report("alone", link);
    for (std::uint16_t view = FIRST_VIEW; view < FIRST_VIEW + IDS; ++view) {
        const Bytes reply =
            link.ask(ladder::SERVICE_VIEW_IDS, Bytes().put(tag).put(le16(1)).put(le16(view)));
        link.ask(ladder::SERVICE_CYCLIC_READ,
                 Bytes()
                     .put(le16(1))
                     .put(ladder::CYCLIC_START)
                     .put(ByteReader(reply).take<ladder::SViewTagID>().id));
        link.keepAlive();
    }
    report("600 IDs read", link);
    module.finish();
}
