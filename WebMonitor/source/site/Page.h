// A page is HTML with items in it: {{KEY}} stands for what the monitor answers to that key, and
// {{field NAME}} for a field of the page's form, with its present value.
#pragma once

#include "monitor/Context.h"
#include "site/Objects.h"

#include <optional>

namespace web {

std::string buildPage(const Object& page, const Context& context);

/// Whether showing the object restarts the module.
bool actsWhenShown(const Object& object);
/// The path of the page where a user orders what that object does: "x.html" for "xcnf.html".
std::string questionBefore(const Object& object);

/// The page's first item that is neither a key nor a field of its form.
std::optional<std::string> unknownItem(const Object& page);
/// Ends the program when a page names a key or a field that does not exist, or a form a page, or
/// when one that acts has no question before it.
void requireKnownKeys();

} // namespace web
