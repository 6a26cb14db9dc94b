// How a person writes slots, signals, the places of faults and what a power supply reports.
#pragma once

#include <backplane/Rack.h>

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace racktool {

struct Slot {
    unsigned rack, slot;
};

inline constexpr char SLOT_FORM[] = "name the slot as RACK.SLOT, for example 0.2";

std::optional<Slot> parseSlot(std::string_view text);

/// The slot of a plugged module; without one, `error` tells why.
std::optional<Slot> parseModule(const backplane::Rack& rack, std::string_view text,
                                std::string& error);

struct Signal {
    double value;
    backplane::Unit unit;
};

std::optional<Signal> parseSignal(const std::string& text);

/// How a person names the place of a fault, behind a blank.
std::string placeOf(const backplane::FaultInfo& info, unsigned channel);
const char* formOf(backplane::FaultPlace place);

/// The place as a channel number.
std::optional<unsigned> parsePlace(backplane::FaultPlace place, std::string_view text);

// As SupplyReport has them.
inline constexpr std::array<std::string_view, 5> MEASUREMENTS = {"vin", "vout", "iout", "ripple",
                                                                 "temp"};
inline constexpr std::array<std::string_view, 4> STATE_BITS = {"warning-low", "warning-high",
                                                               "fail-low", "fail-high"};

/// "ok", or the names of bits with commas between them.
std::optional<std::uint8_t> parseState(std::string_view text);

} // namespace racktool
