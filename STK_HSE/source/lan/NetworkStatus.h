// What the diagnostic messages of the other devices say about the two networks.
//
// A device sends the same message number on both of its interfaces. So there are four ways from it
// to this module, and a way is at fault when its last message lags behind: by more numbers, or more
// of the device's intervals, than are allowed. The two crossing ways exist only where the networks
// are joined or a cable is in the wrong socket, and are judged once they have been heard.
#pragma once

#include <CommLib/Message.h>
#include <Ethernet/LanPdus.h>
#include <HseSmk/SmPdus.h>

namespace hse {

class NetworkStatus {
public:
    /// Forgets all devices and counts.
    void clear() { *this = {}; }
    /// The device index and the sending interface must be in range.
    void heard(const SDiagnosticMsgPar& message, std::uint32_t number, Interface receivedOn,
               std::uint8_t maxDifference);
    /// Forgets the devices that have been silent for too long and judges the ways from the others.
    void judge(std::uint8_t maxDifference, std::uint32_t agingTime);

    /// No device is heard on this interface, though some are on the other.
    bool isCutOff(Interface interface) const;
    /// A device is heard on this interface that is missed on the other.
    bool isDetour(Interface interface) const { return _counts[interface].devicesMissedThere > 0; }

    /// The four lists of a diagnostic message.
    void putFaults(ByteWriter& out, std::size_t words) const;
    void putStatistics(ByteWriter& out, std::size_t words) const;

private:
    struct Way {
        bool heard = false;
        bool fault = false;
        std::uint32_t number = 0;
        std::uint32_t tick = 0;
    };
    struct Device {
        bool known = false;
        std::uint8_t interfaces = 0;
        std::uint32_t interval = 0;
        std::uint32_t number = 0; ///< the newest
        std::uint32_t tick = 0;
        Way ways[2][2]; ///< by the interface that receives, then by the one that sends

        bool works(Interface from, Interface to) const {
            return ways[to][from].heard && !ways[to][from].fault;
        }
        bool isHeardOn(Interface to) const { return works(ITF_A, to) || works(ITF_B, to); }
        bool isAtFaultOn(Interface to) const { return ways[to][to].fault && !isHeardOn(to); }
        bool hasCrossedCables() const;
    };
    struct Counts {
        std::uint32_t received = 0;
        std::uint32_t missed = 0;
        std::uint32_t devicesHeard = 0;
        std::uint32_t devicesAtFault = 0;
        std::uint32_t devicesMissedThere = 0; ///< on the other interface, though heard on this one
    };

    template <typename Test>
    void putBits(ByteWriter& out, std::size_t words, Test test) const;

    std::array<Device, MAX_DEVICE_INDEX> _devices;
    std::array<Counts, 2> _counts;
};

} // namespace hse
