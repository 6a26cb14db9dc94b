// An HSE message as it travels: a header of 12 bytes, the parameters, and a trailer whose fields
// are present as the header's options say. One datagram may carry several messages.
//
// Needs no kernel: host tools use it too.
#pragma once

#include <Platform/Records.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

namespace hse {

using Bytes = std::span<const std::uint8_t>;

/// The bytes of a record.
template <typename Record>
Bytes bytesOf(const Record& record) {
    static_assert(std::is_trivially_copyable_v<Record> && alignof(Record) == 1);
    return memoryOf(record);
}

/// The record that the bytes are; none when they are more or fewer.
template <typename Record>
std::optional<Record> recordOf(Bytes bytes) {
    ByteReader in(bytes);
    const auto record = in.take<Record>();
    return in.done() ? std::optional(record) : std::nullopt;
}

// --- names and addresses -------------------------------------------------------------------------

/// The text, filled up with blanks or cut.
template <std::size_t Size>
constexpr std::array<char, Size> padded(std::string_view text) {
    std::array<char, Size> field;
    field.fill(' ');
    std::copy_n(text.begin(), std::min(Size, text.size()), field.begin());
    return field;
}

using Tag = std::array<char, 32>; ///< a tag or a device identifier
inline constexpr Tag BLANK_TAG = padded<32>("");

/// An address field: an IPv4 address behind twelve zeros.
struct IpField {
    std::array<std::uint8_t, 12> high;
    be32 ipv4;

    bool operator==(const IpField&) const = default;
};
static_assert(sizeof(IpField) == 16);

constexpr IpField Convert_IP4_To_IP6(std::uint32_t ipv4) {
    return {{}, ipv4};
}

constexpr bool isGroup(std::uint32_t ipv4) {
    return ipv4 >> 28 == 0xE;
}

inline constexpr std::uint16_t ANNUNCIATION_PORT = 1089;
inline constexpr std::uint16_t FMS_PORT = 1090;
inline constexpr std::uint16_t SM_PORT = 1091;
inline constexpr std::uint16_t LAN_REDUNDANCY_PORT = 3622; ///< unless another one is assigned

// --- services ------------------------------------------------------------------------------------

/// Bytes 2 and 3 of the header as one word: protocol, message type, confirmed flag and service id.
/// These are the requests; `withType` makes the answers.
enum ServiceWord : std::uint16_t {
    FDA_OPEN_SESSION = 0x0481,
    FDA_IDLE = 0x0483,

    SM_FIND_TAG_QUERY = 0x0801,
    SM_FIND_TAG_REPLY = 0x0802,
    SM_DEVICE_ANNUNCIATION = 0x0810,
    SM_IDENTIFY = 0x0883,
    SM_CLEAR_ADDRESS = 0x088C,
    SM_SET_ASSIGNMENT_INFO = 0x088E,
    SM_CLEAR_ASSIGNMENT_INFO = 0x088F,
    SM_AUD_IDENTIFY = 0x0898, ///< an Identify that is answered between the steady states

    FMS_INFORMATION_REPORT = 0x0C00,
    FMS_EVENT_NOTIFICATION = 0x0C02,
    FMS_INFORMATION_REPORT_WITH_SUBINDEX = 0x0C10,
    FMS_INFORMATION_REPORT_ON_CHANGE = 0x0C11,
    FMS_INFORMATION_REPORT_ON_CHANGE_WITH_SUBINDEX = 0x0C12,
    FMS_ABORT = 0x0C70,
    FMS_IDENTIFY = 0x0C81,
    FMS_READ = 0x0C82,
    FMS_WRITE = 0x0C83,
    FMS_GET_OD = 0x0C84,
    FMS_INITIATE_DOWNLOAD_SEQUENCE = 0x0C89,
    FMS_DOWNLOAD_SEGMENT = 0x0C8A,
    FMS_TERMINATE_DOWNLOAD_SEQUENCE = 0x0C8B,
    FMS_REQUEST_DOMAIN_DOWNLOAD = 0x0C8F,
    FMS_ACKNOWLEDGE_EVENT_NOTIFICATION = 0x0C99,
    FMS_GENERIC_INITIATE_DOWNLOAD = 0x0C9F,
    FMS_GENERIC_DOWNLOAD_SEGMENT = 0x0CA0,
    FMS_GENERIC_TERMINATE_DOWNLOAD = 0x0CA1,
    FMS_READ_WITH_SUBINDEX = 0x0CD2,
    FMS_WRITE_WITH_SUBINDEX = 0x0CD3,
    FMS_INITIATE = 0x0CE0,

    LAN_DIAGNOSTIC_MESSAGE = 0x1001,
    LAN_GET_INFORMATION = 0x1081,
    LAN_PUT_INFORMATION = 0x1082,
    LAN_GET_STATISTICS = 0x1083,
};

enum class Protocol : std::uint8_t { Fda = 4, Sm = 8, Fms = 12, LanRedundancy = 16 };
enum class MessageType : std::uint8_t { Request = 0, Response = 1, Error = 2 };

inline constexpr std::uint16_t CONFIRMED = 0x0080;

constexpr std::uint16_t withType(std::uint16_t service, MessageType type) {
    return static_cast<std::uint16_t>((service & 0xFCFF) | static_cast<unsigned>(type) << 8);
}

/// Whether the request changes the device.
constexpr bool IsUpdateService(std::uint16_t service) {
    return service == FMS_WRITE || service == FMS_WRITE_WITH_SUBINDEX ||
           (service >= FMS_INITIATE_DOWNLOAD_SEQUENCE &&
            service <= FMS_TERMINATE_DOWNLOAD_SEQUENCE) ||
           service == FMS_REQUEST_DOMAIN_DOWNLOAD ||
           (service >= FMS_GENERIC_INITIATE_DOWNLOAD && service <= FMS_GENERIC_TERMINATE_DOWNLOAD);
}

constexpr bool isInformationReport(std::uint16_t service) {
    return service == FMS_INFORMATION_REPORT ||
           (service >= FMS_INFORMATION_REPORT_WITH_SUBINDEX &&
            service <= FMS_INFORMATION_REPORT_ON_CHANGE_WITH_SUBINDEX);
}

// --- header and trailer --------------------------------------------------------------------------

inline constexpr std::uint8_t HSE_VERSION = 1;
inline constexpr std::size_t MAX_MESSAGE_LENGTH = 1460;

/// The option bits: which fields the trailer has.
enum Option : std::uint8_t {
    WITH_MESSAGE_NUMBER = 0x80,
    WITH_INVOKE_ID = 0x40,
    WITH_TIME_STAMP = 0x20,
    WITH_EXTENDED_CONTROL = 0x08,
};

struct SMsgHeader {
    std::uint8_t version = HSE_VERSION;
    std::uint8_t options = 0;
    be16 service = 0;
    be32 fdaAddress = 0;
    be32 length = 0; ///< of the whole message

    constexpr Protocol protocol() const { return static_cast<Protocol>(service >> 8 & 0xFC); }
    constexpr MessageType type() const { return static_cast<MessageType>(service >> 8 & 0x03); }
    constexpr bool confirmed() const { return (service & CONFIRMED) != 0; }
    constexpr std::uint8_t serviceId() const { return service & 0x7F; }
    /// Only these are ever answered; errors in answer to errors would never end.
    constexpr bool isConfirmedRequest() const {
        return confirmed() && type() == MessageType::Request;
    }
};
static_assert(sizeof(SMsgHeader) == 12);

/// All fields that a trailer can have; those that a message lacks are 0.
struct SMsgTrailer {
    be32 messageNumber = 0;
    be32 invokeId = 0;
    be64 timeStamp = 0;
    be32 extendedControl = 0;
};
static_assert(sizeof(SMsgTrailer) == 20);

/// Calls `visit` with each field that the options name, in the order of the wire.
template <typename Trailer, typename Visit>
constexpr void forEachField(Trailer& trailer, std::uint8_t options, Visit visit) {
    if (options & WITH_MESSAGE_NUMBER)
        visit(trailer.messageNumber);
    if (options & WITH_INVOKE_ID)
        visit(trailer.invokeId);
    if (options & WITH_TIME_STAMP)
        visit(trailer.timeStamp);
    if (options & WITH_EXTENDED_CONTROL)
        visit(trailer.extendedControl);
}

constexpr std::size_t trailerLength(std::uint8_t options) {
    std::size_t length = 0;
    const SMsgTrailer trailer;
    forEachField(trailer, options, [&](const auto& field) { length += sizeof field; });
    return length;
}

/// A message in its three parts. The parameters stay where they are.
struct Pdu {
    SMsgHeader header;
    Bytes params;
    SMsgTrailer trailer;
};

inline void takeTrailer(ByteReader& in, Pdu& pdu) {
    forEachField(pdu.trailer, pdu.header.options,
                 [&]<typename Field>(Field& field) { field = in.take<Field>(); });
}

/// Takes the next message of a datagram. One whose length cannot be makes the reader not good.
inline Pdu takePdu(ByteReader& in) {
    Pdu pdu{.header = in.take<SMsgHeader>()};
    // A length below that of header and trailer wraps, and no reader has so much.
    pdu.params =
        in.bytes(pdu.header.length - sizeof pdu.header - trailerLength(pdu.header.options));
    takeTrailer(in, pdu);
    return pdu;
}

/// Appends a message, with the length that its parts give it.
inline void putPdu(ByteWriter& out, Pdu pdu) {
    pdu.header.length = static_cast<std::uint32_t>(sizeof pdu.header + pdu.params.size() +
                                                   trailerLength(pdu.header.options));
    out.put(pdu.header).bytes(pdu.params);
    forEachField(pdu.trailer, pdu.header.options, [&](const auto& field) { out.put(field); });
}

} // namespace hse
