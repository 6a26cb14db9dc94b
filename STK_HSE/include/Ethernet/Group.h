// The multicast group in which HSE devices announce themselves, are asked for, and diagnose their
// networks. Host tools read the same setting.
#pragma once

#include <bsp/Settings.h>

namespace hse {

inline settings::Group hseGroup("hse-group", "224.0.0.33",
                                "multicast group of the HSE devices that hear each other");

} // namespace hse
