// The persistency file "PERSIST.BIN" in the journaling file area: segments one behind the other,
// 20480 bytes in all. A write that TerminateWrite has not ended leaves the file as it was before.
#pragma once

#include <cstdint>

bool InitiateWrite(); ///< false, with a soft assertion, while another one is open
std::uint32_t WriteSegment(const void* data, std::uint32_t length); ///< bytes written
bool TerminateWrite();                                         ///< whether the file is complete
bool InitiateRead();                                           ///< whether the file exists
std::uint32_t ReadSegment(void* buffer, std::uint32_t length); ///< bytes read
void TerminateRead();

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
