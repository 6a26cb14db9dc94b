// The supervision service: hosts read and write the ladder's data by ID.
//
// A host asks for the ID of a tag, or of a view: a fixed block of a data area. With the ID it
// writes, and has the value published to it once a second. A user is a host's bit in a mask.
//
// An ID means the same for as long as any host holds it. It is freed when every host that was told
// it, or reads it, has released it or gone. A download of tags ends the IDs that are held; when no
// other is free they are given out again, those first that ended the longest ago. IDs do not
// survive a restart.
//
// Each request is served in the thread that brings it, and waits at most for a committed download
// to be taken over. Thread "1131 KT Supervision" publishes.
#pragma once

#include <1131/Datum.h>
#include <1131/HostProtocol.h>
#include <Redund/Redundancy.h>
#include <blocks/LadderBlock.h>

#include <optional>
#include <span>

/// Starts the thread.
void TaskManager_Initiate();

namespace ladder {

/// None without a flexible block of that tag, without such a tag or view, or without a free ID.
std::optional<STagID2> GetIDReq2_1131(const SupervisedName& name, std::uint16_t user);
std::optional<SViewTagID> GetViewIDReq_1131(const blocks::BlockTag& blockTag, std::uint16_t view,
                                            std::uint16_t user);

// A value is one byte for a point or bool, otherwise four, little-endian. A write reaches both
// modules of a pair.

HostResult CyclicReadIDReq_1131(std::span<const le16> ids, CyclicOperation operation,
                                std::uint16_t user);
HostResult WriteIDReq_1131(std::uint16_t id, std::span<const std::uint8_t> value);
HostResult WriteViewIDReq_1131(std::uint16_t id, std::uint16_t element,
                               std::span<const std::uint8_t> value);

/// What a write that has come from the partner names; it may not exist.
Datum targetOf(const redund::Write1131& write);
/// Whoever lets a host or a master write a datum tells so afterwards: what has been sent before,
/// to this module or to its partner, must not undo it.
void noteWriteFromOutside(const Datum& datum);
/// In this module, with that note.
void storeHostsValue(const Datum& datum, std::span<const std::uint8_t> value);
/// In this module, the ACTIVE, and in its partner.
void writeHostsValue(const Datum& datum, std::uint32_t bits);

/// Releases all that the users hold.
void UnregisterUserTargets_1131(std::uint16_t users);
/// A download has brought other tags: the IDs that hosts hold name nothing any more.
void tagsReplaced();

} // namespace ladder
