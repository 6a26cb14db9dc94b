// The password is kept as a yescrypt hash. Making or checking one takes some milliseconds of pure
// computation, during which other threads have the processor.

#include <Platform/Eeprom.h>

#include "EepromRecord.h"
#include <Platform/Log.h>
#include <bsp/Processor.h>

#include <algorithm>
#include <cctype>
#include <crypt.h>
#include <cstring>
#include <memory>
#include <string>

namespace {

/// A text as the record keeps it: its first 8 characters, padded with zeros.
struct ShortText {
    char characters[8];
    explicit ShortText(const char* text) { std::strncpy(characters, text, sizeof characters); }
    std::string text() const { return {characters, strnlen(characters, sizeof characters)}; }
};

/// The hash of the password with the salt and method of `setting`, which may be a hash itself.
/// Empty when that is none.
std::string hashOf(const std::string& password, const std::string& setting) {
    processor::Away away(processor::Away::On::File);
    const auto work = std::make_unique<crypt_data>();
    const char* hash = crypt_r(password.c_str(), setting.c_str(), work.get());
    std::string result = hash && hash[0] != '*' ? hash : "";
    explicit_bzero(work.get(), sizeof *work);
    return result;
}

std::string newSalt() {
    char salt[CRYPT_GENSALT_OUTPUT_SIZE];
    return crypt_gensalt_rn("$y$", 0, nullptr, 0, salt, sizeof salt) ? salt : "";
}

/// Compares in a time that does not depend on where they differ.
bool same(const char* one, const char* other, std::size_t size) {
    unsigned difference = 0;
    for (std::size_t i = 0; i < size; ++i)
        difference |= static_cast<unsigned char>(one[i] ^ other[i]);
    return difference == 0;
}

} // namespace

bool isUserName(std::string_view name) {
    return !name.empty() && name.size() <= sizeof EepromParams::username &&
           std::ranges::all_of(name, [](unsigned char c) { return std::isalnum(c) || c == '_'; });
}

bool HrdwSetLogin(const char* name, const char* password) {
    const std::string hash = hashOf(ShortText(password).text(), newSalt());
    EepromParams record = eepromRecord();
    if (!SoftAssertion(!hash.empty() && hash.size() < sizeof record.passwordHash))
        return false;
    if (name)
        std::strncpy(record.username, name, sizeof record.username);
    std::strncpy(record.passwordHash, hash.c_str(), sizeof record.passwordHash);
    changeEepromRecord(record);
    return true;
}

StoredLogin storedLogin() {
    StoredLogin login;
    std::memcpy(login.username, eepromRecord().username, sizeof login.username);
    std::memcpy(login.passwordHash, eepromRecord().passwordHash, sizeof login.passwordHash);
    return login;
}

bool checkLogin(const char* name, const char* password, const StoredLogin& login) {
    std::string kept(login.passwordHash, strnlen(login.passwordHash, sizeof login.passwordHash));
    std::string given = hashOf(ShortText(password).text(), kept);
    const bool nameRight = same(ShortText(name).characters, login.username, sizeof login.username);
    const bool passwordRight = !kept.empty() && given.size() == kept.size() &&
                               same(given.data(), kept.data(), kept.size());
    return nameRight && passwordRight;
}
