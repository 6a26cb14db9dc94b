/*
 * Keeps, in the notes beside a module's links, what a download did with each block and check sums
 * of the lines of its file. A block's own note holds state, return mode, setpoint and target; the
 * note at ST_REV is a header for the line notes that follow it. A download calls forget before it
 * writes, take when the block has its values, and mark at the very end. The next one compares its
 * lines with the sums through had and leftBy. If the mark's value is lost but its note is there,
 * the module has returned to defaults and the noted lines and targets no longer count.
 */
#include "module/Notes.h"

#include <Platform/Crc.h>

namespace hsehost {
namespace {

// Three sums of 24 bits fill the 72 bits that a note has for them: 32 in sum, 24 in number, and 8
// each in target and mode.
constexpr unsigned SUM_BITS = 24;
constexpr std::uint32_t SUM = (1 << SUM_BITS) - 1;

/// Stands for all lines of the parameter while a download changes it.
std::uint32_t markOf(const Item& item) {
    // Without value bytes and with element 0, the sum depends on the parameter alone, so it can be
    // found again whatever value the parameter has by then.
    return sumOf({0, {item.parameter, item.relativeIndex, 0, item.ordinal}, {}});
}

// The exact reverse of noteWith; both have to change together. The bits of number above the lower
// 24 are left out, as they belong to no sum.
Sums sumsIn(const Note& note) {
    return {note.sum & SUM, note.sum >> SUM_BITS | (note.number & 0xFFFF) << 8,
            (note.number >> 16 & 0xFF) | note.target << 8 | note.mode << 16};
}

// Rounds up: 3 lines take one note, 4 take two, and none take none. The result fits its byte up to
// 765 lines.
std::uint8_t notesFor(std::size_t lines) {
    return static_cast<std::uint8_t>((lines + Sums{}.size() - 1) / Sums{}.size());
}

std::uint32_t placeOfLines(const Block& block) {
    // The note at this place is the header: number is the start offset plus one, and target the
    // count of line notes. The lines begin at the next place.
    return block.objectOf("ST_REV").index;
}

} // namespace

std::uint32_t sumOf(const Strategy::Setting& setting) {
    const auto& [parameter, relativeIndex, element, ordinal] = setting.item;
    const std::array<std::uint8_t, 1> elements{element};
    // The byte order is fixed, so each computer gets the same sum. Only the bytes that the line
    // names count.
    const Buffer bytes = joined(be16(relativeIndex), be16(ordinal), elements,
                                Bytes(setting.value).first(setting.named));
    return std::max(crc32_buffer_update(bytes.data(), bytes.size(), 0) & SUM, 1u);
}

Note noteWith(const Sums& sums) {
    // The sums 0x111111, 0x223344 and 0x556677 give sum 0x44111111, the lower bits 0x772233 of
    // number, target 0x66 and mode 0x55.
    return {.number = Note::OF_LINES | (sums[2] & 0xFF) << 16 | sums[1] >> 8,
            .sum = sums[0] | sums[1] << SUM_BITS,
            .target = static_cast<std::uint8_t>(sums[2] >> 8),
            .mode = static_cast<std::uint8_t>(sums[2] >> 16)};
}

/// The mark is a value that the module loses when all blocks return to their defaults. The notes,
/// and the links beside them, outlive that.
Notes::Notes(Session& session, Wiring& wiring, const Block& resource)
    : _session(session), _wiring(wiring), _markPlace(resource.objectOf("TEST_RW.5")),
      _isMarked(session.read(_markPlace).at(0) != 0),
      _isForgetting(!_isMarked && wiring.noteOf(Note::OF_MARK) != Note{}) {}

// --- states --------------------------------------------------------------------------------------

Note Notes::noteOf(const Block& block) const {
    // What this download has noted goes before what the module holds, so a state is known even if
    // the module could not store it.
    const auto known = _ofBlocks.find(block.index);
    return known == _ofBlocks.end() ? _wiring.noteOf(block.index) : known->second;
}

void Notes::note(const Block& block, const Note& note) {
    _ofBlocks[block.index] = note;
    _wiring.note(block.index, note);
}

void Notes::set(const Block& block, State state, std::uint8_t mode, float setpoint) {
    // Starts from the present note, as target is what the last file gave and has to outlive a
    // change of state.
    Note next = noteOf(block);
    next.sum = static_cast<std::uint32_t>(state);
    next.number = std::bit_cast<std::uint32_t>(setpoint);
    next.mode = mode;
    note(block, next);
}

void Notes::changeSetpoint(const Block& block, Bytes value) {
    // The setpoint is taken from the last four bytes, so bytes in front of it do not matter. State
    // and mode stay as they are.
    if (const std::uint8_t mode = waitsFor(block); mode != 0 && value.size() >= sizeof(befloat))
        set(block, stateOf(block), mode, answered<befloat>(value.last(sizeof(befloat))));
}

std::uint8_t Notes::waitsFor(const Block& block) const {
    const bool waits = stateOf(block) != State::Resting && isInWaitingMode(block);
    return waits ? returnOf(block) : std::uint8_t{0};
}

bool Notes::isInWaitingMode(const Block& block) const {
    const std::uint8_t mode = returnOf(block);
    // The target is read from the module each time, as an operator may have changed it since the
    // note was made. Without a return mode, nothing is read.
    return mode != 0 && readModes(_session, block).target == waitingModeOf(mode);
}

// --- lines ---------------------------------------------------------------------------------------

std::vector<std::uint32_t> Notes::linesOf(const Block& block) const {
    std::vector<std::uint32_t> lines;
    // Places whose note is not one of lines are passed over, and the zeros that fill up a note are
    // erased below.
    for (std::uint32_t place = placeOfLines(block) + 1; block.has(place); ++place)
        if (const Note note = _wiring.noteOf(place); note.isOfLines())
            std::ranges::copy(sumsIn(note), std::back_inserter(lines));
    std::erase(lines, 0);
    return lines;
}

bool Notes::areAll(const Block& block, const std::vector<std::uint32_t>& noted) const {
    // For 7 lines the header says 3 notes. If one of them is gone, at most 6 sums are left, which
    // make 2, and the notes are known to be incomplete.
    return notesFor(noted.size()) >= _wiring.noteOf(placeOfLines(block)).target;
}

bool Notes::had(const Block& block, const Strategy::Setting& line) const {
    if (_isForgetting || _wiring.noteOf(placeOfLines(block)) == Note{})
        return false;
    const std::vector<std::uint32_t> noted = linesOf(block);
    const auto has = [&noted](std::uint32_t sum) { return std::ranges::count(noted, sum) > 0; };
    // A mark outweighs the line's own sum, as the value may have been overwritten after the line
    // was noted.
    return !areAll(block, noted) || (has(sumOf(line)) && !has(markOf(line.item)));
}

std::vector<Strategy::Setting> Notes::leftBy(const Block& block,
                                             const Strategy::Block& lines) const {
    std::vector<std::uint32_t> noted = linesOf(block);
    if (_isForgetting || !areAll(block, noted))
        return {};
    // What remains are sums of lines that the new file no longer has, and marks.
    for (const Strategy::Setting& line : lines.settings)
        std::erase(noted, sumOf(line));
    std::vector<Strategy::Setting> left;
    for (std::uint16_t i = 1; i < block.type->numberOfParameters && !noted.empty(); ++i) {
        const blocks::Parameter* const parameter = block.type->find(i);
        const blocks::DataType& type = *parameter->type;
        // A sum does not tell its value, so the present values are tried against the sums. One
        // that was changed since matches none and is not reported.
        const Buffer present = _session.read(application(block.index + i));
        // A mark says only that something in the parameter was changed, so the whole of it is
        // reported.
        if (std::erase(noted, markOf({parameter, i})) > 0)
            left.push_back({0, {parameter, i}, present});
        for (std::uint8_t element = 0; element <= type.elements.size(); ++element) {
            const Item item{parameter, i, element};
            // A line may name just the first entries of a list, so each length is tried: with
            // entries of 4 bytes in 16, these are 4, 8, 12 and 16. Anything else is tried in full
            // size only.
            const bool isList = element == 0 && type.code == blocks::ObjectCode::Array;
            const std::size_t step = isList ? type.elements[0] : item.size();
            for (std::size_t size = step; size <= item.size(); size += step) {
                const auto first = present.begin() + type.range(element).offset;
                const Strategy::Setting line{
                    0, item, Buffer(first, first + static_cast<std::ptrdiff_t>(size))};
                if (std::erase(noted, sumOf(line)) > 0)
                    left.push_back(line);
            }
        }
    }
    return left;
}

bool Notes::isHalfWay(const Block& block, const Item& item) const {
    return std::ranges::count(linesOf(block), markOf(item)) > 0;
}

std::optional<std::uint32_t> Notes::offsetOf(const Block& block) const {
    const std::uint32_t next = _wiring.noteOf(placeOfLines(block)).number;
    // The offset is stored plus one, so that 0 can mean none: 0 ms is noted as 1, and 250 ms as
    // 251.
    return next == 0 ? std::nullopt : std::optional(next - 1);
}

std::uint8_t Notes::targetOf(const Block& block) const {
    return _isForgetting ? std::uint8_t{0} : blocks::InvBitString(noteOf(block).target);
}

/// A download may end between any two messages. A line that was noted and still is must not be
/// missing then: so lines that move to the front are written from there, and others from the back.
void Notes::noteLines(const Block& block, const Strategy::Block& lines, std::uint32_t start) {
    const std::size_t count = lines.settings.size();
    std::uint32_t place = placeOfLines(block);
    // The header counts the notes that all lines need, even if the block has fewer places. That is
    // how areAll later sees that some are not there.
    std::vector<std::pair<std::uint32_t, Note>> notes{
        {place, {.number = start, .target = notesFor(count)}}};
    for (std::size_t first = 0; block.has(++place); first += Sums{}.size()) {
        Sums sums{};
        for (std::size_t i = first; i < std::min(first + sums.size(), count); ++i)
            sums[i - first] = sumOf(lines.settings[i]);
        // Places behind the last line get an empty note, which removes lines of the file before.
        notes.emplace_back(place, sums == Sums{} ? Note{} : noteWith(sums));
    }
    // If X comes in front of A B C D, the notes become X A B and C D. Written from the back, C is
    // in the second note before the first one loses it. If A is dropped instead, D has to reach
    // the first note before the second is emptied.
    if (count > linesOf(block).size())
        std::ranges::reverse(notes);
    for (const auto& [index, note] : notes)
        _wiring.note(index, note);
}

void Notes::take(const Block& block, Strategy::Block lines, std::uint8_t target) {
    // A line without value bytes would have the same sum as the mark of its parameter, and would
    // look like a download that was broken off.
    std::erase_if(lines.settings, [](const Strategy::Setting& one) { return one.named == 0; });
    Note next = noteOf(block);
    // A waiting block still needs its return mode and setpoint, so these stay; for any other the
    // note starts afresh. The target is set after that, as the fresh note has none.
    if (waitsFor(block))
        next.sum = static_cast<std::uint32_t>(State::Waiting);
    else
        next = {.sum = static_cast<std::uint32_t>(State::Settled)};
    next.target = blocks::InvBitString(target);
    // First the lines: those of a block that is no new one any more would count as new without
    // them.
    noteLines(block, lines, lines.offset ? *lines.offset + 1 : 0);
    note(block, next);
}

void Notes::forget(const Block& block, const std::vector<Item>& lines) {
    const std::vector<std::uint32_t> noted = linesOf(block);
    std::set<std::uint32_t> marks;
    // A mark that is there already, from a download that broke off, takes no second place.
    for (const Item& item : lines)
        if (const std::uint32_t mark = markOf(item); std::ranges::count(noted, mark) == 0)
            marks.insert(mark);
    for (std::uint32_t place = placeOfLines(block) + 1; block.has(place) && !marks.empty(); ++place)
        if (_wiring.noteOf(place) == Note{}) {
            Sums sums{};
            for (std::uint32_t& sum : sums)
                if (!marks.empty())
                    sum = marks.extract(marks.begin()).value();
            _wiring.note(place, noteWith(sums));
        }
}

void Notes::forgetTarget(const Block& block) {
    Note next = noteOf(block);
    next.target = 0;
    note(block, next);
}

void Notes::mark() {
    if (_isMarked)
        return;
    try {
        // The value goes before the note. If the download ended between them the other way round,
        // the note without the value would look like a return to defaults, and all noted lines
        // would stop counting.
        _session.write(_markPlace, std::uint8_t{1});
        _wiring.note(Note::OF_MARK, {.sum = 1});
    } catch (const Refusal&) { // the blocks are locked: the next download tries again
    }
    // Set after a refusal too, so this run does not try a second time.
    _isMarked = true;
}

} // namespace hsehost
