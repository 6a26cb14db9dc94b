/*
 * Maps view numbers to blocks of the data areas. numbered finds the family that a number falls
 * into and computes the block's first element; element turns a position in the block into a datum,
 * and put writes the 64 bytes through it. Bits and words share this path and differ in how many
 * fit into a block.
 */
#include "supervision/Views.h"

#include <1131/Program.h>

namespace ladder {
namespace {

struct Family {
    std::uint16_t firstNumber, views;
    DataKind kind;
};
constexpr Family FAMILIES[] = {
    {1, 48, DATA_BOOL},   // up to the last temporary bool
    {49, 16, DATA_POINT}, // 64 groups each
    {201, 768, DATA_LS},  // to 968
    {1225, 768, DATA_LD}, // to 1992
    {2249, 768, DATA_FS}, // to 3016
    {3273, 768, DATA_FD}, // to 4040
};

bool holdsBits(DataKind kind) {
    return kind == DATA_BOOL || kind == DATA_POINT;
}

} // namespace

std::optional<View> View::numbered(std::uint16_t number) {
    for (const Family& family : FAMILIES)
        if (number >= family.firstNumber && number < family.firstNumber + family.views) {
            View view{family.kind, 0};
            // View 203 is the third of the LS family and starts at (203 - 201) * 16 = 32; view 50
            // starts at point (50 - 49) * 512 = 512.
            view.first = (number - family.firstNumber) * view.elements();
            return view;
        }
    return std::nullopt;
}

std::uint16_t View::elements() const {
    return holdsBits(kind) ? BYTES * 8 : BYTES / sizeof(le32);
}

Datum View::element(std::uint16_t index) const {
    if (index >= elements())
        return {};
    const std::uint16_t place = first + index;
    // Points are counted without gaps here, so the place is converted to a channel number first.
    return {kind, kind == DATA_POINT ? channelNumber(place) : place};
}

void View::put(ByteWriter& out) const {
    for (std::uint16_t i = 0; i < elements();) {
        if (holdsBits(kind)) {
            std::uint8_t byte = 0;
            // i advances inside this loop; 512 bits are a multiple of 8, so it ends exactly at the
            // view's end.
            for (int bit = 0; bit < 8; ++bit)
                byte |= element(i++).bit() << bit;
            out.put(byte);
        } else {
            out.put(le32(element(i++).word()));
        }
    }
}

} // namespace ladder
