/*
 * Gives a frame its size and CRC. The CRC runs from ucClass to the end that uiPackSize gives, so
 * seal() sets the size first.
 */
#include "link/Frame.h"

#include <Platform/Crc.h>
#include <Platform/Log.h>

#include <cstddef>

namespace redund {

std::uint32_t RedSyncFrame::crc() const {
    const Bytes covered = bytes().subspan(offsetof(FrameHead, ucClass));
    return crc32_calculate(covered.data(), covered.size());
}

void RedSyncFrame::seal(const ByteWriter& payload) {
    SoftAssertion(payload.good());
    uiPackSize = static_cast<std::uint16_t>(sizeof(FrameHead) + payload.size());
    ulPackCrc = crc();
}

} // namespace redund
