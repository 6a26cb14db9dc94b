// Runs GoogleTest cases as firmware: in jumping time, in a thread "Test" of priority 16.

#include <bsp/Clock.h>
#include <bsp/Kernel.h>
#include <bsp/Processor.h>
#include <bsp/Reset.h>

#include <cstddef>
#include <gtest/gtest.h>
#include <new>

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    // A process copied by fork has only the calling thread; a death test starts the program afresh.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    bsp::setTimeMode(bsp::TimeMode::Jumping);
    bsp::endOnReset();
    // Never left: the program ends with the processor.
    alignas(processor::Visitor) static std::byte visitor[sizeof(processor::Visitor)];
    new (visitor) processor::Visitor("Test", 16);
    const int result = RUN_ALL_TESTS();
    kernel::disableInterrupts(); // no other thread runs while static objects are destroyed
    return result;
}
