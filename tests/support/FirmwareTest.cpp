// Runs GoogleTest cases as firmware: in jumping time, in a thread "Test" of priority 16.

#include "SoftAssertions.h"
#include <bsp/Clock.h>
#include <bsp/Guard.h>
#include <bsp/Kernel.h>
#include <bsp/Processor.h>
#include <bsp/Reset.h>

#include <cstddef>
#include <cstdio>
#include <gtest/gtest.h>
#include <new>
#include <utility>

namespace {

int stillExpected = 0;

void hearSoftAssertion(const char* expression, const char* file, int line) {
    if (stillExpected > 0)
        --stillExpected;
    else
        ADD_FAILURE_AT(file, line)
            << "A soft assertion that the test does not expect: " << expression;
}

/// Cases leave behind what a module keeps while it runs.
struct Advice : testing::EmptyTestEventListener {
    void OnTestProgramStart(const testing::UnitTest& program) override {
        if (program.test_to_run_count() > 1)
            std::printf("Note: these cases are for a process each, as ctest runs them; together "
                        "some fail.\n");
    }
};

} // namespace

ExpectedSoftAssertions::ExpectedSoftAssertions(int count)
    : _outer(std::exchange(stillExpected, count)) {}

ExpectedSoftAssertions::~ExpectedSoftAssertions() {
    EXPECT_EQ(std::exchange(stillExpected, _outer), 0) << "expected soft assertions did not fail";
}

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    // A process copied by fork has only the calling thread; a death test starts the program afresh.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    bsp::setTimeMode(bsp::TimeMode::Jumping);
    bsp::endOnReset();
    bsp::softAssertionListener = hearSoftAssertion;
    testing::UnitTest::GetInstance()->listeners().Append(new Advice);
    // Never left: the program ends with the processor.
    alignas(processor::Visitor) static std::byte visitor[sizeof(processor::Visitor)];
    new (visitor) processor::Visitor("Test", 16);
    const int result = RUN_ALL_TESTS();
    kernel::disableInterrupts(); // no other thread runs while static objects are destroyed
    return result;
}
