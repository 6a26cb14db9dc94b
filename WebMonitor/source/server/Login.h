// Who may see the pages: the login that the module had when the server started.
//
// A browser sends name and password with every request, and the check of a password is slow on
// purpose. So the last accepted login is remembered, as a digest under a key of this run.
#pragma once

#include <Platform/Eeprom.h>

#include <array>
#include <optional>

namespace web {

class Login {
public:
    Login();
    /// Other threads run meanwhile.
    bool accepts(const char* name, const char* password);

private:
    using Digest = std::array<std::uint8_t, 32>;
    std::optional<Digest> digestOf(const char* name, const char* password) const;

    const StoredLogin _stored = storedLogin();
    std::array<std::uint32_t, 8> _key;
    std::optional<Digest> _accepted;
};

} // namespace web
