// A page is HTML with items in it: {{KEY}} stands for what the monitor answers to that key, and
// {{field NAME}} for a field of the page's form, with its present value.
#pragma once

#include "monitor/Context.h"
#include "site/Objects.h"

namespace web {

std::string buildPage(const Object& page, const Context& context);

/// Whether showing the object restarts the module.
bool actsWhenShown(const Object& object);

/// Ends the program when a page names a key or a field that does not exist, or a form a page.
void requireKnownKeys();

} // namespace web
