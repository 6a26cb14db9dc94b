// A request's key, which comes back with its reply, is the host's handle with a number above it. So
// two hosts that use the same handle are told apart, and a reply that comes too late finds nobody.
// Requests with the handle 0 are not kept: their replies go to every host.

#include <1131/ConfigurationService.h>

#include "downloads/Commands.h"
#include "hostlink/HostServices.h"
#include <1131/LadderHW.h>
#include <1131/Supervision.h>
#include <Platform/Hardware.h>

#include <algorithm>
#include <optional>

using namespace ladder;

CFcpi* pFcpi = nullptr;

namespace {

constexpr int REQUESTS_IN_A_PASS = 16;
constexpr std::uint32_t LONGEST_WAIT_MS = 60'000; ///< for a reply
constexpr std::uint32_t HANDLE_BITS = 0xFFFF;

constexpr std::size_t LONGEST_REPLY = LONGEST_MESSAGE - sizeof(FcpiFrame);
constexpr std::size_t FRAMES_OF_LONGEST_REPLY =
    (LONGEST_REPLY + MOST_FRAME_DATA - 1) / MOST_FRAME_DATA;

FcpiFrame replyHead(const HostAddress& to, std::uint32_t client) {
    return {.host = to, .handle = client & HANDLE_BITS, .service = 1};
}

} // namespace

CFcpi::CFcpi() : links(*this) {
    linkOfHost = [](const HostAddress& host) { return pFcpi->links.linkOf(host); };
}

void CFcpi::run() {
    DispatchDP();
    links.SendDPToEthernet();
}

// --- requests ------------------------------------------------------------------------------------

/// Serves requests as long as their replies have room.
void CFcpi::DispatchDP() {
    for (int i = 0; i < REQUESTS_IN_A_PASS; ++i) {
        const SPacketBuf* packet = links.rings.DrvDev.GetStart();
        if (!packet || links.rings.DevDrv.room() < FRAMES_OF_LONGEST_REPLY)
            return;
        ProcessDP(std::span(*packet).first(ByteReader(*packet).take<le16>()));
        links.rings.DrvDev.GetEnd();
    }
}

void CFcpi::ProcessDP(std::span<const std::uint8_t> frame) {
    FcpiFrame head = ByteReader(frame).take<FcpiFrame>();
    const HostLink link{head.host, head.link};
    JoinedMessage& message = openMessage(link);
    const JoinedMessage::Result joined = message.add(frame);
    if (joined == JoinedMessage::Result::FramesFollow)
        return;
    const bool whole = joined == JoinedMessage::Result::Whole;
    if (whole)
        head = message.head();

    const std::optional<std::uint32_t> client = SaveDrvClient(head.handle, head.host);
    HostResult result = LADDER_FAILED;
    if (client && whole)
        result = serveHost(head.service, link, *client, ByteReader(message.data()));
    if (result == LADDER_DONE)
        return;
    const std::uint8_t status[] = {0, static_cast<std::uint8_t>(client ? 0 : 1)};
    const SVRHEADER failure{.kind = REPLY_ACKNOWLEDGE, .client = head.handle, .result = result};
    send(head.host, failure, status);
    if (client)
        DeleteDrvClient(*client);
}

/// The link's own, or the one that was not used for the longest time: there are as many as links.
JoinedMessage& CFcpi::openMessage(const HostLink& link) {
    auto sender = std::ranges::find(_senders, link, &Sender::link);
    if (sender == _senders.end()) {
        sender = std::ranges::min_element(_senders, {}, &Sender::lastUse);
        *sender = {.link = link};
    }
    sender->lastUse = ++_sendersUsed;
    return sender->message;
}

// --- requests whose reply is to come -------------------------------------------------------------

/// Keeps the host that asks, and answers the request's key. None when too many requests wait.
std::optional<std::uint32_t> CFcpi::SaveDrvClient(std::uint32_t handle, const HostAddress& host) {
    handle &= HANDLE_BITS;
    if (handle == 0)
        return 0;
    const std::uint32_t now = HrdwGet1msTickCounter();
    const auto client = std::ranges::find_if(asDrvClient, [&](const DrvClient& each) {
        return each.key == 0 || now - each.since > LONGEST_WAIT_MS;
    });
    if (client == asDrvClient.end())
        return std::nullopt;
    std::uint32_t key;
    do {
        if (++_requests == 0)
            ++_requests;
        key = std::uint32_t{_requests} << 16 | handle;
    } while (findClient(key));
    *client = {key, host, now};
    return key;
}

void CFcpi::DeleteDrvClient(std::uint32_t key) {
    if (DrvClient* client = findClient(key))
        client->key = 0;
}

CFcpi::DrvClient* CFcpi::findClient(std::uint32_t key) {
    const auto client = std::ranges::find(asDrvClient, key, &DrvClient::key);
    return key != 0 && client != asDrvClient.end() ? &*client : nullptr;
}

// --- replies -------------------------------------------------------------------------------------

HostResult CFcpi::OnDataChange(const SVRHEADER& head, std::span<const std::uint8_t> data) {
    if (head.kind == REPLY_PUBLICATION) {
        for (std::size_t user = 0; user < asSupUser.size(); ++user)
            if (asSupUser[user].inUse)
                TrySendReadIDCnf(user, head, data);
        return LADDER_DONE;
    }
    const DrvClient* client = findClient(head.client);
    const bool isLate = !client && head.client > HANDLE_BITS;
    const bool isEmpty = (head.kind == REPLY_VIEW_IDS || head.kind == REPLY_TAG_IDS) &&
                         head.result == NOTHING_RESOLVED;
    if (!isLate && !isEmpty && send(client ? client->host : EVERY_HOST, head, data) != LADDER_DONE)
        return LADDER_FAILED;
    DeleteDrvClient(head.client);
    return LADDER_DONE;
}

/// Queues a reply, as a whole or not at all.
HostResult CFcpi::send(const HostAddress& to, SVRHEADER head, std::span<const std::uint8_t> data) {
    std::array<std::uint8_t, LONGEST_REPLY> room;
    const FcpiFrame frameHead = replyHead(to, head.client);
    head.length = static_cast<std::uint32_t>(sizeof head + data.size());
    head.client = frameHead.handle;
    ByteWriter reply(room);
    reply.put(head).bytes(data);
    MessageCutter cutter(frameHead, reply.written());
    if (!reply.good() || links.rings.DevDrv.room() < cutter.framesLeft())
        return LADDER_FAILED;
    while (cutter.framesLeft() > 0) {
        cutter.next(*links.rings.DevDrv.PutStart());
        links.rings.DevDrv.PutEnd();
    }
    return LADDER_DONE;
}

/// Sends a user the values that it reads, at once; nothing when there are none.
void CFcpi::TrySendReadIDCnf(std::size_t user, SVRHEADER head,
                             std::span<const std::uint8_t> values) {
    std::array<std::uint8_t, MOST_FRAME_DATA> room;
    ByteWriter publication(room);
    publication.put(head).put(PublicationHead{.role = ladder::RedGetRole()});
    std::uint32_t count = 0;
    for (ByteReader in(values); in.left() > 0;) {
        const std::uint16_t users = in.take<le16>();
        const auto value = in.take<PublishedValue>();
        const auto bytes = in.bytes(value.size);
        if (!in.good())
            break;
        if (users >> user & 1) {
            publication.put(value).bytes(bytes);
            ++count;
        }
    }
    if (count == 0 || !publication.good())
        return;
    head.length = static_cast<std::uint32_t>(publication.size());
    head.count = count + 1;
    ByteWriter(room).put(head);
    std::array<std::uint8_t, LONGEST_FRAME> frame;
    links.NotificationDevQKIEx(
        MessageCutter(replyHead(asSupUser[user].host, head.client), publication.written())
            .next(frame));
}

HostResult OnDataChangeKT(const SVRHEADER& head, std::span<const std::uint8_t> data) {
    return pFcpi ? pFcpi->OnDataChange(head, data) : LADDER_FAILED;
}

// --- users of the supervision --------------------------------------------------------------------

std::optional<std::uint16_t> CFcpi::RegisterSupUser(const HostAddress& host) {
    // A request can outlive its link, whose end would have freed the user.
    if (!links.isConnected(host))
        return std::nullopt;
    auto user = std::ranges::find_if(
        asSupUser, [&](const SupUser& each) { return each.inUse && each.host == host; });
    if (user == asSupUser.end())
        user = std::ranges::find(asSupUser, false, &SupUser::inUse);
    if (user == asSupUser.end())
        return std::nullopt;
    *user = {true, host};
    return static_cast<std::uint16_t>(1 << (user - asSupUser.begin()));
}

void CFcpi::UnregisterSupUser(const HostAddress& host) {
    const auto user = std::ranges::find_if(
        asSupUser, [&](const SupUser& each) { return each.inUse && each.host == host; });
    if (user == asSupUser.end())
        return;
    user->inUse = false;
    UnregisterUserTargets_1131(static_cast<std::uint16_t>(1 << (user - asSupUser.begin())));
}

// --- threads -------------------------------------------------------------------------------------

void (*afterFcpiPass)() = [] {};

void FcpiTask(std::uintptr_t) {
    for (;; RTOS_Sleep(10)) {
        pFcpi->run();
        afterFcpiPass();
    }
}

void DiscoveryTask(std::uintptr_t) {
    for (;;)
        pFcpi->links.discovery.OnReceive();
}

void LinksTask(std::uintptr_t) {
    for (;;)
        pFcpi->links.OnTCPReceive();
}

void AnnunTask(std::uintptr_t) {
    for (;; RTOS_Sleep(2000))
        pFcpi->links.OnTimer();
}

// --- confirmations of restarts -------------------------------------------------------------------

void ResetRes(std::uint32_t client) {
    const std::uint8_t done = 0;
    OnDataChangeKT({.kind = REPLY_RESET, .client = client, .count = 1}, {&done, 1});
}

void CommandRes(std::uint32_t client, std::uint8_t subCode) {
    const std::uint8_t doneWithoutData[] = {0, subCode, 0, 0};
    OnDataChangeKT({.kind = REPLY_MONITOR_COMMAND, .client = client, .count = 1}, doneWithoutData);
}
