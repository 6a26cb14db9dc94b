/*
 * Settles the login and the serial number that the module keeps in its EEPROM record. A setting
 * that is given wins, otherwise the stored value stays, and only when there is neither is one made
 * up at random. Both functions compare with the record first and write only what differs. A
 * made-up password is handed back in plain text once, since the record holds nothing but its hash.
 */
#include <Platform/Provisioning.h>

#include "EepromRecord.h"
#include <bsp/Settings.h>

#include <cstdint>
#include <cstring>
#include <random>
#include <string>
#include <string_view>

namespace {

settings::Text loginUser(
    "login-user", "admin",
    "user of the maintenance console and the web pages, at most 8 characters; applied together "
    "with the password");
settings::Secret loginPassword(
    "login-password", "",
    "the password of login-user, of which the first 8 characters count. Applied at every start; "
    "without it the module keeps the one it has, and the first start makes one up");
settings::Number serialNumber(
    "serial-number", "0",
    "the module's serial number; 0 keeps the one it has, and the first start makes one up");

/// Letters and digits that cannot be taken for one another.
constexpr std::string_view PASSWORD_LETTERS =
    "abcdefghijkmnpqrstuvwxyzABCDEFGHJKLMNPQRSTUVWXYZ23456789";

/// A number from 0 to `last` from the machine's own source of randomness.
std::size_t randomUpTo(std::size_t last) {
    // Static, so the source is opened once, at the first use.
    static std::random_device source;
    return std::uniform_int_distribution<std::size_t>(0, last)(source);
}

} // namespace

std::string provisioningObjection() {
    // Browsers send user and password with a colon between them.
    return loginUser.value().find(':') == std::string::npos
               ? ""
               : "login-user must have no colon, as no browser could log in";
}

bool isLoginSet() {
    return !loginPassword.value().empty();
}

std::string passwordVariable() {
    return loginPassword.environmentName();
}

// A hash that begins with a zero byte means that no password was ever stored.
bool needsNewLogin() {
    return !isLoginSet() && eepromRecord().passwordHash[0] == '\0';
}

// True only when a password was made up and stored; otherwise `login` is left as it was.
bool provideLogin(NewLogin& login) {
    const std::string user = loginUser.value();
    std::string password = loginPassword.value();
    const bool madeUp = needsNewLogin();
    // The password is empty here, as needsNewLogin() rules out a configured one. One place stays
    // free for the terminator.
    if (madeUp)
        for (std::size_t i = 0; i < sizeof login.password - 1; ++i)
            password += PASSWORD_LETTERS[randomUpTo(PASSWORD_LETTERS.size() - 1)];
    // Empty means that the stored login is to be kept, so a changed login-user alone has no
    // effect.
    if (password.empty() || checkLogin(user.c_str(), password.c_str()))
        return false;
    if (!HrdwSetLogin(user.c_str(), password.c_str()) || !madeUp)
        return false;
    login = {};
    std::strncpy(login.user, user.c_str(), sizeof login.user - 1);
    std::strncpy(login.password, password.c_str(), sizeof login.password - 1);
    return true;
}

void provideSerialNumber() {
    std::uint32_t wanted = serialNumber.value();
    const std::uint32_t present = HrdwGetSerialNumber();
    constexpr std::size_t LARGEST =
        65535; // the partner and the MAC addresses have room for no more
    // The sum runs from 1 to 65535 and so never gives 0, which stands for no number.
    if (wanted == 0)
        wanted = present != 0 ? present : static_cast<std::uint32_t>(1 + randomUpTo(LARGEST - 1));
    if (wanted != present)
        HrdwSetSerialNumber(wanted);
}
