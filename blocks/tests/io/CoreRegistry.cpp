/*
 * Finds a block type by number: an empty type fills a gap, null answers numbers beyond the table.
 */
#include "CoreRegistry.h"

#include <blocks/ResourceBlock.h>

const BlockType* blocks::FunctionInfoAccess(std::uint8_t type) {
    static constexpr BlockType none{};
    if (type >= addedTypes.size())
        return nullptr;
    if (type == RESOURCE_TYPE)
        return &kResourceBlock;
    return addedTypes[type] ? addedTypes[type] : &none;
}
