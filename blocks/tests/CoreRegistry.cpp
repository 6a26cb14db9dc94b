// A registry with the resource block alone: a test of one core links no other.
#include <blocks/ResourceBlock.h>

const BlockType* FunctionInfoAccess(std::uint8_t type) {
    static constexpr BlockType none{};
    return type >= BLOCK_TYPES ? nullptr : type == RESOURCE_TYPE ? &kResourceBlock : &none;
}
