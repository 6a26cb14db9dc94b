#include "server/Login.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <gnutls/crypto.h>
#include <random>
#include <string>

namespace web {

Login::Login() {
    std::random_device source;
    std::ranges::generate(_key, std::ref(source));
}

bool Login::accepts(const char* name, const char* password) {
    const std::optional<Digest> digest = digestOf(name, password);
    if (digest && digest == _accepted)
        return true;
    if (!checkLogin(name, password, _stored))
        return false;
    _accepted = digest;
    return true;
}

std::optional<Login::Digest> Login::digestOf(const char* name, const char* password) const {
    std::string both = std::string(name) + '\0' + password;
    Digest digest;
    const int error = gnutls_hmac_fast(GNUTLS_MAC_SHA256, _key.data(), sizeof _key, both.data(),
                                       both.size(), digest.data());
    explicit_bzero(both.data(), both.size());
    return error == 0 ? std::optional(digest) : std::nullopt;
}

} // namespace web
