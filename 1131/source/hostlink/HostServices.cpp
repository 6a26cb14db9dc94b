// One row for each service code. Its function reads the message's data, which cannot pass their
// end, and calls the engine.

#include "hostlink/HostServices.h"

#include <1131/ConfigurationService.h>
#include <1131/LadderHW.h>
#include <1131/Supervision.h>
#include <Platform/Hardware.h>
#include <Platform/NvRam.h>
#include <Platform/Rtos.h>
#include <Redund/Redundancy.h>

#include <algorithm>

using namespace ladder;

namespace {

constexpr std::size_t MOST_RECORDS = 1024; ///< in one field
constexpr std::uint32_t TIME_FOR_LAST_REPLY_MS = 1000;

struct Request {
    HostLink link;
    std::uint32_t client;
    ByteReader data;

    /// A field that begins with the number of its records. One with too many is like one that is
    /// not all there.
    template <typename T>
    std::span<const T> counted() {
        const std::size_t count = data.take<le16>();
        return data.records<T>(count <= MOST_RECORDS ? count : SIZE_MAX / sizeof(T));
    }
};

HostResult reply(std::uint32_t client, FcpiReplyKind kind, std::span<const std::uint8_t> data) {
    return OnDataChangeKT({.kind = kind, .client = client, .count = 1}, data);
}

HostResult noReply(Request& request) {
    pFcpi->DeleteDrvClient(request.client);
    return LADDER_DONE;
}

/// Answers a request that the engine has done or refused.
HostResult acknowledge(const Request& request, HostResult result) {
    return result == LADDER_DONE
               ? OnDataChangeKT({.kind = REPLY_ACKNOWLEDGE, .client = request.client}, {})
               : result;
}

// --- engine --------------------------------------------------------------------------------------

HostResult CheckFuncionality(Request& request) {
    const std::uint8_t state[] = {0, static_cast<std::uint8_t>(pLadder->CheckRun())};
    return reply(request.client, REPLY_FUNCTIONALITY, state);
}

/// A STANDBY runs nothing, and has the mode from its partner.
HostResult ChooseMode(Request& request) {
    const std::uint8_t mode = request.data.byte();
    if (!request.data.good() || redundancy().RedDeviceRoleIsSecondary())
        return LADDER_FAILED;
    pLadder->ChooseMode(mode == 0 ? RunMode::Stop : RunMode::Run);
    return acknowledge(request, LADDER_DONE);
}

HostResult DownloadConf(Request& request) {
    const auto identity = request.counted<std::uint8_t>();
    const auto inputs = request.counted<le16>();
    const auto outputs = request.counted<le16>();
    if (!request.data.good())
        return LADDER_FAILED;
    return acknowledge(request, pLadder->DownloadConf(request.link, identity, inputs, outputs));
}

HostResult DownloadProg(Request& request) {
    const std::uint8_t block = request.data.byte();
    const auto bytes = request.counted<std::uint8_t>();
    if (!request.data.good())
        return LADDER_FAILED;
    return acknowledge(request,
                       pLadder->DownloadProg(request.link, block,
                                             ByteReader(bytes).records<le16>(bytes.size() / 2)));
}

HostResult DownloadParam(Request& request) {
    const std::uint8_t block = request.data.byte();
    const auto indexes = request.counted<le16>();
    const auto values = request.data.records<le32>(indexes.size());
    if (!request.data.good())
        return LADDER_FAILED;
    return acknowledge(request, pLadder->DownloadParam(request.link, block, indexes, values));
}

HostResult DownloadTag(Request& request) {
    const std::uint8_t block = request.data.byte();
    const auto tags = request.counted<SWireTag>();
    if (!request.data.good())
        return LADDER_FAILED;
    return acknowledge(request, pLadder->DownloadTag(request.link, block, tags));
}

HostResult GeneralCommand(Request& request) {
    const std::uint8_t block = request.data.byte();
    const auto data = request.counted<std::uint8_t>();
    if (!request.data.good() || data.empty() || data[0] == 0)
        return LADDER_FAILED;
    return data[0] <= LAST_LADDER_COMMAND
               ? pLadder->GeneralCommand(request.link, request.client, block, data)
               : noReply(request);
}

// --- supervision ---------------------------------------------------------------------------------

/// The supervision's refusals are confirmations too, without status bytes.
HostResult confirm(const Request& request, HostResult result) {
    return OnDataChangeKT({.kind = REPLY_ACKNOWLEDGE, .client = request.client, .result = result},
                          {});
}

/// Answers with the records that `resolve` writes for the host's user.
template <typename Record, typename Resolve>
HostResult answerIds(const Request& request, FcpiReplyKind kind, std::size_t asked,
                     Resolve resolve) {
    const auto user = pFcpi->RegisterSupUser(request.link.host);
    if (!request.data.good() || asked > MOST_NAMES || !user)
        return LADDER_FAILED;
    std::array<std::uint8_t, MOST_NAMES * sizeof(Record)> room;
    ByteWriter records(room);
    resolve(*user, records);
    const auto count = static_cast<std::uint32_t>(records.size() / sizeof(Record));
    return OnDataChangeKT({.kind = kind,
                           .client = request.client,
                           .result = count ? LADDER_DONE : NOTHING_RESOLVED,
                           .count = count},
                          records.written());
}

HostResult tagIds(Request& request) {
    const auto names = request.counted<SupervisedName>();
    return answerIds<STagID2>(request, REPLY_TAG_IDS, names.size(), [&](auto user, auto& records) {
        for (const SupervisedName& name : names)
            if (const auto record = GetIDReq2_1131(name, user))
                records.put(*record);
    });
}

HostResult viewIds(Request& request) {
    const auto blockTag = request.data.take<blocks::BlockTag>();
    const auto views = request.counted<le16>();
    return answerIds<SViewTagID>(
        request, REPLY_VIEW_IDS, views.size(), [&](auto user, auto& records) {
            for (const std::uint16_t view : views)
                if (const auto record = GetViewIDReq_1131(blockTag, view, user))
                    records.put(*record);
        });
}

HostResult cyclicRead(Request& request) {
    const std::size_t count = request.data.take<le16>();
    const CyclicOperation operation{request.data.byte()};
    const auto ids = request.data.records<le16>(count);
    const auto user = pFcpi->RegisterSupUser(request.link.host);
    if (!request.data.good() || count > MOST_CYCLIC_IDS || !user)
        return LADDER_FAILED;
    return confirm(request, CyclicReadIDReq_1131(ids, operation, *user));
}

HostResult writeId(Request& request) {
    const std::uint16_t id = request.data.take<le16>();
    request.data.skip(1);
    const auto value = request.counted<std::uint8_t>();
    return request.data.good() ? confirm(request, WriteIDReq_1131(id, value)) : LADDER_FAILED;
}

/// `takeValue` reads what follows the ID and the element's index.
template <typename TakeValue>
HostResult writeElement(Request& request, TakeValue takeValue) {
    const std::uint16_t id = request.data.take<le16>();
    const std::uint16_t element = request.data.take<le16>();
    const auto value = takeValue();
    return request.data.good() ? confirm(request, WriteViewIDReq_1131(id, element, value))
                               : LADDER_FAILED;
}
HostResult writeViewBit(Request& request) {
    return writeElement(request, [&] { return request.data.bytes(1); });
}
HostResult writeView(Request& request) {
    return writeElement(request, [&] { return request.counted<std::uint8_t>(); });
}

// --- module --------------------------------------------------------------------------------------

HostResult Firmware_ResetReq(Request& request) {
    ResetRes(request.client);
    pFcpi->links.SendDPToEthernet();
    HrdwRunMonitor();
}

[[noreturn]] void Firmware_FactInitReq(std::uint32_t client, std::uint8_t subCode) {
    HrdwEraseNVRamSignature();
    CommandRes(client, subCode);
    pFcpi->links.SendDPToEthernet();
    RTOS_Sleep(TIME_FOR_LAST_REPLY_MS);
    HrdwShutdownNow();
}

HostResult monitorCommand(Request& request) {
    constexpr std::uint8_t FACTORY_INITIALISATION = 17;
    const std::uint8_t subCode = request.data.byte();
    if (subCode == FACTORY_INITIALISATION)
        Firmware_FactInitReq(request.client, subCode);
    return noReply(request);
}

HostResult echo(Request& request) {
    const auto bytes = request.counted<std::uint8_t>();
    return request.data.good() ? reply(request.client, REPLY_ACKNOWLEDGE, bytes) : LADDER_FAILED;
}

// --- table ---------------------------------------------------------------------------------------

struct Service {
    FcpiServiceCode code;
    HostResult (*serve)(Request& request);
    /// It names data of the project that runs, which is to be the last one committed.
    bool needsProject = false;
};

constexpr Service SERVICES[] = {
    {SERVICE_CHECK_FUNCTIONALITY, CheckFuncionality},
    {SERVICE_CHOOSE_MODE, ChooseMode},
    {SERVICE_DOWNLOAD_CONFIGURATION, DownloadConf},
    {SERVICE_DOWNLOAD_PROGRAM, DownloadProg},
    {SERVICE_DOWNLOAD_PARAMETERS, DownloadParam},
    {SERVICE_DOWNLOAD_TAGS, DownloadTag},
    {SERVICE_GENERAL_COMMAND, GeneralCommand},
    {SERVICE_FIRMWARE_RESET, Firmware_ResetReq},
    {SERVICE_MONITOR_COMMAND, monitorCommand},
    {SERVICE_END_OF_CLIENT, noReply},
    {SERVICE_ACCEPTED, noReply},
    {SERVICE_WRITE_ID, writeId, true},
    {SERVICE_CYCLIC_READ, cyclicRead, true},
    {SERVICE_VIEW_IDS, viewIds, true},
    {SERVICE_WRITE_VIEW, writeViewBit, true},
    {SERVICE_TAG_IDS, tagIds, true},
    {SERVICE_WRITE_VIEW_2, writeView, true},
    {SERVICE_ECHO, echo},
};

} // namespace

HostResult serveHost(std::uint16_t code, const HostLink& link, std::uint32_t client,
                     ByteReader data) {
    const auto* service = std::ranges::find(SERVICES, code, &Service::code);
    if (service == std::end(SERVICES) || !pLadder)
        return LADDER_FAILED;
    // Blocks can be downloaded for minutes. Meanwhile the host of tags that wait would name other
    // data than it means; all others go on with those that are served.
    if (service->needsProject && !pLadder->awaitActivation() && pLadder->staged.bringsTags() &&
        pLadder->staged.had(link))
        return LADDER_FAILED;
    Request request{link, client, data};
    return service->serve(request);
}
