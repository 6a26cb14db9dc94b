// The agreement between the stack and the function block shell, which owns the dictionaries.
//
// The stack stands below the shell. The shell connects itself once at every start with a record of
// functions, through which the stack hands over what hosts ask and publish; it answers through
// ObjectServer.h. Without a shell requests are refused and nothing is found.
#pragma once

#include <CommLib/Errors.h>
#include <HseOd/Smib.h>

#include <optional>

namespace hse {

enum class FmsObject : std::uint8_t {
    Null = 0,
    Domain = 2,
    ProgramInvocation = 3,
    Event = 4,
    DataType = 5,
    Structure = 6,
    SimpleVariable = 7,
    Array = 8,
    Record = 9,
    VariableList = 10,
};

enum class OdService : std::uint8_t {
    Read,
    Write,
    GetOd,
    Acknowledge, ///< of an event notification
    InitiateDownload,
    DownloadSegment,
    TerminateDownload,
};

/// A host's confirmed request. Index and subindex are as it sent them.
struct OdRequest {
    OdService service;
    std::uint32_t invokeId = 0; ///< the object server's own; the answer names it
    Vfd vfd = MANAGEMENT_VFD;
    std::uint32_t index = 0;
    std::uint32_t subindex = 0;    ///< 0: the whole object
    std::uint32_t eventNumber = 0; ///< that an Acknowledge confirms
    bool longForm = false;         ///< Get OD
    bool andFollowing = false;     ///< Get OD: the objects behind the index too
    bool moreFollows = false;      ///< Download Segment
    Bytes data = {};               ///< to write, or the segment
};

/// Why the shell refuses a request.
constexpr SCommonError refusal(std::uint8_t errorClass, std::uint8_t errorCode,
                               std::uint8_t additionalCode = 0, std::string_view text = "") {
    return {errorClass, errorCode, additionalCode, padded<16>(text)};
}

/// The most descriptions in one answer to Get OD.
inline constexpr std::size_t DESCRIPTION_SLOTS = 5;

/// An object description in the H1 form, from its OD index on.
using SFmsDataPtr = Bytes;

/// A published value on its way out of the shell or into it.
struct SInfoReport {
    std::uint32_t vcr;   ///< OD index
    std::uint32_t index; ///< OD index of the value in its publisher
    Bytes data;
};

struct SEventNotificationReq {
    std::uint32_t vcr;   ///< OD index
    std::uint32_t index; ///< OD index of the alert object
    std::uint32_t eventNumber;
    Bytes data;
};

/// The function block shell. Every member must be set. Spans are valid during the call only.
struct ShellSide {
    /// Queues a request for "OdTask", which answers it. False: there is no room, no answer comes.
    bool (*OdLocalReq)(const OdRequest& request);
    /// Queues a received value for the blocks; false when it is refused.
    bool (*HseFbapInformationReportInd)(const SInfoReport& report);
    /// The ms after which a subscriber VCR (by OD index) counts as silent; 0 when no link says.
    std::uint32_t (*HseH1GetSubscriptionTimeout)(std::uint32_t vcr);
    /// The OD index of the block with that tag, or with `member` not 0 of its parameter with that
    /// identifier in the device description.
    std::optional<std::uint16_t> (*findTag)(const Tag& tag, std::uint32_t member);
    /// Sets the application time, in 1/32 ms since 1972.
    void (*FbsTimeSync)(std::uint64_t time);
    /// The shell's parts of InitializeHseSmib and InitializeHseNmib.
    void (*initializeSchedules)(Restore kind);
    void (*initializeBridge)(Restore kind);
};
/// The shell as it connected itself by assigning this.
extern ShellSide shellSide;

} // namespace hse
