// What the module and the configuration tool say to each other: codes and records of the host link.
//
// Every field on the link is little-endian; host addresses are the four bytes of the IPv4 address.
// The tables that act on the codes stand with their services; a code without an entry there is one
// that the module does not serve.
#pragma once

#include <Platform/Records.h>

#include <array>
#include <cstdint>
#include <span>

// --- the heads of datagrams, frames and replies --------------------------------------------------

using HostAddress = std::array<std::uint8_t, 4>;

/// A host's link: the next one that it gets has another number.
struct HostLink {
    HostAddress host;
    std::uint16_t number;
    bool operator==(const HostLink&) const = default;
};

/// Every datagram begins with this, and most are no more.
struct HostDatagram {
    std::uint8_t zero = 0;
    le16 code;
    std::uint8_t one = 1;
};
static_assert(sizeof(HostDatagram) == 4);

/// What the module tells of itself when it is asked, and every two seconds to its hosts.
struct HostIdentityRecord {
    HostDatagram head;
    le32 serialNumber;
    le16 hardware; ///< product code of the interface that the host reaches
    le32 firmwareDate;
    le32 monitorDate;
    std::uint8_t runningProgram;
    char firmwareVersion[16]; ///< padded with blanks
    char monitorVersion[16];
    le32 partnerSerialNumber;
};
static_assert(sizeof(HostIdentityRecord) == 55);

/// The head of every frame of a host's TCP link. Its data follow, and the CRC-32 of all that if the
/// head says so. A message of more data than one frame takes goes in several.
struct FcpiFrame {
    le16 length;         ///< of the whole frame
    le16 link;           ///< 0 on the wire
    HostAddress host;    ///< whom a reply is for; unused in a request
    le32 handle;         ///< the host's name for the request; the reply repeats its low 16 bits
    std::uint8_t number; ///< counts the frames of a message from 0; with FRAMES_FOLLOW if more come
    le16 service;        ///< FcpiServiceCode, 1 in a reply
    std::uint8_t hasCrc;
};
static_assert(sizeof(FcpiFrame) == 16);

/// How a request has ended.
enum class HostResult : std::uint32_t {
    LADDER_DONE = 0,
    LADDER_FAILED = 0x80004005,
    ID_NOT_ALLOCATED = 0x80048018, ///< or its tag is of an earlier download
    ID_NOT_WRITABLE = 0x80048021,  ///< or no ID at all
    NOTHING_RESOLVED = 0x8004802C, ///< such a reply is not sent
};
using enum HostResult;

/// The head of every reply; its data follow.
struct SVRHEADER {
    le32 length; ///< of head and data
    le32 kind;   ///< FcpiReplyKind
    le32 client; ///< key of the request, which finds the host that asked; it sees the low 16 bits
    records::Field<HostResult, std::endian::little> result;
    std::uint8_t flag;
    le32 count; ///< records in the data
};
static_assert(sizeof(SVRHEADER) == 21);

/// Sends a reply to the host that asked. Fails when it cannot be queued. The length in the head is
/// set from the data. Callable from every thread.
HostResult OnDataChangeKT(const SVRHEADER& head, std::span<const std::uint8_t> data);

namespace ladder {

// --- ports, limits and codes ---------------------------------------------------------------------

inline constexpr std::uint16_t HOST_DISCOVERY_PORT = 4987; ///< UDP, of the module and of the hosts
inline constexpr std::uint16_t HOST_LINK_PORT = 4988;      ///< TCP, of the hosts

inline constexpr HostAddress EVERY_HOST{}; ///< whoever is connected

/// What a datagram of the host discovery is.
enum HostDiscoveryCode : std::uint16_t {
    HOST_IDENTIFY = 1000,
    HOST_CONNECT = 1003,
    HOST_KEEP_ALIVE = 1004,
    MODULE_STARTED = 1005,
    MODULE_ANNUNCIATION = 1006,
    MODULE_IDENTITY = 1007,
};

inline constexpr std::uint8_t FRAMES_FOLLOW = 0x80; ///< in a frame's number
inline constexpr std::size_t LONGEST_FRAME = 1024;
inline constexpr std::size_t LONGEST_MESSAGE = 3072; ///< all data and one head

/// Services that a host asks for, in the frames of its TCP link.
enum FcpiServiceCode : std::uint16_t {
    SERVICE_CHECK_FUNCTIONALITY = 1801,
    SERVICE_CHOOSE_MODE = 1802,
    SERVICE_DOWNLOAD_CONFIGURATION = 1803, ///< opens a download session
    SERVICE_DOWNLOAD_PROGRAM = 1804,
    SERVICE_DOWNLOAD_PARAMETERS = 1805,
    SERVICE_DOWNLOAD_TAGS = 1806,
    SERVICE_GENERAL_COMMAND = 1807,
    SERVICE_FIRMWARE_RESET = 5004,
    SERVICE_MONITOR_COMMAND = 5013,
    SERVICE_END_OF_CLIENT = 11000,
    SERVICE_ACCEPTED = 11001,
    SERVICE_WRITE_ID = 11002,
    SERVICE_CYCLIC_READ = 11003,
    SERVICE_VIEW_IDS = 11006,
    SERVICE_WRITE_VIEW = 11007,
    SERVICE_TAG_IDS = 11008,
    SERVICE_WRITE_VIEW_2 = 11009,
    SERVICE_ECHO = 65000,
};

/// The first byte of a general command.
enum LadderCommandCode : std::uint8_t {
    COMMAND_SCAN_TIME = 1,
    COMMAND_ANALOG_MODULES = 2,
    COMMAND_FLOAT_VALUES = 3,
    COMMAND_PROJECT_IMAGE = 4,
    COMMAND_PROJECT_IMAGE_SIZE = 5,
    COMMAND_PROJECT_IMAGE_READ = 6,
    COMMAND_IO_COUNTS = 7,
    COMMAND_DIGITAL_LOCATORS = 8,
    COMMAND_KEEP_LD = 9,
    COMMAND_KEEP_FD = 10,
    COMMAND_ANALOG_LOCATORS = 11,
    COMMAND_KEEP_B = 12,
    COMMAND_KEEP_POINTS = 13,
    COMMAND_SAVE_MODES = 14,
    COMMAND_COMMIT = 15,
    COMMAND_READ_STAMP = 16,
    COMMAND_TEMPERATURE_MODULES = 17,
    COMMAND_PULSE_MODULES = 18,
    COMMAND_MODULE_IDS = 19,
    COMMAND_READ_IDENTITY = 20,
    COMMAND_INTERNAL_BOOLS = 21,
    COMMAND_MODBUS_DI = 22,
    COMMAND_MODBUS_DO = 23,
    COMMAND_MODBUS_AI = 24,
    COMMAND_MODBUS_AO = 25,
    COMMAND_COUNT_LS = 26,
    COMMAND_READ_LS = 27,
    COMMAND_COUNT_FS = 28,
    COMMAND_READ_FS = 29,
    COMMAND_WRITE_HOST_WORDS = 30,
    COMMAND_READ_HOST_WORDS = 31,
    COMMAND_TIMES = 32,
    COMMAND_FREEZE_INPUTS = 33,
    COMMAND_FREEZE_OUTPUTS = 34,
    COMMAND_SAVE_MODE = 35,
    COMMAND_FORCE_MODE = 36,
    COMMAND_READ_MODES = 37,
    COMMAND_RESET_MODULES = 38,
    COMMAND_ONLINE_EDITION = 39,
    COMMAND_COMMIT_EDITION = 40,
    COMMAND_REVERT_EDITION = 41,
    COMMAND_COUNT_FUNCTION_BOOLS = 42,
    COMMAND_READ_FUNCTION_BOOLS = 43,
    COMMAND_READ_MODULE_IDS = 44,
    COMMAND_RETENTIVE_BOOLS = 45,
    COMMAND_BLOCK_TAG = 46,
    COMMAND_MODBUS_SETTINGS = 47,
    COMMAND_READ_48 = 48,
    COMMAND_MODULE_ERRORS = 49,
    COMMAND_REMOTE_ANALOG_OUT = 52,
    COMMAND_REMOTE_ANALOG_IN = 53,
    COMMAND_READ_RACK_KIND = 54,
    COMMAND_TYPE_OF_RACK = 55,
    COMMAND_HART_OUT = 56,
    COMMAND_HART_IN = 57,
    COMMAND_REMOTE_SAVE_MODES = 58,
    COMMAND_READ_59 = 59,
    COMMAND_FORCE_FAIL = 60,
    // The module's own. Earlier ones acknowledge them and do nothing.
    COMMAND_READ_SLOTS = 167,
    COMMAND_SEPARATE_LINK = 166, ///< its host will go on over no other
    COMMAND_READ_PAIR = 168,
    COMMAND_USED_VALUES = 169,
    COMMAND_READ_DOWNLOAD = 170,
    LAST_LADDER_COMMAND = 170,
};

/// Whose download keeps the others out.
enum class DownloadState : std::uint8_t {
    None,
    Arriving,  ///< the host's that has begun it
    Committed, ///< thread "Ladder"'s: the next scan activates
};
struct DownloadUnderWay {
    DownloadState state;
    HostAddress host;
};
static_assert(sizeof(DownloadUnderWay) == 5);
/// Behind it: whether the program runs and the scan has still to take its modules into use.
enum class ModuleUse : std::uint8_t { Now, Soon };

/// The module's part in its pair.
struct PairState {
    std::uint8_t role;       ///< 2 ACTIVE, 1 STANDBY, 0 none yet
    std::uint8_t syncStatus; ///< a redund::RedSyncStatus
};

/// What stands in a slot: the identification of its module, 0 without one, and the IOType that the
/// function blocks have declared. All slots are told, by rack x 4 + slot.
struct SlotRecord {
    std::uint8_t identification, blocksType;
};

/// Of each block but the last of a list of locators.
inline constexpr std::size_t LOCATOR_BLOCK_BYTES = 949;

/// What a reply is.
enum FcpiReplyKind : std::uint32_t {
    REPLY_ACKNOWLEDGE = 6,
    REPLY_PUBLICATION = 14,
    REPLY_VIEW_IDS = 37,
    REPLY_TAG_IDS = 38,
    REPLY_FUNCTIONALITY = 5500,
    REPLY_RESET = 5007,
    REPLY_MONITOR_COMMAND = 5015,
    REPLY_SCAN_TIME = 5501,
    REPLY_PROJECT_IMAGE = 5502,
    REPLY_STAMP = 5503,
    REPLY_IDENTITY = 5504,
    REPLY_LS = 5505,
    REPLY_FS = 5506,
    REPLY_HOST_WORDS = 5507,
    REPLY_MODES = 5508,
    REPLY_FUNCTION_BOOLS = 5509,
    REPLY_MODULE_IDS = 5510,
    REPLY_48 = 5513,
    REPLY_MODULE_ERRORS = 5514,
    REPLY_RACK_KIND = 5517,
    REPLY_59 = 5518,
};

// --- supervision by ID ---------------------------------------------------------------------------

enum CyclicOperation : std::uint8_t { CYCLIC_STOP = 0, CYCLIC_START = 1, CYCLIC_RELEASE = 2 };

inline constexpr std::size_t MOST_NAMES = 6; ///< or views, in a request
inline constexpr std::size_t MOST_CYCLIC_IDS = 241;

/// A name that a host asks an ID for: the flexible block's tag, a middle part and the tag's name,
/// with a "." behind each part that is not full, and padded with blanks.
struct SupervisedName {
    le16 length = 64;
    std::array<char, 64> text;
    le16 zero = 0; ///< otherwise the name is passed over
};

struct STagID2 {
    SupervisedName name;
    le16 id;
    le16 objectCode = 7;
    le16 dataType; ///< FF: Boolean, Integer32 or Floating Point
    std::uint8_t size;
    le32 zero = 0;
};
static_assert(sizeof(SupervisedName) == 68 && sizeof(STagID2) == 79);

struct SViewTagID {
    le16 length = 32;
    std::array<char, 32> blockTag;
    le16 view;
    le16 id;
    std::uint8_t one = 1;
};
static_assert(sizeof(SViewTagID) == 39);

/// Begins a publication's data, and counts as one of its records.
struct PublicationHead {
    le16 kind = 0x8002;
    le16 zero = 0;
    le16 one = 1;
    std::uint8_t role; ///< of the module in its pair
};
static_assert(sizeof(PublicationHead) == 7);

/// Each further record. The supervision hands it to the configuration service behind a le16 with a
/// bit for each user that reads it.
struct PublishedValue {
    le16 id;
    le16 zero = 0;
    le16 size; ///< of the value that follows
};

} // namespace ladder
