#include "site/Checks.h"

#include "monitor/Parsing.h"
#include <Platform/Eeprom.h>
#include <Platform/Provisioning.h>
#include <Platform/RealTimeClock.h>
#include <bsp/Text.h>
#include <rackio/MeasuringSupply.h>

#include <algorithm>
#include <cctype>
#include <chrono>

namespace web {
namespace {

bool isWord(std::string_view text) {
    return std::ranges::all_of(text, [](unsigned char c) { return std::isalnum(c) || c == '_'; });
}

std::string noWord(const char* what) {
    return std::string("Invalid ") + what +
           ". Only digits, alphanumerical characters and underscore are allowed";
}

/// The number, if it is one from `first` to `last`.
std::optional<unsigned> within(std::string_view text, unsigned first, unsigned last) {
    const auto number = bsp::parseNumber<unsigned>(text);
    return number && *number >= first && *number <= last ? number : std::nullopt;
}

std::string checkDate(std::string_view date) {
    const auto parts = split(date, '/');
    if (parts.size() != 3)
        return "The date format should be : MM/DD/YYYY";
    if (date.find_first_not_of("0123456789/") != date.npos)
        return "Please enter a valid date";
    const auto month = within(parts[0], 1, 12);
    const auto day = within(parts[1], 1, 31);
    const auto year = within(parts[2], 1900, 2100);
    if (!month)
        return "Please enter a valid month";
    constexpr unsigned A_LEAP_YEAR = 2000;
    const std::chrono::year ofDay(static_cast<int>(year.value_or(A_LEAP_YEAR)));
    if (!day || !(ofDay / std::chrono::month(*month) / std::chrono::day(*day)).ok())
        return "Please enter a valid day";
    if (!year || parts[2].size() != 4)
        return "Please enter a valid 4 digit year between 1900 and 2100";
    if (!isDayOfClock(static_cast<int>(*year), *month, *day))
        return "The clock holds the years 1973 to 2035";
    return {};
}

std::string checkTime(std::string_view time) {
    const auto parts = split(time, ':');
    if (parts.size() != 3)
        return "The time format should be: HH:MM:SS";
    if (time.find_first_not_of("0123456789:") != time.npos)
        return "Please enter a valid time";
    return !within(parts[0], 0, 23)   ? "Please enter a valid hour"
           : !within(parts[1], 0, 59) ? "Please enter a valid minute"
           : !within(parts[2], 0, 59) ? "Please enter a valid second"
                                      : "";
}

/// What the position would be after the form.
SupplyPosition positionOf(const Submission& form, std::size_t number) {
    const auto chosen = [&](const char* what, std::uint8_t stored) {
        const auto text = form["pwr" + std::to_string(number) + what];
        return bsp::parseNumber<std::uint8_t>(text.value_or("")).value_or(stored);
    };
    return {chosen("rackoptions", ps_setup[number].rack),
            chosen("slotoptions", ps_setup[number].slot)};
}

} // namespace

std::string ValidateLogin(const Submission& form) {
    const auto user = form["HTTPUSER"];
    const std::string_view password = form["HTTPPASS"].value_or("");
    const std::string_view confirmation = form["HTTPPASSCNF"].value_or("");
    if (user && !isUserName(*user))
        return noWord("user name");
    if (!isWord(password))
        return noWord("password");
    if (!isWord(confirmation))
        return noWord("confirmation password");
    if (password != confirmation)
        return "Passwords does not match !";
    if (isLoginSet())
        return "The login stays as it was: every start takes it from the settings (" +
               passwordVariable() + ").";
    return {};
}

std::string ValidateRTC(const Submission& form) {
    const auto date = form["RTCDATE"], time = form["RTCTIME"];
    const std::string objection = date ? checkDate(*date) : "";
    return objection.empty() && time ? checkTime(*time) : objection;
}

std::string ValidatePowerSupply(const Submission& form) {
    const std::array positions = {positionOf(form, 0), positionOf(form, 1)};
    for (const SupplyPosition& position : positions)
        if (!position.selected() && position != NO_SUPPLY)
            return "Please, select a valid rack/slot setup";
    if (positions[0].selected() && positions[0] == positions[1])
        return "Power supplies are at same rack/slot position. Please, select different positions.";
    for (const SupplyPosition& position : positions)
        if (position.rack == SupplyPosition::RACK_Z && position.slot > 1)
            return "Rack Z only supports slot 0 or 1.";
    return {};
}

} // namespace web
