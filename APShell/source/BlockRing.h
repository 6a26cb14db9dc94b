// Block slots on their way to the thread that works on them. One side only puts, one only takes, so
// the ring needs no lock.
#pragma once

#include <array>
#include <cstdint>

/// Holds one slot less than its size.
template <std::uint16_t Size>
class BlockRing {
public:
    bool put(std::uint8_t slot) {
        const std::uint16_t next = after(_producer);
        if (next == _consumer)
            return false;
        _slots[_producer] = slot;
        _producer = next;
        return true;
    }
    bool take(std::uint8_t& slot) {
        if (empty())
            return false;
        slot = _slots[_consumer];
        _consumer = after(_consumer);
        return true;
    }
    bool empty() const { return _consumer == _producer; }

    // Where the two sides are, for the log.
    std::uint16_t producer() const { return _producer; }
    std::uint16_t consumer() const { return _consumer; }

private:
    static std::uint16_t after(std::uint16_t place) {
        return static_cast<std::uint16_t>((place + 1) % Size);
    }

    std::array<std::uint8_t, Size> _slots;
    std::uint16_t _producer = 0;
    std::uint16_t _consumer = 0;
};
