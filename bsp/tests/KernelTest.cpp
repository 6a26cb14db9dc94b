#include <bsp/Clock.h>
#include <bsp/Kernel.h>
#include <gtest/gtest.h>
#include <string>
using namespace kernel;
TEST(Kernel, First) {
    static std::string log;
    static Semaphore semaphore(0);
    resumeThread(createThread({.name = "high", .priority = 4, .entry = [](std::uintptr_t) {
                                   while (semaphore.take(forever) == Wait::Done)
                                       log += 'h';
                               }}));
    resumeThread(createThread({.name = "low", .priority = 20, .entry = [](std::uintptr_t) {
                                   for (;;) {
                                       kernel::sleep(10);
                                       log += 'l';
                                   }
                               }}));
    log += 'a';
    semaphore.give();
    log += 'b';
    EXPECT_EQ(log, "ahb");
    auto before = bsp::now();
    kernel::sleep(35);
    EXPECT_EQ(log, "ahblll");
    EXPECT_EQ((bsp::now() - before).count(), 35'000'000);
}
