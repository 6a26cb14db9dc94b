// The parameters of the system management services.
//
// Needs no kernel: host tools use it too.
#pragma once

#include <CommLib/Wire.h>

namespace hse {

inline constexpr std::uint32_t SMK_FDA_ADDRESS = 2;
inline constexpr std::uint32_t SM_GROUP_FDA_ADDRESS = 0x0109;

/// The state code is one of these, with TIME_SYNCHRONISED added while a time server is followed.
enum class SmkState : std::uint8_t {
    NoAddress = 0,
    NoTag = 2,
    Operational = 4,
    NoTagUnSynch = 8,
    OperationalUnSynch = 10,
};
inline constexpr std::uint8_t TIME_SYNCHRONISED = 0x01;

/// The device redundancy state, as the device reports it and as an assignment asks for it.
enum DeviceRedundancyState : std::uint8_t {
    RED_NOT_USED = 0,
    D3_P_NO_CHANGE = 2,
    D3_PRIMARY = 6,
    D3_SECONDARY = 10, ///< asked of the primary: switch over
    RED_NO_ROLE = 255,
};

/// The bits of the duplicate-detection state.
enum Duplicate : std::uint8_t { DUPLICATE_DEVICE_INDEX = 0x01, DUPLICATE_PD_TAG = 0x02 };

inline constexpr std::uint16_t MAX_DEVICE_INDEX = 512;
inline constexpr std::uint32_t MIN_REPEAT_TIME = 1000; ///< ms
inline constexpr std::uint32_t MAX_REPEAT_TIME = 15000;

enum sm_query_type : std::uint8_t {
    PD_TAG_QUERY = 0,
    VFD_TAG_QUERY = 1,
    FB_TAG_QUERY = 2,
    ELEMENT_ID_QUERY = 3,
    PD_TAG_OR_VFD_REF_QUERY = 4,
    DEVICE_INDEX_QUERY = 5,
    SECONDARY_PD_TAG_QUERY = 6,
};

struct SFindTagQueryMsgPar {
    std::uint8_t queryType;
    std::uint8_t reserved[3];
    be32 element; ///< element id or VFD reference; a device index is its low half
    Tag tag;
    Tag vfdTag;
};
static_assert(sizeof(SFindTagQueryMsgPar) == 72);

/// Followed by `selectors` FDA address selectors of two bytes.
struct SFindTagReplyMsgPar {
    std::uint8_t queryType;
    std::uint8_t h1NodeAddress;
    be16 h1LinkId;
    be32 vfdReference;
    be32 odIndex;
    IpField address;
    be32 odVersion;
    Tag deviceId;
    Tag pdTag;
    std::uint8_t duplicateState;
    std::uint8_t reserved;
    be16 selectors;
};
static_assert(sizeof(SFindTagReplyMsgPar) == 100);

/// The device annunciation, and the answer to an Identify.
struct SDevAnnunMsgPar {
    std::uint8_t stateCode;
    std::uint8_t deviceType;
    std::uint8_t redundancyState;
    std::uint8_t duplicateState;
    be16 deviceIndex;
    be16 maxDeviceIndex;
    IpField operationalAddress;
    Tag deviceId;
    Tag pdTag;
    be32 repeatTime;
    be16 lanRedundancyPort;
    be16 checkBits; ///< which stored attributes were out of range at the start
    be32 stateCounter;
    be32 versionNumber;
    be32 versionEntries; ///< one for each H1 link: none
};
static_assert(sizeof(SDevAnnunMsgPar) == 108);

struct SSetAssignReqMsgPar {
    Tag deviceId;
    Tag pdTag;
    std::uint8_t h1NewAddress;
    std::uint8_t redundancyState;
    be16 lanRedundancyPort;
    be32 repeatTime;
    be16 deviceIndex;
    be16 maxDeviceIndex;
    IpField operationalAddress;
    std::array<std::uint8_t, 3> reserved;
    std::uint8_t duplicateState; ///< the bits that are clear here are cleared
};
static_assert(sizeof(SSetAssignReqMsgPar) == 96);

struct SSetAssignRspMsgPar {
    be16 reserved;
    be16 maxDeviceIndex;
    be32 repeatTime;
};
static_assert(sizeof(SSetAssignRspMsgPar) == 8);

struct SClearAssignReqMsgPar {
    Tag deviceId;
    Tag pdTag;
};
static_assert(sizeof(SClearAssignReqMsgPar) == 64);

struct SClearAddressReqMsgPar {
    Tag deviceId;
    Tag pdTag;
    std::uint8_t interface; ///< 0 A, 1 B, 255 both
    std::uint8_t reserved[3];
};
static_assert(sizeof(SClearAddressReqMsgPar) == 68);

} // namespace hse
