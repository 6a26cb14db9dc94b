// How much later the ladder's scans begin while a host reads all 600 IDs, each a view of 64 bytes.

#include <LadderScans.h>
#include <RunningModule.h>
#include <tools/host/source/Link.h>

namespace {

using namespace std::chrono_literals;
using host::Bytes;

constexpr std::uint16_t FIRST_VIEW = 201, IDS = 600;
constexpr auto MEASURED = 10s;

void report(const char* what, host::Link& link) {
    scans::takeLateness();
    std::size_t messages = 0;
    for (const auto end = tools::Clock::now() + MEASURED; link.awaitPublication(end);)
        ++messages;
    link.keepAlive();
    const std::vector<long> late = scans::takeLateness();
    std::printf("%-12s %4zu messages, %zu scans late by %ld us, 99 %%: %ld us, at worst %ld us\n",
                what, messages, late.size(), late[late.size() / 2], late[late.size() * 99 / 100],
                late.back());
}

} // namespace

int main() {
    const RunningModule module;
    scans::start();
    host::Link link(tools::parseAddress(module.address));
    report("alone", link);
    for (std::uint16_t view = FIRST_VIEW; view < FIRST_VIEW + IDS; ++view) {
        const Bytes reply = link.ask(ladder::SERVICE_VIEW_IDS,
                                     Bytes().put(scans::TAG).put(le16(1)).put(le16(view)));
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
