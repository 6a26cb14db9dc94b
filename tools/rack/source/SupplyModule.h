// A power supply in a slot that judges its own voltages, current and temperature. Its byte 0 takes
// a command and shows the answer to the last one.
#pragma once

#include <backplane/Rack.h>

#include <cstdint>

namespace backplane {

struct SupplyModule {
    SupplyReport report;
    std::uint8_t command;

    std::uint8_t read(std::uint8_t offset) const;
    void write(std::uint8_t offset, std::uint8_t value);
};

} // namespace backplane
