// Where the module can be reached from outside: one table of its services.
#pragma once

#include <string>

/// What keeps a service from listening, with the setting that moves it; empty when nothing does.
std::string servicesObjection();

/// Prints one line for each service with its addresses.
void showServices();
