/*
 * Keeps the record of a slot that the ladder and the blocks can share: who is registered, whose
 * type counts and who claims which point. copyClient gives an empty slot the type of its first
 * client; later clients do not change it. Blocks of another type stay registered but are no users.
 * removeClient undoes a registration and clears the slot after the last one.
 */
#include "areas/Slot.h"

#include "Handlers.h"

#include <algorithm>
#include <bit>
#include <cstring>

// --- points with an owner ------------------------------------------------------------------------

std::uint8_t pointsOfGroup(std::uint8_t type, std::uint8_t group) {
    const IoServerInfo& info = ksIoServerInfo[type];
    if (type == IO_8DI4DO)
        return group == 0 ? info.inPoints : group == 1 ? info.outPoints : 0;
    return group < info.outGroups ? info.outPoints : 0;
}

// A mixed module has eight places for its inputs, so its outputs begin at 8: group 1, point 2 is
// owner 10. Elsewhere the groups follow each other without gaps.
PointOwner* ownerOf(ConfModule& module, std::uint8_t group, std::uint8_t point) {
    if (point >= pointsOfGroup(module.type, group))
        return nullptr;
    const unsigned stride = module.type == IO_8DI4DO ? 8 : ksIoServerInfo[module.type].outPoints;
    return &module.owners[group * stride + point];
}

// --- clients -------------------------------------------------------------------------------------

IOClients usersOf(const ConfModule& module) {
    return module.blocksType == module.type ? module.clients : module.clients & ~IO_BLOCKS;
}

std::uint8_t declaredType(const ConfModule& module, IOClient client) {
    return client == IO_BLOCKS ? module.blocksType : module.type;
}

void setType(ConfModule& module, std::uint8_t type) {
    module.type = type;
    module.direction = getInOutType(type);
}

void setClients(ConfModule& module, IOClients clients) {
    module.clients = clients;
    module.registrations = static_cast<std::uint8_t>(std::popcount(clients));
}

/// The errors stay: the slot shows them until the next registration.
static void release(ConfModule& module) {
    const ConfModule old = module;
    module = {};
    setType(module, IO_NONE);
    module.error = old.error;
    std::memcpy(module.errorPoints, old.errorPoints, sizeof old.errorPoints);
}

void removeClient(ConfModule& module, IOClient client) {
    if (!(module.clients & client))
        return;
    // The number has to be read first, because both ways on from here clear the blocks' record.
    if (const auto hart = module.blocks.hartNumber(); hart && client == IO_BLOCKS)
        ulAllocHartModule &= ~(1u << *hart);
    setClients(module, static_cast<std::uint8_t>(module.clients & ~client));
    if (module.clients == 0)
        return release(module);

    for (PointOwner& owner : module.owners)
        owner.claims &= ~client;
    if (client == IO_BLOCKS) {
        module.blocks = {};
        module.blocksType = IO_NONE;
    } else {
        module.ladder = module.ladderStatus = {};
        // The blocks' type now counts, even if it differed from the ladder's, so usersOf includes
        // them again.
        setType(module, module.blocksType);
    }
}

void copyClient(const ConfModule& from, ConfModule& to, IOClient client) {
    if (!(from.clients & client))
        return;
    // Has to precede setClients, after which the slot no longer looks empty.
    if (to.clients == 0)
        setType(to, declaredType(from, client));
    setClients(to, to.clients | client);
    if (client == IO_BLOCKS) {
        to.blocks = from.blocks;
        to.blocksType = from.blocksType;
        if (const auto hart = to.blocks.hartNumber())
            ulAllocHartModule |= 1u << *hart;
        if (to.blocksType != to.type)
            to.error = SlotUsedBlock;
    } else {
        to.ladder = from.ladder;
        to.ladderStatus = from.ladderStatus;
    }
    // Adds this client's claims only; those of the other client in `to` remain.
    for (std::size_t i = 0; i < std::size(from.owners); ++i)
        to.owners[i].claims |= from.owners[i].claims & client;
}
