// The threads of the configuration service. Each does one pass of its work after the other.
#pragma once

#include <cstdint>

void FcpiTask(std::uintptr_t, std::uintptr_t);      ///< "Fcpi"
void DiscoveryTask(std::uintptr_t, std::uintptr_t); ///< "DEVQKICL"
void LinksTask(std::uintptr_t, std::uintptr_t);     ///< "DEVTCPCL"
void AnnunTask(std::uintptr_t, std::uintptr_t);     ///< "KT_ANNUN"
