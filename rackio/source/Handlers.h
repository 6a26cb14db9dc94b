// The read and write handlers of the module types, for the table ksIoServerInfo.
//
// A handler exchanges one module's data with the images of the clients it serves. It makes one bus
// access for both.
#pragma once

#include <rackio/ModuleScan.h>

std::uint8_t IOSRdDI(std::uint8_t clients, ConfModule& module, std::uint8_t rack, std::uint8_t slot,
                     std::uint8_t groups);
std::uint8_t IOSWrDO(std::uint8_t clients, ConfModule& module, std::uint8_t rack, std::uint8_t slot,
                     std::uint8_t groups);
std::uint8_t IOSRd8DI4DO(std::uint8_t clients, ConfModule& module, std::uint8_t rack,
                         std::uint8_t slot, std::uint8_t groups);
std::uint8_t IOSWr8DI4DO(std::uint8_t clients, ConfModule& module, std::uint8_t rack,
                         std::uint8_t slot, std::uint8_t groups);
std::uint8_t IOSRdAI(std::uint8_t clients, ConfModule& module, std::uint8_t rack, std::uint8_t slot,
                     std::uint8_t groups);
std::uint8_t IOSWr4AO(std::uint8_t clients, ConfModule& module, std::uint8_t rack,
                      std::uint8_t slot, std::uint8_t groups);
std::uint8_t IOSRdPul(std::uint8_t clients, ConfModule& module, std::uint8_t rack,
                      std::uint8_t slot, std::uint8_t groups);
