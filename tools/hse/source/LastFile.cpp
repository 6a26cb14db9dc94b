#include "LastFile.h"

#include <Platform/Crc.h>

namespace hsehost {
namespace {

// --- check sums ----------------------------------------------------------------------------------

std::uint32_t extended(std::uint32_t checkSum, const Strategy::Setting& setting) {
    const auto& [parameter, relativeIndex, element, ordinal] = setting.item;
    const std::array<std::uint8_t, 1> elements{element};
    const Buffer bytes = joined(be16(relativeIndex), be16(ordinal), elements, setting.value);
    return crc32_buffer_update(bytes.data(), bytes.size(), checkSum);
}

std::uint32_t checkSumOf(const Strategy::Block& lines) {
    std::uint32_t sum = 0;
    for (const Strategy::Setting& setting : lines.settings)
        sum = extended(sum, setting);
    return sum;
}

constexpr unsigned SUM_BITS = 24;
constexpr std::uint32_t SUM = (1 << SUM_BITS) - 1;

/// Never 0, which stands for no line.
std::uint32_t shortSumOf(const Strategy::Setting& setting) {
    return std::max(extended(0, setting) & SUM, 1u);
}

// --- notes about single lines --------------------------------------------------------------------

/// Three lines share a note.
using Sums = std::array<std::uint32_t, 3>;

/// Tells such a note from others. The module would take one without it for a link that leaves the
/// device, and refuse another one.
constexpr std::uint32_t IS_OF_LINES = 1 << SUM_BITS;

Note noteOf(const Sums& sums) {
    return {.sum = sums[0] | sums[1] << SUM_BITS,
            .number = IS_OF_LINES | (sums[2] & 0xFF) << 16 | sums[1] >> 8,
            .target = static_cast<std::uint8_t>(sums[2] >> 8),
            .resting = static_cast<std::uint8_t>(sums[2] >> 16)};
}

/// What a tool of another version has left about a setpoint, at the parameter itself.
Note olderNoteOf(const Strategy::Setting& setting) {
    return {.sum = extended(0, setting), .number = 1 << 16};
}

Sums sumsIn(const Note& note) {
    if (note.number >> SUM_BITS != IS_OF_LINES >> SUM_BITS)
        return {};
    return {note.sum & SUM, note.sum >> SUM_BITS | (note.number & 0xFFFF) << 8,
            (note.number >> 16 & 0xFF) | note.target << 8 | note.resting << 16};
}

// --- where the notes lie -------------------------------------------------------------------------

/// That the module has a mark. No block has that index.
constexpr std::uint32_t OF_MARK = 1;

/// In the note at a block's own index.
constexpr std::uint32_t IS_COMPLETE = 1, IS_HALF_MADE = 2;

/// About all lines of a block: at the counter of its changes. The note also tells the millisecond
/// behind the one in which the block starts. Those about single lines follow.
std::uint32_t placeOfLines(const Block& block) {
    return block.objectOf("ST_REV").index;
}

} // namespace

void noteHalfMade(Wiring& notes, const Block& block) {
    notes.note(block.index, {.sum = IS_HALF_MADE});
}

bool isHalfMade(const Wiring& notes, const Block& block) {
    return notes.noteOf(block.index).sum == IS_HALF_MADE;
}

bool hadLines(const Wiring& notes, const Strategy::Block& wanted, const Block& block) {
    const Note note = notes.noteOf(placeOfLines(block));
    return note == Note{} || note.sum == checkSumOf(wanted);
}

std::optional<std::uint32_t> offsetBefore(const Wiring& notes, const Block& block) {
    const std::uint32_t next = notes.noteOf(placeOfLines(block)).number;
    return next == 0 ? std::nullopt : std::optional(next - 1);
}

/// The mark is a value that the module loses when all blocks return to their defaults. The notes,
/// and the links beside them, outlive that.
LastFile::LastFile(Session& session, Wiring& notes, const Block& resource)
    : _session(session), _notes(notes), _markPlace(resource.objectOf("TEST_RW.5")),
      _isMarked(session.read(_markPlace).at(0) != 0),
      _isForgetting(!_isMarked && notes.noteOf(OF_MARK) != Note{}) {}

std::vector<bool> LastFile::had(const Block& block, const Strategy::Block& lines) const {
    std::vector<bool> known(lines.settings.size());
    if (_isForgetting)
        return known;
    const Note all = _notes.noteOf(placeOfLines(block));
    if (all != Note{} && all.sum == checkSumOf(lines)) {
        known.flip();
        return known;
    }
    std::set<std::uint32_t> sums;
    for (std::uint32_t place = placeOfLines(block) + 1; block.has(place); ++place)
        for (const std::uint32_t sum : sumsIn(_notes.noteOf(place)))
            sums.insert(sum);
    for (std::size_t i = 0; i < known.size(); ++i) {
        const Strategy::Setting& setting = lines.settings[i];
        known[i] = sums.contains(shortSumOf(setting)) ||
                   _notes.noteOf(block.objectOf(setting.item).index) == olderNoteOf(setting);
    }
    return known;
}

std::uint8_t LastFile::targetOf(const Block& block) const {
    return _isForgetting ? std::uint8_t{0} : _notes.noteOf(block.index).target;
}

void LastFile::noteLines(const Block& block, const Strategy::Block& lines, std::uint32_t start) {
    std::uint32_t place = placeOfLines(block);
    _notes.note(place, {.sum = checkSumOf(lines), .number = start});
    for (std::size_t first = 0; block.has(++place); first += Sums{}.size()) {
        Sums sums{};
        for (std::size_t i = first; i < std::min(first + sums.size(), lines.settings.size()); ++i)
            sums[i - first] = shortSumOf(lines.settings[i]);
        _notes.note(place, sums == Sums{} ? Note{} : noteOf(sums));
    }
}

void LastFile::note(const Block& block, const Strategy::Block& lines, std::uint8_t target) {
    _notes.note(block.index, {.sum = IS_COMPLETE, .target = target});
    noteLines(block, lines, lines.offset ? *lines.offset + 1 : 0);
}

void LastFile::forgetOthers(const Block& block, Strategy::Block lines,
                            const std::vector<bool>& known) {
    std::size_t i = 0;
    std::erase_if(lines.settings, [&](const Strategy::Setting&) { return !known[i++]; });
    noteLines(block, lines, _notes.noteOf(placeOfLines(block)).number);
}

void LastFile::forgetTarget(const Block& block) {
    Note note = _notes.noteOf(block.index);
    note.target = 0;
    _notes.note(block.index, note);
}

void LastFile::mark() {
    if (_isMarked)
        return;
    try {
        _session.write(_markPlace, std::uint8_t{1});
        _notes.note(OF_MARK, {.sum = 1});
    } catch (const Refusal&) { // the blocks are locked: the next download tries again
    }
    _isMarked = true;
}

} // namespace hsehost
