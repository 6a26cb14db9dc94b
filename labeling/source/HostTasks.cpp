#include "HostTasks.h"

#include <1131/ConfigurationService.h>
#include <Platform/Rtos.h>

void FcpiTask(std::uintptr_t, std::uintptr_t) {
    for (;; RTOS_Sleep(10)) {
        pFcpi->run();
        // Next: the Modbus settings that wait to be applied.
    }
}

void DiscoveryTask(std::uintptr_t, std::uintptr_t) {
    for (;;)
        pFcpi->links.discovery.OnReceive();
}

void LinksTask(std::uintptr_t, std::uintptr_t) {
    for (;;)
        pFcpi->links.OnTCPReceive();
}

void AnnunTask(std::uintptr_t, std::uintptr_t) {
    for (;; RTOS_Sleep(2000))
        pFcpi->links.OnTimer();
}
