// One row for each service code. Its function reads the message's data, which cannot pass their
// end, and calls the engine.

#include "hostlink/HostServices.h"

#include <1131/ConfigurationService.h>
#include <1131/LadderHW.h>
#include <Platform/Hardware.h>
#include <Platform/NvRam.h>
#include <Platform/Rtos.h>

#include <algorithm>

namespace {

constexpr std::size_t MOST_RECORDS = 1024; ///< in one field
constexpr std::uint32_t TIME_FOR_LAST_REPLY_MS = 1000;

struct Request {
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

std::uint32_t reply(std::uint32_t client, FcpiReplyKind kind, std::span<const std::uint8_t> data) {
    return OnDataChangeKT({.kind = kind, .client = client, .count = 1}, data);
}

std::uint32_t noReply(Request& request) {
    pFcpi->DeleteDrvClient(request.client);
    return LADDER_DONE;
}

/// Answers a request that the engine has done or refused.
std::uint32_t acknowledge(const Request& request, std::uint32_t result) {
    return result == LADDER_DONE
               ? OnDataChangeKT({.kind = REPLY_ACKNOWLEDGE, .client = request.client}, {})
               : result;
}

// --- engine --------------------------------------------------------------------------------------

std::uint32_t CheckFuncionality(Request& request) {
    const std::uint8_t state[] = {0, static_cast<std::uint8_t>(pLadder->CheckRun())};
    return reply(request.client, REPLY_FUNCTIONALITY, state);
}

std::uint32_t ChooseMode(Request& request) {
    const std::uint8_t mode = request.data.byte();
    if (!request.data.good())
        return LADDER_FAILED;
    pLadder->ChooseMode(mode);
    return acknowledge(request, LADDER_DONE);
}

std::uint32_t DownloadConf(Request& request) {
    const auto identity = request.counted<std::uint8_t>();
    const auto inputs = request.counted<le16>();
    const auto outputs = request.counted<le16>();
    if (!request.data.good())
        return LADDER_FAILED;
    return acknowledge(request, pLadder->DownloadConf(identity, inputs, outputs));
}

std::uint32_t DownloadProg(Request& request) {
    const std::uint8_t block = request.data.byte();
    const auto bytes = request.counted<std::uint8_t>();
    if (!request.data.good())
        return LADDER_FAILED;
    return acknowledge(
        request, pLadder->DownloadProg(block, ByteReader(bytes).records<le16>(bytes.size() / 2)));
}

std::uint32_t DownloadParam(Request& request) {
    const std::uint8_t block = request.data.byte();
    const auto indexes = request.counted<le16>();
    const auto values = request.data.records<le32>(indexes.size());
    if (!request.data.good())
        return LADDER_FAILED;
    return acknowledge(request, pLadder->DownloadParam(block, indexes, values));
}

std::uint32_t DownloadTag(Request& request) {
    const std::uint8_t block = request.data.byte();
    const auto tags = request.counted<SWireTag>();
    if (!request.data.good())
        return LADDER_FAILED;
    return acknowledge(request, pLadder->DownloadTag(block, tags));
}

std::uint32_t GeneralCommand(Request& request) {
    const std::uint8_t block = request.data.byte();
    const auto data = request.counted<std::uint8_t>();
    if (!request.data.good() || data.empty() || data[0] == 0)
        return LADDER_FAILED;
    return data[0] <= LAST_LADDER_COMMAND ? pLadder->GeneralCommand(request.client, block, data)
                                          : noReply(request);
}

// --- module --------------------------------------------------------------------------------------

std::uint32_t Firmware_ResetReq(Request& request) {
    ResetRes(request.client, 0);
    pFcpi->links.SendDPToEthernet();
    HrdwRunMonitor();
}

[[noreturn]] void Firmware_FactInitReq(std::uint32_t client, std::uint8_t subCode) {
    HrdwEraseNVRamSignature();
    CommandRes(client, 0, subCode, {});
    pFcpi->links.SendDPToEthernet();
    RTOS_Sleep(TIME_FOR_LAST_REPLY_MS);
    HrdwShutdownNow();
}

std::uint32_t monitorCommand(Request& request) {
    constexpr std::uint8_t FACTORY_INITIALISATION = 17;
    const std::uint8_t subCode = request.data.byte();
    if (subCode == FACTORY_INITIALISATION)
        Firmware_FactInitReq(request.client, subCode);
    return noReply(request);
}

std::uint32_t echo(Request& request) {
    const auto bytes = request.counted<std::uint8_t>();
    return request.data.good() ? reply(request.client, REPLY_ACKNOWLEDGE, bytes) : LADDER_FAILED;
}

// --- table ---------------------------------------------------------------------------------------

struct Service {
    FcpiServiceCode code;
    std::uint32_t (*serve)(Request& request);
};

// The supervision by ID has codes from SERVICE_WRITE_ID to SERVICE_WRITE_VIEW_2.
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
    {SERVICE_ECHO, echo},
};

} // namespace

std::uint32_t serveHost(std::uint16_t code, std::uint32_t client, ByteReader data) {
    const auto* service = std::ranges::find(SERVICES, code, &Service::code);
    if (service == std::end(SERVICES) || !pLadder)
        return LADDER_FAILED;
    Request request{client, data};
    return service->serve(request);
}
