// Loopback addresses of this process alone, so that tests and benchmarks can run side by side.
#pragma once

#include <bsp/IpAddress.h>
#include <bsp/Settings.h>

#include <cassert>
#include <unistd.h>

/// 0 and 1 are for the module's interfaces, the next ones for its peers. System tests have theirs
/// below 127.128.0.0, and qkrm-ladder from 127.200.0.0 on.
inline bsp::IpAddress testAddress(int number) {
    constexpr int FIRST = 127 << 24 | 128 << 16, EACH = 32, PROCESSES = 1 << 17;
    assert(number < EACH);
    return bsp::addressFrom(FIRST + getpid() % PROCESSES * EACH + number);
}

/// Of the module and its peers.
inline bsp::IpAddress testGroup() {
    const auto [_, b, c, d] = testAddress(0);
    return {239, b, c, d};
}

inline void useTestAddresses() {
    settings::set("interface-a", bsp::dotted(testAddress(0)));
    settings::set("interface-b", bsp::dotted(testAddress(1)));
}
