// The setting that wires an Ethernet interface to the machine.
#pragma once

#include <bsp/Settings.h>

/// Of interface 0 (A) or 1 (B).
const settings::Address& interfaceSetting(std::uint32_t interface);
