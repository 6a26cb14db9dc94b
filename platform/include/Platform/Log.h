// The UDP log stream and the checks that report without stopping the module.
#pragma once

/// One printf-style diagnostic line of at most 1500 bytes, sent as one datagram of plain text. Sends
/// nothing until the log service is started and enabled. Callable from every thread.
[[gnu::format(printf, 1, 2)]] void UdpLogMsg(const char* format, ...);

/// Reports a failed check: a log line and a traceback event with code 27. Execution continues.
void SoftAssertionFailed(const char* expression, const char* file, const char* function, int line,
                         int code = 0);

/// Checks an expectation that must hold in a sound system: `if (!SoftAssertion(x != 0)) return ...;`
/// answers whether it holds and reports when it does not.
#define SoftAssertion(expression)                                                                  \
    ((expression) ? true                                                                           \
                  : (SoftAssertionFailed(#expression, __FILE__, __func__, __LINE__), false))
