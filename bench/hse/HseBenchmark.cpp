// What HSE hosts cost: a Read there and back, five hosts at once, a million requests, and nobody.

#include <CommLib/Message.h>
#include <CommLib/Transaction.h>
#include <Measure.h>
#include <RunningModule.h>
#include <bsp/Processor.h>
#include <tools/blocks/source/download/Download.h>
#include <tools/blocks/source/module/Application.h>

#include <deque>

using namespace hsehost;
using namespace std::chrono_literals;

namespace {

constexpr int ROUND_TRIPS = 20'000;
constexpr int HOSTS = 5;

/// To a thread that only sends back what it gets.
double echoTime(const Address& address) {
    constexpr std::uint16_t ECHO_PORT = 7007;
    const tools::Descriptor server = tools::datagramSocket(), client = tools::datagramSocket();
    server.bind({address, ECHO_PORT});
    client.connect({address, ECHO_PORT});
    // Answers a fixed number of datagrams, which must match the round trips below: the thread ends
    // with its last answer, and the jthread's destructor joins it when the function returns.
    const std::jthread echo([&] {
        std::uint8_t room[20];
        tools::Place sender;
        socklen_t size = sizeof sender;
        for (int i = 0; i < ROUND_TRIPS; ++i) {
            recvfrom(server, room, sizeof room, 0, sender.generic(), &size);
            sendto(server, room, sizeof room, 0, sender.generic(), size);
        }
    });
    return medianMicroseconds(ROUND_TRIPS, [&] {
        std::uint8_t room[20]{};
        send(client, room, sizeof room, 0);
        client.await(Clock::now() + 1s);
        recv(client, room, sizeof room, 0);
    });
}

/// Messages and transactions that are out of their pools.
double inUse() {
    // Gives requests that have just been answered time to return what they hold before it is
    // counted.
    std::this_thread::sleep_for(100ms);
    const processor::Visitor visitor("Benchmark", 16);
    std::size_t count = hse::msgPool.InUse();
    // Adds the open transactions of every session to the messages. The sum need not be 0, as main
    // compares two of them.
    for (std::uint32_t i = 0; i < hse::CTransactionManager::SESSIONS; ++i)
        count += hse::xactionManager.Outstanding(hse::CTransactionManager::FIRST_SESSION + i);
    return static_cast<double>(count);
}

} // namespace

int main() {
    const RunningModule module;
    const Address address = tools::parseAddress(module.address);
    download(address, parseStrategy("device BENCH 1\nmacrocycle 10\nblock LIC PID at 0"));
    const Device device = identify(address);
    {
        std::deque<Session> hosts;
        for (int i = 0; i < HOSTS; ++i)
            hosts.emplace_back(device);
        const Object gain = Application(hosts[0]).parseVariable("LIC.GAIN").object;
        // Makes a step for one host. The number is copied, but hosts and gain are captured by
        // reference, so a step must not outlive this block.
        const auto reads = [&](int host) { return [&, host] { hosts[host].read(gain); }; };

        // Both round trips go to the same address, so their ratio shows what the module adds to
        // bare UDP, largely independent of the machine.
        const double echo = echoTime(address), read = medianMicroseconds(ROUND_TRIPS, reads(0));
        report("a Read against a UDP echo", read / echo, "times", atMost(3),
               worded("%.1f us against %.1f", read, echo));
        module.reportLateness("five hosts", {reads(0), reads(1), reads(2), reads(3), reads(4)});

        // Counted with the five sessions open, as at the end, so what they hold themselves cancels
        // out and the difference is what the requests left behind.
        const double before = inUse();
        for (int i = 0; i < 1'000'000; ++i)
            reads(i % HOSTS)();
        report("missing from the pools after a million requests", inUse() - before, "", atMost(0));
    }
    // The five sessions have ended with the block above, and this temporary one ends with its
    // statement. So no host of this program is connected during the ten seconds that follow.
    Session(device, Session::Use::Configurator)
        .write(management(hse::od::SCHEDULE_ACTIVATION), be32(0));
    report("an idle module, of a core", coreShare([] { std::this_thread::sleep_for(10s); }), "%",
           under(2));
    module.finish();
}
