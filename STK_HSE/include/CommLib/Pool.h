// A fixed number of objects that are lent out. Whoever holds the handle owns the object; when the
// handle goes, on whatever path, the object is destroyed and its place is free again.
//
// Taking and giving back make no kernel call, so a pool needs no lock.
#pragma once

#include <array>
#include <cstddef>
#include <memory>
#include <new>

namespace hse {

/// Gives an object back to the free places of its pool.
template <typename T>
struct PutBack {
    void*** top = nullptr;

    void operator()(T* object) const {
        object->~T();
        *(*top)++ = object;
    }
};

template <typename T>
using Pooled = std::unique_ptr<T, PutBack<T>>;

template <typename T, std::size_t Size>
class CHsePool {
public:
    CHsePool() {
        for (Place& place : _places)
            *_top++ = &place;
    }
    CHsePool(const CHsePool&) = delete;
    CHsePool& operator=(const CHsePool&) = delete;

    /// A new object, or null when all are out.
    Pooled<T> Get() { return Count() > 0 ? Pooled<T>(new (*--_top) T, {&_top}) : nullptr; }
    /// How many are free.
    std::size_t Count() const { return static_cast<std::size_t>(_top - _free.data()); }

private:
    struct Place {
        alignas(T) std::byte bytes[sizeof(T)];
    };

    std::array<Place, Size> _places;
    std::array<void*, Size> _free;
    void** _top = _free.data();
};

} // namespace hse
