// What HSE hosts cost: a Read there and back, five hosts at once, a million requests, and nobody.

#include <CommLib/Message.h>
#include <CommLib/Transaction.h>
#include <Measure.h>
#include <RunningModule.h>
#include <bsp/Processor.h>
#include <tools/hse/source/Application.h>
#include <tools/hse/source/Download.h>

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
std::size_t inUse() {
    std::this_thread::sleep_for(100ms);
    const processor::Visitor visitor("Benchmark", 16);
    std::size_t count = hse::msgPool.InUse();
    for (std::uint32_t i = 0; i < hse::CTransactionManager::SESSIONS; ++i)
        count += hse::xactionManager.Outstanding(hse::CTransactionManager::FIRST_SESSION + i);
    return count;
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
        const auto reads = [&](int host) { return [&, host] { hosts[host].read(gain); }; };

        const double echo = echoTime(address), read = medianMicroseconds(ROUND_TRIPS, reads(0));
        std::printf("a Read %.1f us, a UDP echo %.1f us: %.1f times (at most 3)\n", read, echo,
                    read / echo);
        module.reportLateness("five hosts", {reads(0), reads(1), reads(2), reads(3), reads(4)});

        const std::size_t before = inUse();
        for (int i = 0; i < 1'000'000; ++i)
            reads(i % HOSTS)();
        std::printf("out of their pools before a million requests %zu, after them %zu\n", before,
                    inUse());
    }
    Session(device, Session::Use::Configurator)
        .write(management(hse::od::SCHEDULE_ACTIVATION), be32(0));
    std::printf("idle: %.2f %% of a core (under 2)\n",
                coreShare([] { std::this_thread::sleep_for(10s); }));
    module.finish();
}
