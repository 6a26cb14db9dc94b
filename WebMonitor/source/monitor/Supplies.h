// The cells of the power supply page.
#pragma once

#include <string>
#include <string_view>

namespace web {

/// A cell in the colour of the rack's voltage; the rack is two digits.
std::string rackCell(std::string_view rack);

/// "ADDR", or a measurement such as "INPV", of the supply at position '0' to '5'. Asks the supply.
std::string supplyField(std::string_view field, char digit);

} // namespace web
