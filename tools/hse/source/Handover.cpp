#include "Handover.h"

#include <blocks/names/Control.h>

#include <thread>

namespace hsehost {
namespace {

constexpr std::uint8_t AUTO = InvBitString(blocks::AUTO);
constexpr std::uint8_t CAS = blocks::InvBitString(blocks::CAS | blocks::AUTO);

std::uint8_t readMode(Session& session, const Block& block, std::string_view element) {
    return session.read(block.objectOf("MODE_BLK." + std::string(element))).at(0);
}

} // namespace

bool Handover::isHeld(const Block& block) const {
    return _site.notes.noteOf(block.index).resting == CAS &&
           readMode(_site.session, block, "TARGET") == AUTO;
}

/// By the setpoint, in the units of PV_SCALE. Other blocks have no ends.
bool Handover::isAtEnd(const Block& block) const {
    const std::uint16_t scale = block.type->indexOf(blocks::names::PV_SCALE);
    if (scale == 0)
        return false;
    const auto [eu100, eu0] =
        _site.session.read<std::array<befloat, 2>>(application(block.index + scale));
    const float value = _site.session.read<befloat>(block.objectOf("SP.VALUE"));
    const float fraction = (value - eu0) / (eu100 - eu0);
    constexpr float NEAR = 0.001f;
    return !(fraction > NEAR && fraction < 1 - NEAR);
}

void Handover::hold(const Block& block) {
    const bool isNew = std::ranges::none_of(
        _held, [&](const Held& held) { return held.block.index == block.index; });
    if (!isHeld(block)) {
        if (readMode(_site.session, block, "TARGET") != CAS)
            return;
        Note note = _site.notes.noteOf(block.index);
        note.resting = CAS;
        _site.notes.note(block.index, note);
        try {
            _site.session.write(block.objectOf("MODE_BLK.TARGET"), AUTO);
        } catch (const Refusal&) { // it may only be in Cas
            return;
        }
    }
    if (isNew)
        _held.push_back({block, isAtEnd(block)});
}

void Handover::release(const Block& block) {
    if (!isHeld(block))
        return;
    _site.session.write(block.objectOf("MODE_BLK.TARGET"), CAS);
    Note note = _site.notes.noteOf(block.index);
    note.resting = 0;
    _site.notes.note(block.index, note);
}

void Handover::release(std::chrono::milliseconds macrocycle) {
    constexpr int HANDSHAKE = 8; // macrocycles, through a splitter and a master
    for (const bool atEnd : {false, true}) {
        std::vector<Block> returning;
        for (const Held& held : _held)
            if (held.isAtEnd == atEnd)
                returning.push_back(held.block);
        for (const Block& block : returning)
            release(block);
        const auto isBack = [&](const Block& block) {
            return readMode(_site.session, block, "ACTUAL") == InvBitString(blocks::CAS);
        };
        const auto end = Clock::now() + HANDSHAKE * macrocycle;
        while (!atEnd && returning.size() < _held.size() && Clock::now() < end &&
               !std::ranges::all_of(returning, isBack))
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    _held.clear();
}

} // namespace hsehost
