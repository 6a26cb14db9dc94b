// The way of a change into the file: it wakes "Context", which starts the platform's save timer
// unless that runs; the timer wakes "MngrWrt", which writes all images. A reset writes them itself.
//
// Nothing between the opening and the closing of the file makes a kernel call, so the file always
// holds the images of one moment.

#include <CommLib/Persistence.h>

#include "stack/Ean.h"
#include "stack/Segments.h"
#include <CommLib/Stack.h>
#include <CommLib/Trace.h>
#include <Platform/Persistency.h>
#include <Platform/Traceback.h>
#include <bsp/KeptMemory.h>

#include <utility>

namespace hse {
namespace {

HSE_COUNTER(numOfContextChanges);
HSE_COUNTER(numOfWakeUpsForSaving);
HSE_COUNTER(numOfConfigurationSaves);

constexpr std::size_t FILE_SIZE = 20480;
constexpr std::uint16_t READ_ERROR_LINE = 123;
constexpr std::uint16_t WRITE_ERROR_LINE = 248;

HseHandle changingEvent = 0;
HseHandle saveEvent = 0;
bool unsaved = false;

/// Stands for what is in the file, where the build looks for all that is kept. Never used.
[[gnu::used]] NV_MIRRORED StoredRecord storedRecord;

std::array<std::uint8_t, FILE_SIZE> mirror;
std::size_t mirrorLength = 0;

void recordError(const char* text, std::uint16_t line) {
    LogTracebackEvent(TRACEBACK_PERSISTENCY, GetCurPC(), HrdwGetThreadID(), text, line);
}

/// After a failure the changes stay unsaved, for the next save or the next reset.
void saveChanges() {
    if (!unsaved)
        return;
    if (!InitiateWrite())
        return HSE_FAILURE(MODULE_PERSISTENCY,
                           "Mngr_WriteSegment: Could not save data due to InitiateWrite Failure.");
    const bool written = CEan::Hse_WriteSegment();
    unsaved = !(TerminateWrite() && written);
    if (!unsaved)
        ++numOfConfigurationSaves;
    else
        recordError("HSE PST WR ERR", WRITE_ERROR_LINE);
}

void ContextChangingThread(std::uintptr_t) {
    while (HseWaitForEvent(changingEvent, WAIT_FOREVER)) {
        trace(Log::Persistence,
              "ContextChangingThread[%u] woke up. Informing that context has changed.",
              numOfContextChanges.value);
        HsePersistencyContextChanging();
        trace(
            Log::Persistence,
            "ContextChangingThread[%u]: platform informed. Mngr_WriteSegment should wake up soon.",
            numOfContextChanges.value);
    }
}

void HseSaveConfigData() {
    HseSetEvent(saveEvent);
    trace(Log::Persistence, "HseSaveConfigData: saveEvent 0x%X set.",
          static_cast<unsigned>(saveEvent));
}

void Mngr_WriteSegment(std::uintptr_t) {
    while (HseWaitForEvent(saveEvent, WAIT_FOREVER)) {
        const StackLock lock; // no change is half made
        const std::uint32_t round = ++numOfWakeUpsForSaving;
        trace(Log::Persistence, "Mngr_WriteSegment[%u] woke up for saving data. Reason Code = 2",
              round);
        trace(Log::Persistence, "Mngr_WriteSegment[%u]: initiating write.", round);
        saveChanges();
        trace(Log::Persistence, "Mngr_WriteSegment[%u] leaving with final Status = %d", round,
              unsaved ? -1 : 0);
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
    trace(Log::Persistence, "Mngr_ReadSegment called.");
    trace(Log::Persistence, "Mngr_ReadSegment: initiating read.");
    if (!InitiateRead()) {
        trace(Log::Progress, "Mngr_ReadSegment: Starting up with default values.");
        return false;
    }
    trace(Log::Persistence, "Mngr_ReadSegment: there is non-volatile data. So, read it ahead.");
    trace(Log::Persistence, "Mngr_ReadSegment: calling CEan::Hse_ReadSegment.");
    const bool read = CEan::Hse_ReadSegment();
    trace(Log::Persistence, "Mngr_ReadSegment: CEan::Hse_ReadSegment returned Status = %d.",
          read ? 0 : -1);
    if (!read)
        recordError("HSE PST RD ERR", READ_ERROR_LINE);
    trace(Log::Persistence, "Mngr_ReadSegment: terminating read.");
    TerminateRead();
    trace(Log::Persistence, "Mngr_ReadSegment: leaving with stts=%d and pwrUpType=%d.",
          read ? 0 : -1, !read);
    return read;
}

} // namespace hse

using namespace hse;

bool InitializePersistencyResources() {
    saveEvent = HseCreateEvent("NvSaveEv");
    changingEvent = HseCreateEvent("NvChgEv");
    setPersistencySave({.soon = HseSaveConfigData, .now = saveChanges});
    const auto created = [](HseHandle handle, const char* what) {
        if (!handle)
            trace(Log::Errors, "InitializePersistencyResources: %s not created.", what);
        return handle != 0;
    };
    return created(saveEvent, "saveEvent") && created(changingEvent, "changingEvent") &&
           created(HseCreateTask(Mngr_WriteSegment, 0, "MngrWrt", STACK_PRIORITY), "saveThread") &&
           created(HseCreateTask(ContextChangingThread, 0, "Context", STACK_PRIORITY),
                   "changingThread");
}

void SetContextChanging() {
    unsaved = true;
    trace(Log::Persistence, "SetContextChanging[%u] called.", ++numOfContextChanges);
    HseSetEvent(changingEvent);
}
