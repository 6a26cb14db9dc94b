#include "console/Options.h"

namespace redund {

void registerConsoleCommands() {}
void RedDebug_2() {}
void runPartnersOption(std::uint8_t) {}

} // namespace redund
