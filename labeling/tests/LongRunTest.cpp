// A plant that runs across the moments at which the tick counter turns negative for a signed
// reader, and at which it wraps: nothing drifts and nothing leaks. HOURS in the environment says
// for how long (docs/endurance.md).

#include "WholeModule.h"
#include <1131/NvData.h>
#include <APShell/Schedule.h>
#include <CommLib/Message.h>
#include <Platform/NvRam.h>
#include <Platform/RealTimeClock.h>
#include <blocks/Shell.h>
#include <bsp/Clock.h>

#include <cmath>
#include <malloc.h>

#ifdef __SANITIZE_ADDRESS__
extern "C" std::size_t __sanitizer_get_current_allocated_bytes();
#endif

namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;

const char* const HOURS = std::getenv("HOURS");

// A long run has a slow plant: its time goes into the changes between threads.
const milliseconds MACROCYCLE = HOURS ? 1000ms : 200ms;
const milliseconds SCAN_PAUSE = HOURS ? 990ms : 40ms;
const milliseconds LONGEST_SCAN = SCAN_PAUSE + 60ms;

constexpr auto SETTLING = 1min; // in which the tools' sessions end
constexpr auto ROUND = 1min;
constexpr std::size_t PASSING_BYTES = 4096; // of the heap

struct Starts {
    std::int64_t count = 0;
    std::int64_t untimely = 0;
    std::chrono::nanoseconds last;
} starts;

/// The resource block is the first of every macrocycle.
void noteStart(std::uint8_t slot) {
    if (slot == 0) {
        starts.untimely += starts.count++ > 0 && bsp::now() - starts.last != MACROCYCLE;
        starts.last = bsp::now();
    }
    FbsPreProcessingTask(slot);
}

std::size_t heapInUse() {
#ifdef __SANITIZE_ADDRESS__
    return __sanitizer_get_current_allocated_bytes();
#else
    return mallinfo2().uordblks + mallinfo2().hblkhd;
#endif
}

/// Messages, bytes of the non-volatile heap, descriptors and threads.
auto resources() {
    const auto entries = [](const char* folder) {
        return std::distance(std::filesystem::directory_iterator(folder), {});
    };
    return std::tuple(hse::msgPool.InUse(), get_heap_X_available(), entries("/proc/self/fd"),
                      entries("/proc/self/task"));
}

void sleepUntil(std::chrono::nanoseconds time) {
    while (bsp::now() < time)
        RTOS_Sleep(std::min<milliseconds>(ceil<milliseconds>(time - bsp::now()), 24h).count());
}

std::chrono::seconds clockChip() {
    RtcTime time;
    GetRtcTmTimeLocal(&time);
    return std::chrono::seconds(secondsOf(time));
}

class LongRun : public WholeModule {
protected:
    /// The run has the tick in its middle, unless it is too long for that.
    void runAcross(milliseconds tick) {
        const std::int64_t rounds = HOURS ? std::atol(HOURS) * (1h / ROUND) : 4;
        const auto begin = std::max<milliseconds>(tick - rounds * ROUND / 2, 10min);
        sleepUntil(begin - 2 * SETTLING);
        startPlant(MACROCYCLE);
        shell("echo 'LS0 = 3600000; LDFF 0; STM 0; _TONr 0,1,0,0; _END' | tr ';' '\\n' |"
              "qkrm-ladder download - && qkrm-ladder run");
        nvol1131.sVar1131.ulBackgroundTime = static_cast<std::uint32_t>(SCAN_PAUSE.count());
        sleepUntil(bsp::now() + SETTLING);
        sleepUntil(bsp::now() / MACROCYCLE * MACROCYCLE + MACROCYCLE);
        ASSERT_LT(bsp::now(), tick);
        watch(rounds);
        ASSERT_GT(bsp::now(), tick);
        EXPECT_EQ(shell("qkrm-rack set 1 25%; qkrm-ladder show | grep -c runs"), "1\n");
        sleepUntil(bsp::now() + 5 * MACROCYCLE);
        EXPECT_EQ(std::lround(std::stod(shell("qkrm-blocks read LT.OUT.VALUE | cut -d= -f2"))), 25);
    }

private:
    static void watch(std::int64_t rounds) {
        const auto begin = bsp::now();
        const auto chipAtBegin = clockChip();
        const auto before = resources();
        const std::size_t heapBefore = heapInUse();
        blocks::shellSide.FbsPreProcessingTask = noteStart;
        takeTimer();
        milliseconds timed{0};
        for (std::int64_t round = 1; round <= rounds; ++round) {
            SCOPED_TRACE(round);
            const auto passed = round * ROUND;
            sleepUntil(begin + passed);
            timed += takeTimer();
            ASSERT_EQ(starts.untimely, 0);
            ASSERT_EQ(starts.count, passed / MACROCYCLE);
            ASSERT_LE(abs(timed - passed), LONGEST_SCAN);
            ASSERT_EQ(clockChip() - chipAtBegin, passed);
            ASSERT_EQ(resources(), before);
            ASSERT_LE(heapInUse(), heapBefore + PASSING_BYTES);
            if (passed % 24h == 0h || round == rounds) {
                std::printf("%.2f days, tick %u: %ld macrocycles; the ladder's timer is off by %ld "
                            "ms, the heap by %ld bytes\n",
                            static_cast<double>(passed / 24.0h), RTOS_GetTicks(), starts.count,
                            (timed - passed).count(), static_cast<long>(heapInUse() - heapBefore));
                std::fflush(stdout);
            }
        }
    }

    /// What the ladder's timer has counted since the last call.
    static milliseconds takeTimer() { return milliseconds(std::exchange(nvol1131.LD[0], 0).get()); }
};

TEST_F(LongRun, AcrossTheTicksSignBit) {
    runAcross(milliseconds(1LL << 31));
}

TEST_F(LongRun, AcrossTheTicksWrap) {
    runAcross(milliseconds(1LL << 32));
}

} // namespace
