// Requests a second over the loopback, beside a server of libmodbus with one select loop; what that
// load does to the ladder and the blocks; and how long an apply holds the blocks.

#include <1131/LadderHW.h>
#include <LadderScans.h>
#include <Measure.h>
#include <RunningModule.h>
#include <blocks/FBAccess.h>
#include <blocks/ModbusBlocks.h>
#include <blocks/Types.h>
#include <blocks/names/Transfer.h>
#include <bsp/Processor.h>

#include <arpa/inet.h>
#include <modbus/modbus.h>
#include <poll.h>
#include <thread>
#include <unistd.h>

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Sets the module's Modbus slave beside a small libmodbus server on another port and sends both
// the same request from the same kind of client. Masters holds the connections and keeps one
// request under way on each busy one. compare alternates between the servers; after that the same
// class loads the module while its scans are watched, or merely keeps connections open while a
// block is applied. The slave has to be started before the first connection, as a failed one ends
// the program.
constexpr std::uint16_t OWN_PORT = 1502, YARDSTICK_PORT = 1503;
constexpr std::uint16_t REGISTERS = 10;
// The braces refuse a narrowing, so this compiles only while REGISTERS fits into a byte.
constexpr std::uint8_t REQUEST[] = {0, 1, 0, 0, 0, 6, 1, 3, 0, 0, 0, REGISTERS};
constexpr int ROUNDS = 7;
constexpr auto ROUND = 400ms;

[[noreturn]] void fail(const char* what) {
    std::perror(what);
    std::_Exit(EXIT_FAILURE);
}

void serveAsLibmodbus(modbus_t* context, int listener) {
    modbus_mapping_t* const registers = modbus_mapping_new(0, 0, REGISTERS, 0);
    fd_set open;
    FD_ZERO(&open);
    FD_SET(listener, &open);
    for (int end = listener + 1;;) {
        // select overwrites the set it is given, so it gets a copy. A connection accepted in this
        // pass is not in the copy and waits for the next one.
        fd_set ready = open;
        select(end, &ready, nullptr, nullptr, nullptr);
        for (int one = 0; one < end; ++one) {
            if (!FD_ISSET(one, &ready))
                continue;
            std::uint8_t request[MODBUS_TCP_MAX_ADU_LENGTH];
            // One context serves all connections by being pointed at whichever is ready.
            modbus_set_socket(context, one);
            if (one == listener) {
                const int accepted = accept(listener, nullptr, nullptr);
                FD_SET(accepted, &open);
                end = std::max(end, accepted + 1);
            } else if (const int size = modbus_receive(context, request); size > 0) {
                modbus_reply(context, request, size, registers);
            } else {
                close(one);
                FD_CLR(one, &open);
            }
        }
        // Lowers end to one above the highest open descriptor. The listener is never closed, so
        // the search stops there at the latest.
        while (!FD_ISSET(end - 1, &open))
            --end;
    }
}

/// Each of the busy ones asks again as soon as it has its answer.
class Masters {
public:
    // The busy connections come first in the vector. The silent ones are connected but never ask.
    Masters(const std::string& address, std::uint16_t port, std::size_t busy, std::size_t silent)
        : _all(busy + silent), _busy(busy) {
        const sockaddr_in slave{AF_INET, htons(port), {inet_addr(address.c_str())}};
        for (pollfd& one : _all) {
            one = {socket(AF_INET, SOCK_STREAM, 0), POLLIN, 0};
            if (connect(one.fd, reinterpret_cast<const sockaddr*>(&slave), sizeof slave) != 0)
                fail("No connection");
        }
        // Every busy connection needs a first request, as later ones are sent only in return for
        // an answer.
        std::for_each_n(_all.begin(), busy, ask);
    }
    ~Masters() {
        for (const pollfd& one : _all)
            close(one.fd);
        // Lets the server notice the closed connections before the next ones are opened.
        std::this_thread::sleep_for(50ms);
    }

    double requestsASecond() {
        std::size_t answers = 0;
        for (const auto end = Clock::now() + ROUND; Clock::now() < end;) {
            // Waits without a limit, so this needs at least one busy connection and a server that
            // answers.
            poll(_all.data(), _busy, -1);
            for (const pollfd& one : std::span(_all).first(_busy)) {
                if (one.revents == 0)
                    continue;
                std::uint8_t answer[100];
                // Nine bytes come before the registers, which have two each: 29 for ten. The whole
                // answer is expected in one read.
                if (read(one.fd, answer, sizeof answer) != 9 + 2 * REGISTERS)
                    fail("No answer");
                ask(one);
                ++answers;
            }
        }
        // A round of 400 ms gives the factor 2.5, so 20,000 answers are 50,000 a second.
        return static_cast<double>(answers) * (1.0s / ROUND);
    }

private:
    // MSG_NOSIGNAL turns writing to a closed connection into an error instead of a signal that
    // would end the process.
    static void ask(const pollfd& one) { send(one.fd, REQUEST, sizeof REQUEST, MSG_NOSIGNAL); }

    std::vector<pollfd> _all;
    const std::size_t _busy;
};

/// In turns, the median of each, because others use the machine too.
void compare(const char* what, const std::string& address, std::size_t busy, std::size_t silent,
             double target) {
    std::vector<double> own, yardstick;
    for (int i = 0; i < ROUNDS; ++i) {
        // The temporary object is gone at the end of the statement, so its connections do not
        // burden the other server's turn.
        own.push_back(Masters(address, OWN_PORT, busy, silent).requestsASecond());
        yardstick.push_back(Masters(address, YARDSTICK_PORT, busy, silent).requestsASecond());
    }
    report(worded("requests against libmodbus, %s", what), median(own) / median(yardstick), "times",
           atLeast(target), worded("%.0f a second against %.0f", median(own), median(yardstick)));
}

/// As the blocks' thread does it. Answers how long that takes.
Clock::duration apply() {
    using namespace blocks;
    const processor::Visitor visitor("Benchmark", 4);
    // Written before the clock starts, so that the time covers the execution of the block, which
    // carries out the apply.
    writeParameter(ucMBCFBlkPos, ON_APPLY_INDEX, SUB_WHOLE, std::uint8_t{1});
    const auto start = Clock::now();
    FbkApExecuteFunctionBlock(ucMBCFBlkPos);
    return Clock::now() - start;
}

void startSlave() {
    using namespace blocks;
    const processor::Visitor visitor("Benchmark", 16);
    // Two registers in a row share an element number: addresses 0 and 1 get 0, 8 and 9 get 4. The
    // table is indexed from 1, hence the shift.
    for (std::uint16_t address = 0; address < REGISTERS; ++address)
        nvol1131.sModBusAO[address + 1] = {0, static_cast<std::uint16_t>(address / 2),
                                           ladder::DATA_LS, 0};
    pLadder->ChooseMode(ladder::RunMode::Run);
    const std::uint8_t slot = FBInstantiate(kMbcfBlock.ddItem).value();
    // Set before the first execution, so that the block already finds 0 when it runs.
    writeParameter(slot, kMbcfBlock.indexOf(names::TIME_TO_RESTART), SUB_WHOLE, be16{0});
    FbkApExecuteFunctionBlock(slot);
}

} // namespace

int main() {
    const RunningModule module;
    const std::string& address = module.address;
    startSlave();
    modbus_t* const context = modbus_new_tcp(address.c_str(), YARDSTICK_PORT);
    // Detached because its loop never returns. A backlog of 128 has room for the 100 connections
    // that arrive at once.
    std::thread(serveAsLibmodbus, context, modbus_tcp_listen(context, 128)).detach();

    compare("one master", address, 1, 0, 0.9);
    compare("beside 99 silent ones", address, 1, 99, 0.9);
    compare("100 busy masters", address, 100, 0, 1.0);
    scans::start();
    {
        // Has to last through the whole report, which calls requestsASecond as its load.
        Masters masters(address, OWN_PORT, 100, 0);
        scans::reportPeriods(module, "100 busy masters", {[&] { masters.requestsASecond(); }});
    }
    Clock::duration longest{};
    for (int i = 0; i < ROUNDS; ++i) {
        const Masters masters(address, OWN_PORT, 0, 100);
        // Gives the slave time to accept the hundred connections, so that the apply finds them
        // open. The worst round counts, not the median, because the limit is on how long the
        // blocks may be held.
        std::this_thread::sleep_for(50ms);
        longest = std::max(longest, apply());
    }
    report("an apply with 100 connections holds the blocks", static_cast<double>(longest / 1.0ms),
           "ms", under(10));
    module.finish();
}
