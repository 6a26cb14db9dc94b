// Restarts on request and after fatal errors. Each leaves a traceback event that tells why, as the
// watchdogs' own (SoftwareWatchdog.cpp) do.

#include <Platform/Hardware.h>

#include "CodePosition.h"
#include <Platform/NvRam.h>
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

namespace {

[[noreturn]] void fail(std::int32_t code, std::uint32_t pc, const char* file, std::uint16_t line,
                       bsp::ResetCause cause) {
    HrdwDisableInterrupts(); // nothing else runs in a module that has failed
    LogTracebackEvent(code, pc, HrdwGetThreadID(), file, line);
    const bool mayBeKept =
        cause == bsp::ResetCause::Fault && HrdwVerifyNVRamSignature() == NvRamState::Valid;
    if (bsp::isStarting() && !mayBeKept)
        bsp::endForMistake("Fatal error %d at position 0x%08X (%s, line %u)", code, pc,
                           baseName(file), line);
    if (!bsp::isStarting())
        savePersistencyNow();
    bsp::resetModule(cause);
}

} // namespace

void HrdwSystemErrorTrace(std::int32_t code, std::uint32_t pc, const char* file,
                          std::uint16_t line) {
    fail(code, pc, file, line, bsp::ResetCause::Outside);
}

void HrdwProcessorException(std::int32_t exception, std::uintptr_t pc, const char* name) {
    fail(exception, bsp::programPosition(reinterpret_cast<const void*>(pc)), name, 0,
         bsp::ResetCause::Fault);
}
