// The module's service for configuration tools and other hosts.
//
// Requests come from the host links as frames and become messages; one table tells which function
// serves each service code. Every reply, from whatever thread, goes through OnDataChange, which
// finds the host that asked. Every connected host may use every service.
//
// Thread "Fcpi" runs the service. It does the work of the requests itself: downloads, commands and
// mode changes come one after the other.
#pragma once

#include <1131/HostFrames.h>
#include <1131/HostLinks.h>
#include <1131/HostProtocol.h>

#include <array>
#include <cstdint>
#include <optional>
#include <span>

class CFcpi {
public:
    CFcpi();

    /// One pass, every 10 ms: serves some requests, then sends the replies that wait.
    void run();

    /// Sends a reply to the host that asked. Fails when it is too long or there is no room for all
    /// of it. Publications go to whoever reads one of their values.
    HostResult OnDataChange(const SVRHEADER& head, std::span<const std::uint8_t> data);
    /// Ends a request that gets no reply.
    void DeleteDrvClient(std::uint32_t key);

    /// Makes a host one that holds IDs and gets publications. Its bit in the users' masks; none
    /// when it has no link.
    std::optional<std::uint16_t> RegisterSupUser(const HostAddress& host);
    /// The links call this when a host's link ends.
    void UnregisterSupUser(const HostAddress& host);

    CDevQKICli links;

private:
    /// A request whose reply is still to come.
    struct DrvClient {
        std::uint32_t key = 0; ///< 0: free. In the low 16 bits the host's handle, above a number
        HostAddress host;
        std::uint32_t since; ///< tick
    };
    struct SupUser {
        bool inUse = false;
        HostAddress host;
    };
    /// What a host has sent of a message.
    struct Sender {
        HostLink link{};
        std::uint32_t lastUse = 0; ///< a count
        JoinedMessage message;
    };

    void DispatchDP();
    void ProcessDP(std::span<const std::uint8_t> frame);
    JoinedMessage& openMessage(const HostLink& link);
    std::optional<std::uint32_t> SaveDrvClient(std::uint32_t handle, const HostAddress& host);
    DrvClient* findClient(std::uint32_t key);
    HostResult send(const HostAddress& to, SVRHEADER head, std::span<const std::uint8_t> data);
    void TrySendReadIDCnf(std::size_t user, SVRHEADER head, std::span<const std::uint8_t> values);

    std::array<DrvClient, 100> asDrvClient;
    std::uint16_t _requests = 0; ///< number of the last request
    std::array<SupUser, 16> asSupUser;
    std::array<Sender, 16> _senders;
    std::uint32_t _sendersUsed = 0;
};

/// The service, or null before it exists.
extern CFcpi* pFcpi;
/// What "Fcpi" does behind each pass, for the Modbus slave.
extern void (*afterFcpiPass)();

// --- bodies of the service's threads -------------------------------------------------------------
// Each does one pass of its work after the other.

void FcpiTask(std::uintptr_t);      ///< "Fcpi"
void DiscoveryTask(std::uintptr_t); ///< "DEVQKICL"
void LinksTask(std::uintptr_t);     ///< "DEVTCPCL"
void AnnunTask(std::uintptr_t);     ///< "KT_ANNUN"

// --- confirmations of the module's restarts ------------------------------------------------------

void ResetRes(std::uint32_t client);
void CommandRes(std::uint32_t client, std::uint8_t subCode);
