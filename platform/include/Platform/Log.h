// The UDP log stream and the checks that report without stopping the module.
#pragma once

#include <cstdint>

/// One printf-style diagnostic line of at most 1500 bytes, sent as one datagram of plain text.
/// Sends nothing until the log service is started and enabled. Callable from every thread.
[[gnu::format(printf, 1, 2)]] void UdpLogMsg(const char* format, ...);

/// Starts the service, with interface A's broadcast address as the destination.
void UdpLogStart();
void UdpLogEnable(bool on);
bool UdpLogEnabled();

enum class UdpLogMode {
    Broadcast, ///< to the interface's broadcast address, port "log-port"
    Multicast, ///< to the group 224.0.0.50, port "log-multicast-port"
};
/// Chooses where the lines go; interface 0 is A, 1 is B. False when that has no multicast.
bool UdpLogSelect(std::uint32_t interface, UdpLogMode mode);

/// Prints the line of the start that says where the lines go.
void UdpLogAnnounce();

/// Reports a failed check: a log line and a traceback event with code 27. Execution continues.
/// Callable from everywhere, also without the processor; no other thread runs for it.
void SoftAssertionFailed(const char* expression, const char* file, const char* function, int line,
                         int code = 0);

/// Checks an expectation that must hold in a sound system: `if (!SoftAssertion(x != 0)) return
/// ...;` answers whether it holds and reports when it does not.
#define SoftAssertion(expression)                                                                  \
    ((expression) ? true : (SoftAssertionFailed(#expression, __FILE__, __func__, __LINE__), false))
