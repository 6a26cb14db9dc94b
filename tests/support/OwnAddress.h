// Loopback addresses of this process alone, so that tests and benchmarks can run side by side.
#pragma once

#include <bsp/IpAddress.h>
#include <bsp/Settings.h>

#include <unistd.h>

/// 0 and 1 are for the module's interfaces, the next ones for its peers.
inline bsp::IpAddress testAddress(int number) {
    constexpr int FIRST_NETWORK = 130;
    return bsp::addressFrom(127 << 24 | (FIRST_NETWORK + number) << 16 | (getpid() & 0xFFFF));
}

inline void useTestAddresses() {
    settings::set("interface-a", bsp::dotted(testAddress(0)));
    settings::set("interface-b", bsp::dotted(testAddress(1)));
}
