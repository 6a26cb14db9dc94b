// The blocks in the function block VFD: their parameters and views, the directory that lists them
// and the action object that makes and deletes them.
#pragma once

#include "dictionary/Objects.h"

namespace shell {

/// Whether the three functions below serve the index.
bool belongsToBlocks(hse::Vfd vfd, std::uint32_t index);
Refusal readBlock(const hse::OdRequest& request, ByteWriter& value);
Refusal writeBlock(const hse::OdRequest& request);
/// Appends what follows the OD index.
Refusal describeBlock(std::uint16_t index, bool longForm, ByteWriter& description);

/// For hse::ShellSide.
std::optional<std::uint16_t> findTag(const hse::Tag& tag, std::uint32_t member);

inline constexpr std::uint16_t MOST_DIRECTORY_OBJECTS = 10;
std::size_t directoryObjects();
Refusal FBReadDirectoryObj(const Access& access, ByteWriter& value);

extern ActionObject asActionObject;
Refusal FBWriteActionObj(const Access& access);

} // namespace shell
