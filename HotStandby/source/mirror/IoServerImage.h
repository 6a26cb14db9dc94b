// The I/O server's configuration of the rack as one item: both areas, its clients, and which area
// is in use.
#pragma once

#include "link/Frame.h"

#include <array>

namespace redund {

/// The pieces of the image, where they lie. One may be empty.
std::array<Bytes, 5> ioServerImage();
std::uint32_t RedCalculateCrcOverIO_S();
/// False, and nothing is changed, for an image that is not sound.
bool RedUpdateIO_S(Bytes image);

} // namespace redund
