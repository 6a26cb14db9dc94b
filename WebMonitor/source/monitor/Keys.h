// What the pages show. No page reads the module's data itself: it names a key.
#pragma once

#include "monitor/Context.h"

#include <cstdint>
#include <string_view>

namespace web {

/// The key's answer as HTML; empty for an unknown key. Some keys wait for a supply or a server.
std::string WebMonGetText(const Context& context, std::string_view key);

/// The names of the bits that are set.
std::string badConditionsText(std::uint16_t conditions);

bool isKey(std::string_view key);
/// Whether answering the key restarts the module.
bool keyActs(std::string_view key);

} // namespace web
