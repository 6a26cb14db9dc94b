// What the fields of the forms set: login, network, clock and the FTP settings.
#pragma once

#include <Platform/Eeprom.h>

#include <optional>
#include <string>

namespace web {

/// One submission while its fields are applied.
struct Change {
    const NetworkSetUp before = storedNetworkSetUp();
    /// As the fields so far have left it. It is stored at the end, so that no power loss leaves a
    /// part of the form.
    NetworkSetUp setUp = before;
    /// Stored at the end too: no power loss leaves a user with another's password.
    std::optional<std::string> user, password;
    std::string status; ///< why fields were refused

    /// Stores networks and login, and answers the status text. Networks that no module can have
    /// stay as they were.
    std::string finish();
};

/// Applies a text field, or refuses it and tells why in the status text. An unknown key sets
/// nothing.
void WebMonSetText(Change& change, std::string_view value, std::string_view key);
/// Applies a check box.
void WebMonSetInt(Change& change, bool ticked, std::string_view key);

} // namespace web
