#include "monitor/Supplies.h"

#include "monitor/Html.h"
#include <bsp/Text.h>
#include <rackio/MeasuringSupply.h>

#include <algorithm>

namespace web {
namespace {

struct Measurement {
    std::string_view field;
    SupplyMeasurement command;
};
constexpr Measurement MEASUREMENTS[] = {
    {"INPV", SupplyMeasurement::InputVoltage},  //
    {"OUTV", SupplyMeasurement::OutputVoltage}, //
    {"OUTC", SupplyMeasurement::OutputCurrent}, //
    {"RIPP", SupplyMeasurement::Ripple},        //
    {"TEMP", SupplyMeasurement::Temperature},
};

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

std::string rackCell(std::string_view rack) {
    constexpr std::array COLOURS{"51,204,0", "255,0,0", "240,240,240"}; // by RackVoltage
    const auto number = bsp::parseNumber<std::uint8_t>(rack);
    if (!number)
        return {};
    return formatted("<td style=\"background-color: rgb(%s);\">R%02d</td>",
                     COLOURS.at(static_cast<std::size_t>(getRackVoltageStatus(*number))), *number);
}

std::string supplyField(std::string_view field, char digit) {
    const auto number = static_cast<std::size_t>(digit - '0');
    if (number >= ps_setup.size())
        return "Invalid power supply.";
    const SupplyPosition position = ps_setup[number];
    if (field == "ADDR")
        return addressField(position);
    if (!position.selected())
        return "Not selected.";
    const SupplyQuery query(position);
    if (!query.present())
        return "Not available.</td><td>";
    const auto found = std::ranges::find(MEASUREMENTS, field, &Measurement::field);
    return found == std::end(MEASUREMENTS) ? "" : getPSInfoWeb(query, found->command);
}

} // namespace web
