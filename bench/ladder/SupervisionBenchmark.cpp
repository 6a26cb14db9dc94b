// How much later the ladder's scans begin while a host reads all 600 IDs, each a view of 64 bytes.

#include <LadderScans.h>
#include <RunningModule.h>
#include <tools/ladder/source/Link.h>

namespace {

using namespace std::chrono_literals;
using host::Bytes;

// Compares how late scans begin in two periods of equal length, first with an idle host link, then
// with cyclic reads of 600 views. Each period is a call of listen, whose count of publications
// matters only the second time.
constexpr std::uint16_t FIRST_VIEW = 201, IDS = 600;
constexpr auto MEASURED = 10s;

/// Answers how many publications have come.
std::size_t listen(host::Link& link) {
    // The answer is dropped: taking it discards what was gathered before this period.
    scans::takeLateness();
    std::size_t messages = 0;
    for (const auto end = tools::Clock::now() + MEASURED; link.awaitPublication(end);)
        ++messages;
    return messages;
}

} // namespace

int main() {
    const RunningModule module;
    scans::start();
    host::Link link(tools::parseAddress(module.address));
    listen(link);
    scans::report("alone", {});
    // Views 201 to 800. Each is asked for its ID first, since the cyclic read names the view by
    // the ID in that reply.
    for (std::uint16_t view = FIRST_VIEW; view < FIRST_VIEW + IDS; ++view) {
        const Bytes reply = link.ask(ladder::SERVICE_VIEW_IDS,
                                     Bytes().put(scans::TAG).put(le16(1)).put(le16(view)));
        link.ask(ladder::SERVICE_CYCLIC_READ,
                 Bytes()
                     .put(le16(1))
                     .put(ladder::CYCLIC_START)
                     .put(ByteReader(reply).take<ladder::SViewTagID>().id));
    }
    const std::size_t messages = listen(link);
    scans::report("600 IDs read", atMost(1000));
    report("  publications meanwhile", static_cast<double>(messages), "", {});
    module.finish();
}
