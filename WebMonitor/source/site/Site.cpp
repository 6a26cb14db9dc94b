#include "site/Site.h"

#include "site/Forms.h"
#include "site/Objects.h"
#include "site/Page.h"

#include <algorithm>

namespace web {
namespace {

struct ContentType {
    std::string_view ending;
    const char* name;
    bool needsLogin;
};
constexpr ContentType CONTENT_TYPES[] = {
    {".html", "text/html; charset=utf-8", true},
    {".css", "text/css", true},
    {".js", "text/javascript", true},
    {".gif", "image/gif", false},
    {".jpg", "image/jpeg", false},
    {".png", "image/png", false},
};
constexpr ContentType OTHER_CONTENT = {"", "application/octet-stream", true};

const ContentType& typeOf(const Object& object) {
    const auto found = std::ranges::find_if(
        CONTENT_TYPES, [&](const ContentType& type) { return object.path.ends_with(type.ending); });
    return found == std::end(CONTENT_TYPES) ? OTHER_CONTENT : *found;
}

const Object* objectAt(std::string_view path) {
    const auto found =
        std::ranges::find(objects(), path == "/" ? "/index.html" : path, &Object::path);
    return found == objects().end() ? nullptr : &*found;
}

Response refusal(Status status, const char* why) {
    return {status, {{"Content-Type", "text/plain"}}, std::string(why) + "\n"};
}

Response onlyBy(const char* methods) {
    Response response = refusal(Status::MethodNotAllowed, "Method Not Allowed");
    response.headers.emplace_back("Allow", methods);
    return response;
}

/// "host:port" of an address such as "http://host:port/page".
std::string_view authorityOf(std::string_view address) {
    const std::size_t scheme = address.find("://");
    if (scheme == address.npos)
        return {};
    address.remove_prefix(scheme + 3);
    return address.substr(0, address.find('/'));
}

/// A browser adds the login to the requests that another site makes it send, too. Most say where
/// they come from; of the others the addresses tell, unless a proxy has changed the host's.
bool comesFromAnotherSite(const Request& request) {
    if (const std::string_view site = request.fetchSite; !site.empty())
        return site != "same-origin" && site != "none";
    const auto foreign = [&](std::string_view address) {
        return !address.empty() && (request.host.empty() || authorityOf(address) != request.host);
    };
    return foreign(request.origin) || foreign(request.referer);
}

/// Every browser names its engine. A script may call itself "Mozilla" too, as PowerShell's do.
bool isBrowser(std::string_view userAgent) {
    return userAgent.find("Gecko") != userAgent.npos || userAgent.find("MSIE") != userAgent.npos;
}

/// Over plain HTTP a browser can hide where a link or a redirect stands. The cookie tells then.
bool mayBeSentByAnotherSite(const Request& request) {
    return isBrowser(request.userAgent) && !request.hasCookie;
}

Response seeOther(std::string_view page) {
    return {Status::SeeOther, {{"Location", std::string(page)}}, {}};
}

/// No other site may frame a page: a click that it draws there would count as the page's own.
Response show(const Object& object, const Context& context) {
    return {Status::Ok,
            {{"Content-Type", typeOf(object).name},
             {"Cache-Control", typeOf(object).needsLogin ? "no-cache" : "max-age=3600"},
             {"X-Frame-Options", "SAMEORIGIN"}},
            object.isPage() ? buildPage(object, context) : std::string(object.content)};
}

Response submit(const Form& form, const Request& request) {
    if (!request.contentType.starts_with("application/x-www-form-urlencoded"))
        return refusal(Status::UnsupportedType, "A form must be URL-encoded.");
    if (request.body.size() > LONGEST_FORM)
        return refusal(Status::TooLarge, "The form is too long.");
    Context context;
    const bool accepted = applyForm(form, request.body, context);
    return show(*objectAt(accepted && !form.next.empty() ? form.next : form.page), context);
}

} // namespace

Response answer(const Request& request) {
    const Object* object = objectAt(request.path);
    const Form* form = formAt(request.path);
    if (!request.loggedIn && (!object || typeOf(*object).needsLogin))
        return refusal(Status::Unauthorized, "Protected Object");
    if (!object && !form)
        return refusal(Status::NotFound, "Object Not Found");
    if ((form || actsWhenShown(*object)) && comesFromAnotherSite(request))
        return refusal(Status::Forbidden, "Another site has asked for this. Nothing was done.");

    if (form && request.method == "POST")
        return submit(*form, request);
    if (request.method != "GET" && request.method != "HEAD")
        return onlyBy(form ? "GET, HEAD, POST" : "GET, HEAD");
    if (form) // the address that a browser shows after a submission
        return seeOther(form->page);
    if (actsWhenShown(*object) && mayBeSentByAnotherSite(request))
        return seeOther(questionBefore(*object));
    return show(*object, {.mayAct = request.method == "GET"});
}

} // namespace web
