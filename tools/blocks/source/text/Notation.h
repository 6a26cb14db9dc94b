// Block types, parameters and their values as people write them. All of it follows from the
// module's own tables, so a new block type needs no line here.
#pragma once

#include "talk/Requests.h"
#include <blocks/BlockType.h>

namespace hsehost {

/// The types of which a block can be made.
std::vector<const blocks::BlockType*> blockTypes();
const blocks::BlockType& parseType(std::string_view mnemonic);
bool hasInputs(const blocks::BlockType& type);

/// A parameter of a block type, or one of its elements.
struct Item {
    const blocks::Parameter* parameter;
    std::uint16_t relativeIndex;
    std::uint8_t element = 0; ///< from 1 on; 0 is the whole
    /// Of the 1131 block's inputs and outputs, which are FFB_AI_1, FFB_AI_2 and so on: which of its
    /// kind it is. Its relative index is the module's to tell.
    std::uint16_t ordinal = 0;

    std::size_t size() const;
    bool operator==(const Item&) const = default;
};
/// GAIN, SP.VALUE or OUT_SCALE.2
Item parseItem(const blocks::BlockType& type, std::string_view name);
std::string nameOf(const Item& item);

/// The bytes of a value. Of an array, the first elements will do.
Buffer parseValue(const Item& item, const std::string& text);
std::string textOf(const Item& item, Bytes value);
/// The present value with the elements that the other one gives.
Buffer overlaid(Buffer present, const Buffer& value);
/// Gives an item's part of its parameter's value.
void replace(Buffer& whole, const Item& item, const Buffer& part);
/// What a block has made of a value: "LIC.SP.VALUE: the block makes 100 of 500".
std::string outcomeOf(const std::string& name, const Item& item, const Buffer& present,
                      const Buffer& value);
/// Whether a parameter says which modules a rack has.
bool declaresModules(const blocks::Parameter& parameter);
/// What a parameter's value is made of.
std::string formOf(const blocks::Parameter& parameter);
/// The words for the values or bits that a block takes there, each behind its number.
std::vector<std::string> choicesOf(const blocks::BlockType& type, std::uint16_t relativeIndex);
/// The word for a bit of BLOCK_ERR, by which BLOCK_ALM names it.
std::string nameOfBlockError(std::uint64_t number);

Buffer parseHex(std::string_view text);
std::string hexOf(Bytes bytes);

} // namespace hsehost
