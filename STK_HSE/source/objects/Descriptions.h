// Object descriptions on their way to a host. The shell makes them in the packed H1 form; a Get OD
// response carries the HSE form.
#pragma once

#include <Platform/Records.h>

namespace hse {

/// Appends the HSE form of a description. False when its length is not the one that its object code
/// and form imply, or when there is no room.
bool FormatObjDesc(ByteWriter& response, std::span<const std::uint8_t> description, bool longForm);

} // namespace hse
