// Finds the copies that a network makes of a request.
//
// A loop of switches, a radio link or two ways to the module can bring a datagram twice, at once or
// some milliseconds later. Behind later requests a copy would undo them, and a segment of a
// download would come in twice. So an order counts once. Questions are answered as often as they
// come.
//
// Only the invoke id tells a copy from an order that the host gives again on purpose. So a host
// that does not count its ids is obeyed each time.
#pragma once

#include <CommLib/Message.h>

namespace hse {

class Copies {
public:
    /// Notes a message that has come, and answers whether it is the copy of an order.
    bool take(const CMessage& received);

private:
    struct Request {
        std::uint32_t invokeId;
        std::uint32_t checkSum;
        std::uint32_t tick;
    };
    struct Host {
        Peer peer;
        std::uint32_t tick = 0;            ///< of its last request
        std::uint32_t invokeId = 0;        ///< of that
        bool counts = false;               ///< whether this was new, and one above the one before
        std::uint32_t noted = 0;           ///< ids, of which the last ones are there
        std::array<Request, 128> requests; ///< the last one of each id
    };
    Host& hostOf(Peer peer, std::uint32_t now);

    std::array<Host, 8> _hosts; ///< more than there are sessions
};

} // namespace hse
