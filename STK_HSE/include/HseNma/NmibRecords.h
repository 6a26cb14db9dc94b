// The records of network management, as hosts read and write them, as the persistency file holds
// them and as a partner mirrors them.
//
// Needs no kernel: host tools use it too.
#pragma once

#include <CommLib/Wire.h>

#include <cstddef>

namespace hse {

inline constexpr std::uint32_t OD_NM_CHARACTERISTICS = 600;

/// Where a list stands in the dictionary: its header, and its entries behind it.
struct NmibList {
    std::uint32_t header;
    std::uint32_t capacity;

    constexpr std::uint32_t first() const { return header + 1; }
    constexpr std::uint32_t last() const { return header + capacity; }
    constexpr bool hasEntry(std::uint32_t odIndex) const {
        return odIndex >= first() && odIndex <= last();
    }
};
inline constexpr NmibList CONFIGURED_SESSIONS{700, 63};
inline constexpr NmibList AUTOMATIC_SESSIONS{900, 5};
inline constexpr NmibList SESSION_STATISTICS{1100, 0};
inline constexpr NmibList CONFIGURED_VCRS{1300, 193};
inline constexpr NmibList AUTOMATIC_VCRS{1500, 6};
inline constexpr NmibList VCR_STATISTICS{1700, 0};

enum class SessionKind : std::uint8_t {
    Unconfigured = 0,
    Client = 1,
    Publisher = 2,
    ReportSink = 3,
    ReportSource = 4,
    Server = 5,
    Subscriber = 6,
};

/// Of a session or a VCR. Its list counts an Unused or Closed entry as free.
enum class EntryState : std::uint8_t {
    Unused = 0,
    Closed = 1,
    Responding = 3, ///< a server session that answers its Open Session
    Open = 4,
    Reserved = 84, ///< a server VCR whose abort is on its way
};

enum class SessionTransport : std::uint8_t { None = 0, Tcp = 1, Udp = 2 };

/// The only value of a session's fixed word that Open Session accepts.
inline constexpr std::uint32_t FIXED_SESSION_WORD = 200;

/// The kinds with H1 in their names serve a linking device.
enum class VcrKind : std::uint32_t {
    Unconfigured = 0,
    H1Client = 1,
    H1Publisher = 2,
    H1ReportSink = 3,
    H1ReportSource = 4,
    H1Server = 5,
    H1Subscriber = 6,
    H1Nma = 7,
    LocalClient = 8,
    LocalPublisher = 9,
    LocalServer = 10,
    LocalSubscriber = 11,
    ReportSink = 12,
    LocalReportSource = 13,
};

/// What an Initiate's FDA address names.
enum class ConnectOption : std::uint8_t { VfdReference = 1, NmaVfd = 2, VfdOrdinal = 3 };

/// The value of a list's header.
struct ListRecord {
    be16 majorRevision = 0;     ///< counts how often the list was cleared
    be16 minorRevision = 0;     ///< counts the changes of entries since
    be32 firstConfigured = 0;   ///< OD index; 0: none
    be32 firstUnconfigured = 0; ///< OD index; 0: the list is full
    be32 capacity = 0;
    be32 configured = 0; ///< a host clears the list by writing 0
};
static_assert(sizeof(ListRecord) == 20);

/// The parameters of Open Session and of its answer.
struct OpenSessionParameters {
    be32 session = 0; ///< in the answer the session's OD index
    be32 maxBufferSize = 0;
    be32 fixedWord = FIXED_SESSION_WORD;
    std::uint8_t reserved = 0;
    std::uint8_t configurationUse = 0; ///< 1: the host wants to be the configurator
    be16 inactivityCloseTime = 0;      ///< s
    be32 transmitDelay = 0;            ///< ms
    Tag pdTag = BLANK_TAG;
};
static_assert(sizeof(OpenSessionParameters) == 52);

struct InitiateParameters {
    ConnectOption connectOption{};
    std::array<std::uint8_t, 3> zero{};
    be32 unused = 0;
    Tag pdTag = BLANK_TAG;
};
static_assert(sizeof(InitiateParameters) == 40);

/// An entry of a session list. The defaults are those of an unconfigured one.
struct SSessionEpEntry {
    Tag peerPdTag = BLANK_TAG;
    IpField localAddress{};
    IpField remoteAddress{}; ///< of a receiving session: the group that it hears
    SessionKind kind = SessionKind::Unconfigured;
    std::uint8_t options = 0; ///< which trailer fields its messages have
    EntryState state = EntryState::Closed;
    SessionTransport transport = SessionTransport::None;
    std::uint8_t configurationUse = 0; ///< 1: the configurator's session
    std::uint8_t reserved = 0;
    be16 remotePort = 0;
    be32 maxBufferSize = 0;       ///< bytes of a datagram
    be32 transmitDelay = 0;       ///< ms that a message may wait for others; 0: none
    be32 inactivityCloseTime = 0; ///< s
    be32 fixedWord = 0;
    be32 statisticsIndex = 0;
};
static_assert(sizeof(SSessionEpEntry) == 92 && offsetof(SSessionEpEntry, kind) == 64 &&
              offsetof(SSessionEpEntry, maxBufferSize) == 72);

/// An entry of a VCR list.
struct SHseVcrEntry {
    records::Field<VcrKind, std::endian::big> VcrType = VcrKind::Unconfigured;
    be32 FdaAddress = 0;          ///< that its messages carry
    be32 RelatedSession = 0;      ///< OD index
    be32 VcrUserId = 0;           ///< the reference of the VFD that it serves
    IpField RemoteAddress{};      ///< of a receiving VCR: it hears this sender's subnet
    be32 PublishMode = 0;         ///< not 0: publications are marked as sent on change
    be32 InactivityCloseTime = 0; ///< s; the session's
    be32 StatisticsIndex = 0;
};
static_assert(sizeof(SHseVcrEntry) == 44 && offsetof(SHseVcrEntry, PublishMode) == 32);

/// The NM characteristics, with their defaults.
struct SNmCharacteristics {
    be32 nmibRevision = 0;
    std::uint8_t messageVersion = 1;
    std::uint8_t fmsOverTcp = 0;
    std::uint8_t options = 0xE0;
    std::uint8_t refreshRate = 0;
    IpField subnetMask = Convert_IP4_To_IP6(0xFFFFFF00); ///< for the senders that a VCR hears
    be64 features = 0x803C9480;
    be32 guardBand = 5;
    be32 element9 = 0;
    be32 maxOutstanding = 50; ///< confirmed requests of a session that wait for their answers
    std::uint8_t element11 = 2;
    std::uint8_t element12 = 2;
    std::uint8_t element13 = 0;
    std::uint8_t element14 = 0;
};
static_assert(sizeof(SNmCharacteristics) == 48 && offsetof(SNmCharacteristics, guardBand) == 32);

/// The parameters of an FMS Abort.
struct SAbortReq {
    std::array<char, 16> detail{};
    std::uint8_t identifier = 0;
    std::uint8_t reason = 0;
    be16 reserved = 0;
};
static_assert(sizeof(SAbortReq) == 20);

} // namespace hse
