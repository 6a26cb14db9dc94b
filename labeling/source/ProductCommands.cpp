/*
 * Adds the product's commands to the console: one shows the identity of the firmware and the
 * module, the others act on the bus of the I/O modules. registerProductCommands() hands over a
 * table that pairs each name and its usage with a handler. A handler turns its words into numbers
 * with number() and answers false only for arguments it cannot use, before it touches the bus.
 * Replies go to the connection that asked.
 */
#include "ProductCommands.h"

#include <Platform/Console.h>
#include <Platform/Eeprom.h>
#include <labeling/Identity.h>
#include <rackio/IoTypes.h>
#include <rackio/ModuleBus.h>

#include <cstdlib>
#include <ctime>
#include <optional>
#include <string_view>

namespace {

/// A number below `limit`, decimal or hexadecimal with 0x.
std::optional<std::uint8_t> number(const char* text, unsigned limit) {
    char* end = nullptr;
    unsigned long value = std::strtoul(text, &end, 0);
    // strtoul skips blanks and takes a sign, so the first character has to be a digit; that
    // refuses "", " 5" and "-1". An overflow gives the largest value and fails at the limit.
    if (*text < '0' || *text > '9' || *end != '\0' || value >= limit)
        return std::nullopt;
    // Nothing is lost as long as `limit` is at most 256.
    return static_cast<std::uint8_t>(value);
}

bool version(int connection, char* const*) {
    char firmware[16];
    MON_GetFirmwareVersion(firmware);
    const auto built = static_cast<std::time_t>(MON_GetFirmwareDate());
    std::tm date{};
    gmtime_r(&built, &date);
    // The precision bounds the read, as the text may fill all 16 bytes without a terminator.
    // tm_year counts from 1900 and tm_mon from 0.
    DbgAddReply(connection, "Firmware: %.16s, built %04d-%02d-%02d", firmware, date.tm_year + 1900,
                date.tm_mon + 1, date.tm_mday);
    DbgAddReply(connection, "Serial number: %u", HrdwGetSerialNumber());
    DbgAddReply(connection, "Device: %.32s", aaucSmDevId);
    DbgAddReply(connection, "Tag: %.32s", aaucSmPdTag);
    return true;
}

bool readModule(int connection, char* const* arguments) {
    // No count is passed in, so the caller must see to it that arguments 1 to 3 exist.
    const auto rack = number(arguments[1], IO_RACKS);
    const auto slot = number(arguments[2], IO_SLOTS);
    const auto offset = number(arguments[3], IO_WINDOW_SIZE);
    if (!rack || !slot || !offset)
        return false;
    DbgAddReply(connection, "0x%02X", IMBGetByte(*rack, *slot, *offset));
    return true;
}

bool writeModule(int, char* const* arguments) {
    const auto rack = number(arguments[1], IO_RACKS);
    const auto slot = number(arguments[2], IO_SLOTS);
    const auto offset = number(arguments[3], IO_WINDOW_SIZE);
    const auto value = number(arguments[4], 256);
    if (!rack || !slot || !offset || !value)
        return false;
    // The bus call takes the value first, the command takes it last.
    IMBPutByte(*value, *rack, *slot, *offset);
    return true;
}

bool showReady(int connection, char* const* arguments) {
    const auto rack = number(arguments[1], IO_RACKS);
    const auto slot = number(arguments[2], IO_SLOTS);
    if (!rack || !slot)
        return false;
    DbgAddReply(connection, IMBCheckReadyStatus(*rack, *slot) ? "ready" : "not ready");
    return true;
}

bool switchFailLine(int, char* const* arguments) {
    const std::string_view wish = arguments[1];
    if (wish == "raise")
        IMBRaiseFail();
    else if (wish == "lower")
        IMBLowerFail();
    // Any other word switches nothing and is reported as unusable.
    return wish == "raise" || wish == "lower";
}

// Has to stay constexpr, as it is passed on as a template argument.
constexpr ConsoleCommand COMMANDS[] = {
    {"version", "", "names the firmware and the module", version},
    {"imbget", "RACK SLOT OFFSET", "reads a byte of an I/O module", readModule},
    {"imbput", "RACK SLOT OFFSET VALUE", "writes a byte of an I/O module", writeModule},
    {"imbready", "RACK SLOT", "tells whether an I/O module is ready", showReady},
    {"imbfail", "raise | lower", "switches the fail line; while it is low, outputs are off",
     switchFailLine},
};

} // namespace

void registerProductCommands() {
    registerCommandTable<COMMANDS>();
}
