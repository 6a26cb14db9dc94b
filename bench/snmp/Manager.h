// An SNMP manager that costs next to nothing itself.
#pragma once

#include <bsp/Guard.h>
#include <bsp/Processor.h>
#include <rackio/MeasuringSupply.h>

#include <algorithm>
#include <arpa/inet.h>
#include <string>
#include <unistd.h>

namespace manager {

inline constexpr std::uint16_t MODULE_PORT = 1161;

inline sockaddr_in placeOf(const std::string& address, std::uint16_t port) {
    return {AF_INET, htons(port), {inet_addr(address.c_str())}};
}

/// So that a walk waits for none.
inline void deselectSupplies() {
    const processor::Visitor visitor("Benchmark", 16);
    ps_setup.fill(NO_SUPPLY);
}

/// Over the private MIB. An answer, with the type of a request, asks for the variable behind its
/// own.
inline void walk(const sockaddr_in& agent) {
    constexpr int VARIABLES = 408;
    constexpr unsigned char GET_NEXT = 0xA1, RESPONSE = 0xA2;
    constexpr char FIRST[] = "\x30\x28\2\1\1\4\6public\xA1\x1B\2\1\1\2\1\0\2\1\0\x30\x10\x30\x0E"
                             "\6\x0A\x2B\6\1\4\1\x83\xD2\x41\1\3\5\0";
    constexpr std::size_t TYPE_AT = 13; ///< in a message shorter than 128 bytes
    constexpr timeval PATIENCE{10, 0};
    const int connection = socket(AF_INET, SOCK_DGRAM, 0);
    setsockopt(connection, SOL_SOCKET, SO_RCVTIMEO, &PATIENCE, sizeof PATIENCE);
    unsigned char message[128];
    ssize_t length = sizeof FIRST - 1;
    std::copy_n(FIRST, length, message);
    for (int row = 0; row < VARIABLES; ++row) {
        sendto(connection, message, length, 0, reinterpret_cast<const sockaddr*>(&agent),
               sizeof agent);
        length = recv(connection, message, sizeof message, 0);
        if (length <= 0 || message[TYPE_AT] != RESPONSE)
            bsp::endForMistake("No answer for row %d", row);
        message[TYPE_AT] = GET_NEXT;
    }
    close(connection);
}

} // namespace manager
