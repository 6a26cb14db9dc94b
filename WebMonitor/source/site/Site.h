// From a request to its answer, without the network.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace web {

inline constexpr std::size_t LONGEST_FORM = 4096; ///< bytes of a request's body

/// Every answer sets it. A browser returns it with what its user does at the pages or types, never
/// with a link or a redirect of another site.
inline constexpr char COOKIE[] = "visitor",
                      COOKIE_TEXT[] = "visitor=1; Path=/; HttpOnly; SameSite=Strict";

/// A header that the request does not have is empty.
struct Request {
    std::string_view method = "GET";
    std::string_view path;
    bool loggedIn = false;
    std::string_view host, origin, referer, fetchSite, userAgent, contentType;
    bool hasCookie = false; ///< COOKIE
    std::string_view body;
};

enum class Status : unsigned {
    Ok = 200,
    SeeOther = 303,
    Unauthorized = 401,
    Forbidden = 403,
    NotFound = 404,
    MethodNotAllowed = 405,
    TooLarge = 413,
    UnsupportedType = 415,
};

struct Response {
    Status status;
    std::vector<std::pair<const char*, std::string>> headers;
    std::string body; ///< for HEAD too
};

/// Does what the request asks, if it may. Waits for supplies and for the FTP server.
Response answer(const Request& request);

} // namespace web
