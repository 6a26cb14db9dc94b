// The persistency file "PERSIST.BIN" in the journaling file area: sequential segments of up to
// 20480 bytes. A write that TerminateWrite has not ended leaves the file as it was before.
#pragma once

#include <cstdint>

int InitiateWrite(); ///< 1 when ready, 0 with a soft assertion otherwise
std::uint32_t WriteSegment(const void* data, std::uint32_t length); ///< bytes written
int TerminateWrite();                                               ///< 1 when the file is complete
int InitiateRead();                                                 ///< 1 when it exists
std::uint32_t ReadSegment(void* buffer, std::uint32_t length);      ///< bytes read
int TerminateRead();

/// How the owner of the file's contents saves them.
struct PersistencySave {
    void (*soon)(); ///< from a timer: wakes the thread that does it
    void (*now)();  ///< before a reset: does it without waiting, if anything has changed
};
void setPersistencySave(const PersistencySave& save);

/// Counts the complete writes of the file; 0 while it does not exist.
std::uint32_t persistencyWrites();

/// Schedules a save half a second from now, unless one is scheduled already.
void HsePersistencyContextChanging();
/// For the last moment before a reset.
void savePersistencyNow();
