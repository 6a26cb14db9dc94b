/*
 * Presents the I/O server's scattered variables as one item without copying them, sums it, and
 * takes a received one into use. The order of the pieces in ioServerImage() is the order in which
 * RedUpdateIO_S() reads them, so the two must change together.
 */
#include "mirror/IoServerImage.h"

#include "state/Records.h"
#include <1131/Mirrored.h>
#include <CommLib/Wire.h>
#include <Platform/Crc.h>
#include <rackio/ScanOwner.h>

#include <algorithm>
#include <ranges>

namespace redund {
namespace {

/// Later versions find out themselves who drives the scan.
bool carriesScanDriver() {
    // The partner's version decides: 40 still has the byte in the image, 41 does not.
    constexpr std::uint8_t FIRST_VERSION_WITHOUT = 41;
    return partner.identity.ucRdsmVersion < FIRST_VERSION_WITHOUT;
}

} // namespace

std::array<Bytes, 5> ioServerImage() {
    using hse::bytesOf;
    return {bytesOf(asConfModule1), bytesOf(asConfModule2), bytesOf(ucMIOClients),
            carriesScanDriver() ? bytesOf(ucCallMIOScan) : Bytes{}, bytesOf(ucActiveMioArea)};
}

std::uint32_t RedCalculateCrcOverIO_S() {
    std::uint32_t crc = 0;
    for (const Bytes piece : ioServerImage())
        crc = crc32_buffer_update(piece.data(), piece.size(), crc);
    return crc;
}

bool RedUpdateIO_S(Bytes image) {
    ByteReader in(image);
    const auto areas = in.records<ModuleArea>(2);
    const std::uint8_t clients = in.byte();
    // Without the byte the present owner is kept.
    const ScanOwner owner = carriesScanDriver() ? ScanOwner{in.byte()} : ucCallMIOScan;
    const std::uint8_t active = in.byte();
    // IOSTakeAreas() must stay last in the condition: it runs only once length, clients and
    // records have passed.
    if (!in.done() || clients > IO_BOTH ||
        !std::ranges::all_of(std::views::join(areas), ladder::refersToRecord) ||
        !IOSTakeAreas(areas[0], areas[1], active))
        return false;
    IOSTakeClients(clients, owner);
    return true;
}

} // namespace redund
