// A host in the test's own process, which finds the module and talks to it over the loopback.
#pragma once

#include "Wire.h"
#include <1131/ConfigurationService.h>
#include <1131/HostFrames.h>
#include <OwnAddress.h>
#include <Platform/Rtos.h>

#include <gtest/gtest.h>
#include <vector>

/// The service on its interfaces, with its threads.
class TestService {
public:
    // The addresses and `pFcpi` are set before the first thread starts, so that no thread can run
    // ahead of them.
    TestService() {
        useTestAddresses();
        pFcpi = new CFcpi;
        start("DEVQKICL", DiscoveryTask);
        start("DEVTCPCL", LinksTask);
        start("KT_ANNUN", AnnunTask);
        start("Fcpi", FcpiTask);
    }

private:
    static void start(const char* name, RtosThreadEntry body) {
        RTOS_CreateThread(body, 0, name, 16000, 10, 8);
    }
};

/// Sends the module a datagram of the discovery.
inline void askModule(Socket& datagrams, ladder::HostDiscoveryCode code) {
    const HostDatagram datagram{.code = code};
    datagrams.sendto(&datagram, sizeof datagram,
                     socketAddress(testAddress(0), ladder::HOST_DISCOVERY_PORT));
}

struct TestReply {
    FcpiFrame frame;
    SVRHEADER head;
    Bytes data;
};

// The module opens the link, not the host: connect() sends a datagram, and the module then calls
// back at the listener. request() cuts a message into frames, and reply() joins frames into a
// message again, keeping the bytes it has read too many for its next call.
class TestHost {
public:
    explicit TestHost(int number) : address(testAddress(number)) {
        // The listener is open before a datagram can ask for a link. The timeouts turn a module
        // that stays silent into a failed test, not one that hangs.
        EXPECT_TRUE(_listener.create(ladder::HOST_LINK_PORT, Socket::Stream, address.data()));
        _listener.setReceiveTimeout(10'000);
        _listener.listen(4);
        EXPECT_TRUE(
            datagrams.create(ladder::HOST_DISCOVERY_PORT, Socket::Datagram, address.data()));
        datagrams.setReceiveTimeout(10'000);
    }

    void ask(ladder::HostDiscoveryCode code) { askModule(datagrams, code); }
    /// Asks for a link and takes it.
    bool connect() {
        ask(ladder::HOST_CONNECT);
        return accept();
    }
    bool accept() {
        SocketAddress module;
        if (!_listener.accept(link, module))
            return false;
        EXPECT_EQ(std::to_array(module.ip), testAddress(0));
        link.setReceiveTimeout(10'000);
        // Bytes left from the link before would be taken for the start of a frame on this one.
        _received.clear();
        return true;
    }

    void send(const Bytes& bytes) { link.send(bytes.data(), bytes.size()); }
    void request(std::uint32_t handle, std::uint16_t service, const Bytes& data = {}) {
        std::array<std::uint8_t, ladder::LONGEST_FRAME> frame;
        // Data that do not fit one frame go out as several, all with the same handle and service.
        for (MessageCutter cutter({.handle = handle, .service = service}, data);
             cutter.framesLeft() > 0;) {
            const auto bytes = cutter.next(frame);
            link.send(bytes.data(), bytes.size());
        }
    }
    /// The next reply; all zeros when none comes for ten seconds or the module closes the link.
    TestReply reply() {
        // What one recv() brings may end within a frame or hold several. The loop receives only
        // while no whole frame is waiting, and returns only when a message is complete.
        for (;;) {
            const FoundFrame found = findFrame(_received);
            if (found.what == FoundFrame::Incomplete) {
                std::uint8_t buffer[4096];
                const int size = link.recv(buffer, sizeof buffer);
                if (size <= 0)
                    return {};
                _received.insert(_received.end(), buffer, buffer + size);
                continue;
            }
            EXPECT_EQ(found.what, FoundFrame::Whole);
            // This must come before the erase below, as the span looks into `_received`.
            const auto joined = _joined.add(std::span(_received).first(found.used));
            _received.erase(_received.begin(), _received.begin() + found.length);
            if (joined == JoinedMessage::Result::FramesFollow)
                continue;
            ByteReader in(_joined.data());
            TestReply result{_joined.head(), in.take<SVRHEADER>(), {}};
            // The length in the head counts the head itself.
            EXPECT_EQ(result.head.length, sizeof(SVRHEADER) + in.left());
            const auto rest = in.rest();
            result.data.assign(rest.begin(), rest.end());
            return result;
        }
    }
    bool isClosed() {
        char byte;
        return link.recv(&byte, 1) < 0;
    }

    const HostAddress address;
    Socket datagrams;
    Socket link;

private:
    Socket _listener;
    Bytes _received;
    JoinedMessage _joined;
};
