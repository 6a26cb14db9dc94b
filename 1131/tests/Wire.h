// Bytes as they go over a host link.
#pragma once

#include <Platform/Records.h>

#include <vector>

using Bytes = std::vector<std::uint8_t>;

/// Fields one behind the other, as on the link.
template <typename... Fields>
Bytes wire(const Fields&... fields) {
    Bytes bytes((0 + ... + sizeof fields));
    ByteWriter writer(bytes);
    (writer.put(fields), ...);
    return bytes;
}
template <typename Field>
Bytes wireList(const std::vector<typename Field::value_type>& values) {
    Bytes bytes;
    for (auto value : values) {
        Bytes field = wire(Field(value));
        bytes.insert(bytes.end(), field.begin(), field.end());
    }
    return bytes;
}
template <typename T>
std::vector<T> operator+(std::vector<T> first, const std::vector<T>& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}
