// The parameters of the LAN redundancy services.
//
// Needs no kernel: host tools use it too.
#pragma once

#include <CommLib/Wire.h>

namespace hse {

/// Followed by four lists of `statusWords` words, for the ways A to A, B to A, A to B and B to B.
/// Each has one bit for each device index, the most significant first, set for a fault.
struct SDiagnosticMsgPar {
    be16 deviceIndex;
    std::uint8_t interfaces;
    std::uint8_t sendingInterface; ///< 0 A, 1 B
    be32 interval;                 ///< ms
    Tag pdTag;
    std::uint8_t reserved;
    std::uint8_t duplicateState;
    be16 statusWords;
};
static_assert(sizeof(SDiagnosticMsgPar) == 44);

struct DiagnosticAddresses {
    IpField send;
    IpField receive;
    bool operator==(const DiagnosticAddresses&) const = default;
};

/// What Put Redundancy Information sets and Get Redundancy Information tells.
struct SLanInformation {
    be32 version;               ///< counts the changes
    std::uint8_t maxSeqNumDiff; ///< by so many diagnostic messages a way may lag
    std::uint8_t flags;         ///< only kept
    be16 reserved;
    be32 diagMsgInterval;                         ///< ms
    be32 agingTime;                               ///< ms after which a silent device is forgotten
    std::array<DiagnosticAddresses, 2> addresses; ///< on A and on B
    bool operator==(const SLanInformation&) const = default;
};
static_assert(sizeof(SLanInformation) == 80);

/// Followed by `crossedCableWords` words with one bit for each device index.
struct SLanStatistics {
    struct {
        be32 received;
        be32 missed;
        be32 devicesAtFault;
    } interfaces[2];
    be32 crossedCableWords;
};
static_assert(sizeof(SLanStatistics) == 28);

} // namespace hse
