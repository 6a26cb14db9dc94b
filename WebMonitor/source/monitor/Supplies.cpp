#include "monitor/Supplies.h"

#include "monitor/Html.h"

#include <array>

namespace web {
namespace {

std::string coloured(const char* colour, const char* text) {
    return formatted("<font color=\"%s\"><b>%s</b></font>", colour, text);
}

std::string getPSInfoWeb(const SupplyQuery& query, SupplyMeasurement measurement) {
    constexpr std::array BITS{"Warning Low", "Warning High", "Fail Low", "Fail High"};
    const std::uint8_t status = query.getPSInfo(measurement);
    std::string html;
    for (unsigned bit = 0; bit < BITS.size(); ++bit)
        if (const unsigned flag = 1u << bit; status & flag)
            html += (html.empty() ? "" : ",") +
                    coloured(flag < SUPPLY_FAIL_LOW ? "#FDD017" : "red", BITS[bit]);
    return html.empty() ? coloured("#347C17", "OK") : html;
}

std::string addressField(SupplyPosition position) {
    if (!position.selected())
        return "Not selected. See <a href=\"pwrsetup.html\" target=\"contents\">Power Supply "
               "Setup</a>";
    const std::string rack =
        position.rack == SupplyPosition::RACK_Z ? "Z" : std::to_string(position.rack);
    const std::string place = formatted("Rack %s, Slot %d", rack.c_str(), position.slot);
    return SupplyQuery(position).present() ? place + ".</td><td>" : "<td>" + place + "</td><td>";
}

} // namespace

std::string rackCell(unsigned rack) {
    constexpr std::array COLOURS{"51,204,0", "255,0,0", "240,240,240"}; // by RackVoltage
    const RackVoltage voltage = getRackVoltageStatus(static_cast<std::uint8_t>(rack));
    return formatted("<td style=\"background-color: rgb(%s);\">R%02u</td>",
                     COLOURS.at(static_cast<std::size_t>(voltage)), rack);
}

std::string supplyField(unsigned position, std::optional<SupplyMeasurement> measurement) {
    if (position >= ps_setup.size())
        return "Invalid power supply.";
    if (!measurement)
        return addressField(ps_setup[position]);
    if (!ps_setup[position].selected())
        return "Not selected.";
    const SupplyQuery query(ps_setup[position]);
    return query.present() ? getPSInfoWeb(query, *measurement) : "Not available.</td><td>";
}

} // namespace web
