// A module with a running PID, and another device that hears and feeds it.
#pragma once

#include "Module.h"
#include <APShell/Links.h>
#include <blocks/names/Control.h>

class PeerTest : public ModuleTest {
protected:
    static constexpr std::uint16_t PID = FIRST_BLOCK;
    static constexpr std::uint16_t VCR = CONFIGURED_VCRS.first();
    static constexpr std::uint16_t SUBSCRIBED_PORT = 4090;
    static constexpr std::uint32_t FDA_ADDRESS = 0x12345;

    PeerTest() { make(blocks::kPidBlock); }

    /// Sets up session and VCR number n of the configured lists.
    void connect(SessionKind session, VcrKind vcr, std::uint32_t n = 0) {
        const Peer remote = session == SessionKind::Subscriber
                                ? Peer{ownAddress(0), SUBSCRIBED_PORT}
                                : Peer{ownAddress(2), peer.port()};
        const SSessionEpEntry sessionEntry{.remoteAddress = Convert_IP4_To_IP6(remote.ip),
                                           .kind = session,
                                           .options = WITH_MESSAGE_NUMBER,
                                           .remotePort = remote.port,
                                           .maxBufferSize = 1000,
                                           .inactivityCloseTime = 30,
                                           .fixedWord = FIXED_SESSION_WORD};
        const SHseVcrEntry vcrEntry{.VcrType = vcr,
                                    .FdaAddress = FDA_ADDRESS,
                                    .RelatedSession = CONFIGURED_SESSIONS.first() + n,
                                    .VcrUserId = FUNCTION_BLOCK_VFD,
                                    .RemoteAddress = Convert_IP4_To_IP6(ownAddress(2))};
        ASSERT_EQ(management.write(vcrEntry.RelatedSession, digitsOf(sessionEntry)), "ok");
        ASSERT_EQ(management.write(VCR + n, digitsOf(vcrEntry)), "ok");
    }
    std::string link(std::uint32_t n, LinkService service, std::uint32_t local,
                     std::uint32_t remote = 0, std::uint8_t staleLimit = 0) {
        return application.write(FIRST_LINK_INDEX + n,
                                 digitsOf(LinkObject{local, 0, VCR, remote, service, staleLimit}));
    }
    /// The parameters of what the peer hears within that time; empty for nothing.
    std::string heard(std::uint32_t ms = 1000) { return digits(peer.receive(ms).pdu().params); }
    void publish(const std::string& parameters) {
        peer.send(encoded({{.options = WITH_MESSAGE_NUMBER,
                            .service = FMS_INFORMATION_REPORT,
                            .fdaAddress = FDA_ADDRESS},
                           hex(parameters),
                           {.messageNumber = ++_messageNumber}}),
                  {ownAddress(0), SUBSCRIBED_PORT});
    }

    Host peer;

private:
    std::uint32_t _messageNumber = 0;
};
