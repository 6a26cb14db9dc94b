// Every restart of the module passes through here and leaves a traceback event that tells why.

#include <Platform/Hardware.h>

#include "CodePosition.h"
#include <Platform/Persistency.h>
#include <Platform/Traceback.h>
#include <bsp/Guard.h>
#include <bsp/Reset.h>

void HrdwShutdownNow() {
    LogTracebackEvent(TRACEBACK_RESET_REQUEST, GetCurPC(), HrdwGetThreadID(), "RST REQ", 0);
    savePersistencyNow();
    bsp::resetModule();
}

void HrdwRunMonitor() {
    HrdwShutdownNow();
}

void HrdwSystemErrorTrace(std::int32_t code, std::uint32_t pc, const char* file,
                          std::uint16_t line) {
    HrdwDisableInterrupts(); // nothing else runs in a module that has failed
    LogTracebackEvent(code, pc, HrdwGetThreadID(), file, line);
    if (bsp::isStarting())
        bsp::endForMistake("Fatal error %d at position 0x%08X (%s, line %u)", code, pc,
                           baseName(file), line);
    savePersistencyNow();
    bsp::resetModule();
}

void HrdwProcessorException(std::int32_t exception, std::uintptr_t pc) {
    HrdwSystemErrorTrace(exception, bsp::programPosition(reinterpret_cast<const void*>(pc)),
                         "EXCEPTION", 0);
}
