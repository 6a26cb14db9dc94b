// A ring of items on their way from one side to another. One side puts, the other takes, so it
// needs no lock; several threads may put, because a kernel call between PutStart and PutEnd ends
// the program.
#pragma once

#include <bsp/Processor.h>

#include <array>
#include <cstddef>

template <typename Item, std::size_t Size>
class Ring {
public:
    /// How many items can be put before one is taken: one place always stays free.
    std::size_t room() const { return (_consumer + Size - _producer - 1) % Size; }
    bool empty() const { return _consumer == _producer; }

    /// The place to fill with the next item, or null when there is no room. PutEnd hands it over.
    Item* PutStart() {
        _putStarted.set();
        return room() > 0 ? &_items[_producer] : nullptr;
    }
    void PutEnd() {
        _putStarted.requireNoneSince("between PutStart and PutEnd");
        _producer = (_producer + 1) % Size;
    }

    /// The oldest item, or null. The same one until GetEnd releases its place.
    const Item* GetStart() const { return empty() ? nullptr : &_items[_consumer]; }
    void GetEnd() { _consumer = (_consumer + 1) % Size; }

    /// The same for items that are copied; false when there is no room, or nothing to take.
    bool put(const Item& item) {
        Item* const place = PutStart();
        if (!place)
            return false;
        *place = item;
        PutEnd();
        return true;
    }
    bool take(Item& item) {
        const Item* const oldest = GetStart();
        if (!oldest)
            return false;
        item = *oldest;
        GetEnd();
        return true;
    }

    // Where the two sides are, for the log.
    int producer() const { return static_cast<int>(_producer); }
    int consumer() const { return static_cast<int>(_consumer); }

private:
    std::size_t _consumer = 0; ///< place of the oldest item
    std::size_t _producer = 0; ///< of the next one to fill
    processor::SwitchMark _putStarted;
    std::array<Item, Size> _items;
};
