// A soft assertion that fails makes its test fail, unless the test expects it. So does an exception
// of the HSE stack, such as that for a pool that has run dry.
#pragma once

/// So many soft assertions must fail during the life of the object.
class ExpectedSoftAssertions {
public:
    explicit ExpectedSoftAssertions(int count = 1);
    ~ExpectedSoftAssertions();
    ExpectedSoftAssertions(const ExpectedSoftAssertions&) = delete;
    ExpectedSoftAssertions& operator=(const ExpectedSoftAssertions&) = delete;

private:
    int _outer; ///< what the scope around this one still expects
};
