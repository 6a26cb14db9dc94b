// The console commands about this product: its identity and the module bus.
#pragma once

void registerProductCommands();
