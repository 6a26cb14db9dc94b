// The way of a change into the file: it wakes "Context", which starts the platform's save timer
// unless that runs; the timer wakes "MngrWrt", which writes all images. A reset writes them itself.
//
// Nothing between the opening and the closing of the file makes a kernel call, so the file always
// holds the images of one moment.

#include <CommLib/Persistence.h>

#include "stack/Ean.h"
#include <CommLib/Stack.h>
#include <CommLib/Trace.h>
#include <Platform/Persistency.h>
#include <Platform/Traceback.h>

#include <utility>

namespace hse {
namespace {

HSE_COUNTER(numOfContextChanges);
HSE_COUNTER(numOfConfigurationSaves);

constexpr std::size_t FILE_SIZE = 20480;
constexpr std::uint16_t READ_ERROR_LINE = 123;
constexpr std::uint16_t WRITE_ERROR_LINE = 248;

HseHandle changingEvent = 0;
HseHandle saveEvent = 0;
bool unsaved = false;

std::array<std::uint8_t, FILE_SIZE> mirror;
std::size_t mirrorLength = 0;

void recordError(const char* text, std::uint16_t line) {
    LogTracebackEvent(TRACEBACK_PERSISTENCY, GetCurPC(), HrdwGetThreadID(), text, line);
}

void saveChanges() {
    if (!std::exchange(unsaved, false))
        return;
    if (!InitiateWrite())
        return HSE_FAILURE(MODULE_PERSISTENCY,
                           "Mngr_WriteSegment: Could not save data due to InitiateWrite Failure.");
    const bool written = CEan::Hse_WriteSegment();
    if (TerminateWrite() && written)
        ++numOfConfigurationSaves;
    else
        recordError("HSE PST WR ERR", WRITE_ERROR_LINE);
}

void ContextChangingThread(std::uintptr_t) {
    while (HseWaitForEvent(changingEvent, WAIT_FOREVER) == HSE_OK) {
        trace(Log::Persistence,
              "ContextChangingThread[%u] woke up. Informing that context has changed.",
              numOfContextChanges.value);
        HsePersistencyContextChanging();
    }
}

void HseSaveConfigData() {
    HseSetEvent(saveEvent);
}

void Mngr_WriteSegment(std::uintptr_t) {
    while (HseWaitForEvent(saveEvent, WAIT_FOREVER) == HSE_OK) {
        const StackLock lock; // no change is half made
        trace(Log::Persistence, "Mngr_WriteSegment[%u]: initiating write.",
              numOfConfigurationSaves.value);
        saveChanges();
    }
}

} // namespace

void HseCopyMjfMirror() {
    mirrorLength = InitiateRead() ? ReadSegment(mirror.data(), mirror.size()) : 0;
    TerminateRead();
}

Bytes mjfMirror() {
    return {mirror.data(), mirrorLength};
}

bool Mngr_ReadSegment() {
    trace(Log::Persistence, "Mngr_ReadSegment: initiating read.");
    if (!InitiateRead()) {
        trace(Log::Progress, "Mngr_ReadSegment: Starting up with default values.");
        return false;
    }
    trace(Log::Persistence, "Mngr_ReadSegment: there is non-volatile data. So, read it ahead.");
    const bool read = CEan::Hse_ReadSegment();
    if (!read)
        recordError("HSE PST RD ERR", READ_ERROR_LINE);
    trace(Log::Persistence, "Mngr_ReadSegment: terminating read.");
    TerminateRead();
    return read;
}

} // namespace hse

using namespace hse;

bool InitializePersistencyResources() {
    saveEvent = HseCreateEvent("NvSaveEv");
    changingEvent = HseCreateEvent("NvChgEv");
    setPersistencySave({.soon = HseSaveConfigData, .now = saveChanges});
    return saveEvent && changingEvent &&
           HseCreateTask(Mngr_WriteSegment, 0, "MngrWrt", STACK_PRIORITY) &&
           HseCreateTask(ContextChangingThread, 0, "Context", STACK_PRIORITY);
}

void SetContextChanging() {
    unsaved = true;
    trace(Log::Persistence, "SetContextChanging[%u] called.", ++numOfContextChanges);
    HseSetEvent(changingEvent);
}
