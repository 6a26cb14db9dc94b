// The ladder's tables as the partner of a pair brings them.
//
// They do not come through the staging record, so nothing has checked them, and what the engine
// derives from them does not come with them.
#pragma once

#include <1131/NvData.h>

struct ConfModule;

namespace ladder {

inline constexpr std::uint16_t NO_RANGE = 0xFFFF; ///< in SExtent: as 0

/// Whether every count and index that the engine relies on lies within its table. Programs, tags
/// and locators are checked where they are used.
bool isSound(const Nvol1131& tables);
/// Whether the slot refers to no other place of the tables than a record for its type of module.
/// The module scan writes there.
bool refersToRecord(const ConfModule& slot);

/// Before the partner's I/O configuration replaces this one: lets the copy of the 1131 block, which
/// belongs to this one, follow its data as the partner's block has done.
void moveBlockCopy(const Nvol1131& partners);
/// The partner has replaced a table of the configuration. Not during a pass.
void configurationReplaced();
/// It has brought another project, which begins on empty data as after a download. Those that the
/// program computes come only while it runs, and only over Ethernet.
void projectReplaced();

/// Before the ACTIVE compares its tables with a partner's: the results of the program get their
/// room, and so do the 1131 block's inputs if the partner takes them.
void makeRoomForResults(bool andInputs);

/// Whether one has been downloaded. The engine need not have started.
bool hasProgram();
/// Whether a tool is in the middle of a download. The engine need not have started.
bool isDownloadUnderWay();
/// Whether there is a program, and no other one is on its way.
bool isDownloadSettled();

} // namespace ladder
