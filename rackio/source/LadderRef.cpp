#include <rackio/LadderRef.h>

#include <bsp/KeptMemory.h>

#include <functional>

namespace {

/// The ladder engine's battery-backed section.
std::span<std::byte> section() {
    static const std::span<std::byte> memory = bsp::keptSection(".nvol_1131");
    return memory;
}

} // namespace

LadderRef::LadderRef(const void* place) : _position(0) {
    const auto memory = section();
    const auto* byte = static_cast<const std::byte*>(place);
    const std::less<const std::byte*> before;
    if (byte && !before(byte, memory.data()) && before(byte, memory.data() + memory.size()))
        _position = static_cast<std::uint32_t>(byte - memory.data()) + 1;
}

LadderRef LadderRef::operator+(std::uint32_t bytes) const {
    LadderRef further = *this;
    if (*this)
        further._position += bytes;
    return further;
}

void* LadderRef::place(std::size_t size) const {
    const auto memory = section();
    const std::size_t offset = _position - std::size_t{1};
    if (_position == 0 || offset > memory.size() || size > memory.size() - offset)
        return nullptr;
    return memory.data() + offset;
}
