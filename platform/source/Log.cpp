// Each line is formatted on the caller's stack and leaves in one call that never waits, so lines do
// not mix and logging delays nobody: a line that nobody receives, or that the machine has no room
// for, is gone.

#include <Platform/Log.h>

#include "CodePosition.h"
#include <Platform/HostInterface.h>
#include <Platform/Traceback.h>
#include <bsp/Guard.h>
#include <bsp/Settings.h>

#include <algorithm>
#include <arpa/inet.h>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <netinet/in.h>
#include <sys/socket.h>

namespace {

// Counts the line feed but not the terminator, for which the buffer has one more byte. A longer
// text is cut, never split over two datagrams.
constexpr std::size_t LONGEST_LINE = 1500;
constexpr char MULTICAST_GROUP[] = "224.0.0.50";

settings::Port logPort("log-port", "6972", "UDP port that log lines are broadcast to");
settings::Port
    logMulticastPort("log-multicast-port", "7580",
                     "UDP port that log lines are sent to when the group 224.0.0.50 gets them");

// Stays -1 until UdpLogStart has made the socket. It is apart from the switch below, so logging
// can be turned on before the start and takes effect with it.
int logSocket = -1;
bool enabled = false;
sockaddr_in destination{};

void sendLine(const char* format, va_list arguments) {
    char line[LONGEST_LINE + 1];
    const int wanted = std::vsnprintf(line, sizeof line, format, arguments);
    if (wanted < 0)
        return;
    // Every line ends in one line feed, so that the stream can be read as it comes.
    std::size_t length = std::min<std::size_t>(static_cast<std::size_t>(wanted), LONGEST_LINE);
    // vsnprintf returns the length the whole text would have had, hence the limit above. A text of
    // 2000 characters gives 1500 here; without a line feed at its end it shrinks to 1499, and the
    // line feed becomes byte 1500. An empty text is sent as a bare line feed.
    if (length == 0 || line[length - 1] != '\n') {
        length = std::min(length, LONGEST_LINE - 1);
        line[length++] = '\n';
    }
    sendto(logSocket, line, length, MSG_DONTWAIT | MSG_NOSIGNAL,
           reinterpret_cast<const sockaddr*>(&destination), sizeof destination);
}

} // namespace

void UdpLogStart() {
    // A second call changes nothing, so a destination chosen meanwhile stays.
    if (logSocket >= 0)
        return;
    logSocket = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    int allowed = 1;
    // Without this option the system refuses to send to a broadcast address.
    setsockopt(logSocket, SOL_SOCKET, SO_BROADCAST, &allowed, sizeof allowed);
    UdpLogSelect(0, UdpLogMode::Broadcast);
}

void UdpLogEnable(bool on) {
    enabled = on;
}
bool UdpLogEnabled() {
    return enabled && logSocket >= 0;
}

// Can be called again at any time after the start to move the stream. Broadcast needs only the
// destination and cannot fail here; the result matters for multicast alone.
bool UdpLogSelect(std::uint32_t interface, UdpLogMode mode) {
    HostInterface host = hostInterface(interface);
    destination.sin_family = AF_INET;
    if (mode == UdpLogMode::Broadcast) {
        std::memcpy(&destination.sin_addr, host.broadcast, 4);
        destination.sin_port = htons(logPort.value());
        return true;
    }
    inet_pton(AF_INET, MULTICAST_GROUP, &destination.sin_addr);
    destination.sin_port = htons(logMulticastPort.value());
    // The group's address does not tell which network is meant, so the socket is told by the
    // interface's own address, four bytes in network order.
    return setsockopt(logSocket, IPPROTO_IP, IP_MULTICAST_IF, host.address, 4) == 0;
}

void UdpLogAnnounce() {
    char address[INET_ADDRSTRLEN];
    std::printf("%-20s UDP to %s port %u\n", "Log stream",
                inet_ntop(AF_INET, &destination.sin_addr, address, sizeof address),
                ntohs(destination.sin_port));
}

void UdpLogMsg(const char* format, ...) {
    // Tested before formatting, so that calls cost next to nothing while the log is off.
    if (!UdpLogEnabled())
        return;
    va_list arguments;
    va_start(arguments, format);
    sendLine(format, arguments);
    va_end(arguments);
}

// Reports a failed assertion in three ways and returns, so the caller goes on and has to handle
// the failure. Kept out of line, it has a caller of its own whose position can be recorded.
[[gnu::noinline]] void SoftAssertionFailed(const char* expression, const char* file,
                                           const char* function, int line, int code) {
    UdpLogMsg("Expression %s fail at file %s, function %s, line %d, code %d", expression,
              baseName(file), function, line, code);
    // Recorded whether or not the log is enabled, unlike the line above.
    LogTracebackEvent(TRACEBACK_SOFT_ASSERTION, CALLER_POSITION(), HrdwGetThreadID(), file,
                      static_cast<std::uint16_t>(line));
    if (bsp::softAssertionListener)
        bsp::softAssertionListener(expression, file, line);
}
