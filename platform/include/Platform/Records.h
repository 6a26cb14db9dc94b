// Records that leave the process or outlive it: fields with a stated byte order.
//
// A record is a struct of such fields, bytes and arrays of them. It has alignment 1 and no padding,
// so memory image, file and wire are the same bytes. Reading and writing a field converts:
//
//     struct Head { be16 length; be32 crc; };
//     static_assert(sizeof(Head) == 6);
//     head.length = 12;            // stored as 00 0C
//     int n = head.length;         // 12
#pragma once

#include <array>
#include <bit>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <type_traits>

namespace records {

template <std::size_t Size>
using Unsigned = std::conditional_t<
    Size == 1, std::uint8_t,
    std::conditional_t<Size == 2, std::uint16_t,
                       std::conditional_t<Size == 4, std::uint32_t, std::uint64_t>>>;

constexpr std::uint8_t reverse(std::uint8_t value) {
    return value;
}
constexpr std::uint16_t reverse(std::uint16_t value) {
    return __builtin_bswap16(value);
}
constexpr std::uint32_t reverse(std::uint32_t value) {
    return __builtin_bswap32(value);
}
constexpr std::uint64_t reverse(std::uint64_t value) {
    return __builtin_bswap64(value);
}

/// The value stored at `from` in the given byte order, at any alignment.
template <typename T, std::endian Order>
T load(const void* from) {
    Unsigned<sizeof(T)> bits;
    std::memcpy(&bits, from, sizeof bits);
    return std::bit_cast<T>(Order == std::endian::native ? bits : reverse(bits));
}

/// A value of type T stored in a byte order of its own.
template <typename T, std::endian Order>
class Field {
public:
    using value_type = T;

    Field() = default;
    constexpr Field(T value) { *this = value; }
    constexpr Field& operator=(T value) {
        auto bits = std::bit_cast<Unsigned<sizeof(T)>>(value);
        if constexpr (Order != std::endian::native)
            bits = reverse(bits);
        _bytes = std::bit_cast<std::array<std::uint8_t, sizeof(T)>>(bits);
        return *this;
    }
    constexpr operator T() const { return get(); }
    constexpr T get() const {
        const auto bits = std::bit_cast<Unsigned<sizeof(T)>>(_bytes);
        return std::bit_cast<T>(Order == std::endian::native ? bits : reverse(bits));
    }

    constexpr Field& operator+=(T other) { return *this = static_cast<T>(get() + other); }
    constexpr Field& operator-=(T other) { return *this = static_cast<T>(get() - other); }
    constexpr Field& operator|=(T other)
        requires std::integral<T>
    {
        return *this = static_cast<T>(get() | other);
    }
    constexpr Field& operator&=(T other)
        requires std::integral<T>
    {
        return *this = static_cast<T>(get() & other);
    }
    constexpr Field& operator++() { return *this += T{1}; }
    constexpr Field& operator--() { return *this -= T{1}; }

private:
    std::array<std::uint8_t, sizeof(T)> _bytes;
};

} // namespace records

using be16 = records::Field<std::uint16_t, std::endian::big>;
using be32 = records::Field<std::uint32_t, std::endian::big>;
using be64 = records::Field<std::uint64_t, std::endian::big>;
using be16s = records::Field<std::int16_t, std::endian::big>;
using be32s = records::Field<std::int32_t, std::endian::big>;
using befloat = records::Field<float, std::endian::big>;
using le16 = records::Field<std::uint16_t, std::endian::little>;
using le32 = records::Field<std::uint32_t, std::endian::little>;
using le64 = records::Field<std::uint64_t, std::endian::little>;
using le16s = records::Field<std::int16_t, std::endian::little>;
using le32s = records::Field<std::int32_t, std::endian::little>;
using lefloat = records::Field<float, std::endian::little>;

static_assert(sizeof(be32) == 4 && alignof(be32) == 1);
static_assert(std::is_trivially_copyable_v<be32> &&
              std::is_trivially_default_constructible_v<be32>);

/// The bytes in which a value lies. They can be written unless it is const.
template <typename T>
auto memoryOf(T& value) {
    static_assert(std::is_trivially_copyable_v<T>);
    using Byte = std::conditional_t<std::is_const_v<T>, const std::uint8_t, std::uint8_t>;
    return std::span<Byte>(reinterpret_cast<Byte*>(&value), sizeof value);
}

/// Reads bytes that came from outside. It cannot pass their end: a read beyond it answers zeros and
/// makes the reader not good, so a parser checks once, after its last read.
///
///     ByteReader in(frame);
///     auto service = in.take<le16>();
///     auto data = in.bytes(in.take<le16>());
///     if (!in.good()) return refuse();
class ByteReader {
public:
    explicit ByteReader(std::span<const std::uint8_t> data) : _data(data) {}

    /// The next field or record, which must have alignment 1.
    template <typename T>
    T take() {
        static_assert(std::is_trivially_copyable_v<T> && alignof(T) == 1);
        T value{};
        const auto from = bytes(sizeof(T));
        if (from.size() == sizeof(T))
            std::memcpy(static_cast<void*>(&value), from.data(), sizeof(T));
        return value;
    }
    std::uint8_t byte() { return take<std::uint8_t>(); }
    /// The next `count` bytes, or none when fewer are left.
    std::span<const std::uint8_t> bytes(std::size_t count) {
        if (count > _data.size()) {
            _good = false;
            _data = {};
            return {};
        }
        const auto result = _data.first(count);
        _data = _data.subspan(count);
        return result;
    }
    /// The next `count` records, where they are, or none when fewer are left.
    template <typename T>
    std::span<const T> records(std::size_t count) {
        static_assert(std::is_trivially_copyable_v<T> && alignof(T) == 1);
        const auto from = bytes(count * sizeof(T));
        return {reinterpret_cast<const T*>(from.data()), from.size() / sizeof(T)};
    }
    void skip(std::size_t count) { bytes(count); }
    std::span<const std::uint8_t> rest() { return bytes(_data.size()); }

    std::size_t left() const { return _data.size(); }
    bool good() const { return _good; }
    /// Everything was read and nothing was missing.
    bool done() const { return _good && _data.empty(); }

private:
    std::span<const std::uint8_t> _data;
    bool _good = true;
};

/// Writes fields and records one behind the other into a buffer, never past its end; good() tells
/// whether all of it fitted.
class ByteWriter {
public:
    explicit ByteWriter(std::span<std::uint8_t> room) : _room(room) {}

    template <typename T>
    ByteWriter& put(const T& value) {
        static_assert(std::is_trivially_copyable_v<T> && alignof(T) == 1);
        return bytes(memoryOf(value));
    }
    ByteWriter& bytes(std::span<const std::uint8_t> data) {
        if (data.size() > _room.size() - _used) {
            _good = false;
        } else if (!data.empty()) {
            std::memcpy(_room.data() + _used, data.data(), data.size());
            _used += data.size();
        }
        return *this;
    }

    std::size_t size() const { return _used; }
    std::span<std::uint8_t> written() const { return _room.first(_used); }
    bool good() const { return _good; }

private:
    std::span<std::uint8_t> _room;
    std::size_t _used = 0;
    bool _good = true;
};
