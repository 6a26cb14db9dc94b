// One slot of an area, as the parts of the shared configuration change it.
#pragma once

#include <rackio/ModuleAreas.h>

/// Types 0 and 1 say that the client has no module in the slot.
constexpr bool isModule(std::uint8_t type) {
    return type > IO_NOIO;
}

void setType(ConfModule& module, std::uint8_t type);
void setClients(ConfModule& module, IOClients clients);
/// Frees the slot when nobody else uses it.
void removeClient(ConfModule& module, IOClient client);
/// Takes over what the client registered in `from`. A type that the slot already has stays.
void copyClient(const ConfModule& from, ConfModule& to, IOClient client);

std::uint8_t declaredType(const ConfModule& module, IOClient client);

/// The outputs of the group; of a mixed module also its inputs, which come first.
std::uint8_t pointsOfGroup(std::uint8_t type, std::uint8_t group);
/// Null where there is no such point.
PointOwner* ownerOf(ConfModule& module, std::uint8_t group, std::uint8_t point);

/// The areas of a download: whether the backup is being prepared, and to begin with that.
bool downloadUnderWay();
void makeBackupTheNext();
/// The scan uses what both clients have declared.
void endDownloads();
