/*
 * Plays the scanners between the controllers and the remote modules, as bytes addressed by rack,
 * slot and offset. ScannerPort leads an access to a page of the controller's master scanner, to a
 * slave scanner or to a module's window. Both controllers' ports work on one SharedRack and
 * nothing here takes its lock, so the caller must hold it. A card is started through the mailbox:
 * request and target first, then the length, which runs the command, then the response. What the
 * outputs carry is worked out separately in remoteOutputs, from the cards' state and the time of
 * the last scan.
 */
#include "RemoteIo.h"

#include "SharedRack.h"

#include <algorithm>

namespace backplane {
namespace {

// The master scanner's pages are slots of the last rack. In the first racks, slot 0 is the slave
// scanner and the pairs follow.
constexpr std::uint8_t MASTER_RACK = 15, FIRST_PAGE_SLOT = 2;
// The order is that of the slots and of Scanner::pages: CONTROL is slot 2 of the last rack,
// RESPONSE slot 5.
enum PageNumber : std::uint8_t { CONTROL, STATUS, REQUEST, RESPONSE };

// IDENTIFICATIONS opens a table of one byte per card, 32 to 63, which fills the page to its end.
enum ControlByte : std::uint8_t {
    TRANSFER_REQUEST = 8,
    TRANSFER_GRANT = 9,
    MASTER_STATUS = 12,
    MASTER_RUN = 13,
    LINKS = 14,
    CONFIGURED = 15,
    IDENTIFICATIONS = 32,
};
// Bytes 0 to 3 tell of the racks' links, 4 to 35 of the cards; the mailbox lies beyond.
enum StatusByte : std::uint8_t {
    CARD_STATUSES = 4,
    REQUEST_LENGTH = 52,
    REQUEST_TARGET = 53,
    ACKNOWLEDGE = 55,
    RESPONSE_LENGTH = 56,
    RESPONSE_COMMAND = 58,
    RESPONSE_STATUS = 59,
};
constexpr std::uint8_t SLAVE_RUN = 33;
constexpr std::uint8_t CARDS = 2 * REMOTE_PAIRS; ///< of a rack

constexpr std::uint8_t YES = 0xFF;
// READY_FOR_COMMANDS and PASSIVE share a bit but stand in different bytes, the master's status and
// a card's.
constexpr std::uint8_t GOOD = 0x80, READY_FOR_COMMANDS = 0x20, ACTIVE = 0x10, PASSIVE = 0x20;
constexpr std::uint8_t PARTNER_REPORTED = 0x10, PARTNER_RUNS = 0x20;
constexpr std::uint8_t ACCEPTED = 0xAA, REFUSED = 0xEE;

enum Command : std::uint8_t {
    FORCE_FAIL = 1,
    START_EXCHANGE = 2,
    SAFE_BEHAVIOURS = 3,
    ENTER_SAFE_MODE = 4,
    LEAVE_SAFE_MODE = 5,
    SAFE_VALUES = 6,
    FORCE_FAIL_PERMANENT = 13,
};
constexpr double PATIENCE = 3;   ///< seconds without a scan until the outputs are safe
constexpr std::uint8_t HOLD = 3; ///< the safe behaviour of an output that keeps its last value

bool isDiscrete(const Module& module) {
    return terminalGroup(module.type, 0).unit == Unit::Bit;
}
/// In the window, the points' statuses follow the data.
std::uint8_t dataBytes(const Module& module) {
    // So the status of point 3 is at offset 5 of a discrete module and at 19 of an analog one.
    return isDiscrete(module) ? 2 : 16;
}

/// Such a byte of the window is the scanner's, which keeps it until it can send it.
bool hasOutput(const Module& module, std::uint8_t offset) {
    return terminalGroup(module.type, 0).output && offset < dataBytes(module);
}

/// The module of a pair of slots that the scanners reach; null when there is none.
Module* reach(SharedRack& shared, unsigned rack, unsigned pair) {
    // Callers work out rack and pair from offsets and targets without a check of their own, so
    // this test must come before the indexing.
    if (rack >= REMOTE_RACKS || pair >= REMOTE_PAIRS || shared.remote.linkLost[rack])
        return nullptr;
    Module& module = shared.modules[rack][pair];
    return module.type == ModuleType::None || module.silent ? nullptr : &module;
}
/// The same while the card in the slot works.
Module* reachCard(SharedRack& shared, unsigned rack, unsigned slot) {
    // Two slots make a pair: slot 5 is card 1 of pair 2.
    Module* module = reach(shared, rack, slot / 2);
    return module && module->pair.cards[slot % 2].works() ? module : nullptr;
}

bool exchanges(const CardPair& pair) {
    // active() puts a card that exchanges first, so false means that neither does.
    return pair.cards[pair.active()].exchanges;
}

bool scans(const SharedRack& shared, unsigned controller, unsigned rack) {
    const Scanner& scanner = shared.remote.scanners[controller];
    return shared.controllers[controller].plugged && scanner.pages[CONTROL][MASTER_RUN] == YES &&
           scanner.slaves[rack][SLAVE_RUN] == YES;
}

std::uint8_t statusOfCard(const CardPair& pair, unsigned card) {
    // The role shows even without an exchange: an idle card in the active role reads 0x10, an
    // exchanging one 0x90 and its exchanging partner 0xA0.
    const bool active = pair.bothActive || pair.active() == card;
    return (pair.cards[card].exchanges ? GOOD : 0) | (active ? ACTIVE : PASSIVE);
}

std::uint8_t readWindow(const Module& module, std::uint8_t offset) {
    if (!exchanges(module.pair))
        return 0;
    if (offset < dataBytes(module))
        return module.pair.data[offset];
    const unsigned point = offset - dataBytes(module);
    return point < module.pair.bad.size() && !module.pair.bad[point] ? YES : 0;
}

/// False for a command that the cards do not know.
bool execute(CardPair& pair, unsigned number, std::uint8_t command,
             std::span<const std::uint8_t> data) {
    // Notes the present role before the command changes how fit a card is. When the partner of an
    // exchanging card is started, both are equally fit, and the first one stays active.
    pair.preferred = pair.active();
    RemoteCard& card = pair.cards[number];
    // Longer data is cut to the 16 bytes of the target arrays; shorter data leaves their remaining
    // bytes as they were.
    data = data.first(std::min(data.size(), card.behaviours.size()));
    switch (command) {
    case FORCE_FAIL:
        // The partner takes over only if it is at least as fit. While it does not exchange and
        // this card does, this card stays active.
        pair.preferred = static_cast<std::uint8_t>(1 - number);
        return true;
    case START_EXCHANGE:
        card.exchanges = true;
        card.safeMode = false;
        return true;
    case SAFE_BEHAVIOURS:
    case SAFE_VALUES:
        std::ranges::copy(data,
                          (command == SAFE_VALUES ? card.safeValues : card.behaviours).begin());
        return true;
    case ENTER_SAFE_MODE:
    case LEAVE_SAFE_MODE:
        card.safeMode = command == ENTER_SAFE_MODE;
        return true;
    case FORCE_FAIL_PERMANENT:
        // Clears the exchange too, so the partner takes over if it works. Only plugging the card
        // anew ends this state.
        card = {.failed = true};
        pair.bothActive = false;
        return true;
    default:
        return false;
    }
}

} // namespace

std::uint8_t CardPair::active() const {
    // Gives 0 to 2: one for working, one for exchanging. The preferred card loses the role only to
    // a strictly fitter one, so equal cards do not swap.
    const auto fitness = [&](int card) { return cards[card].works() + cards[card].exchanges; };
    const std::uint8_t first = preferred & 1, other = 1 - first;
    return fitness(other) > fitness(first) ? other : first;
}

void noteScans(SharedRack& shared) {
    // Time is noted only when this is called, so a rack's silence is counted from the last call
    // that still found it scanned.
    const double now = secondsNow();
    for (unsigned rack = 0; rack < REMOTE_RACKS; ++rack)
        if (scans(shared, 0, rack) || scans(shared, 1, rack))
            shared.remote.scannedAt[rack] = now;
}

/// Outputs are safe by command, and while no controller is heard. A partner has some time to take
/// over.
std::array<std::uint8_t, 16> remoteOutputs(const SharedRack& shared, unsigned rack, unsigned pair) {
    const Module& module = shared.modules[rack][pair];
    if (!exchanges(module.pair))
        return {};
    std::array<std::uint8_t, 16> data = module.pair.data;
    const RemoteCard& card = module.pair.cards[module.pair.active()];
    // A lost link, a silent scanner or a silent module counts at once; only a missing scan has the
    // seconds of PATIENCE.
    const bool heard = !shared.remote.linkLost[rack] && !shared.remote.silentScanner &&
                       !module.silent && secondsNow() - shared.remote.scannedAt[rack] < PATIENCE;
    if (heard && !card.safeMode)
        return data;
    for (std::size_t i = 0; i < data.size(); ++i) {
        // Of a discrete module bit i of the data, else byte i.
        const bool bits = isDiscrete(module);
        // For i = 10 a discrete module gives point 10, byte 1 and mask 4; for i = 5 an analog one
        // gives point 2 and the high byte of its word.
        const std::size_t point = bits ? i : i / 2, byte = bits ? i / 8 : i;
        const std::uint8_t mask = bits ? static_cast<std::uint8_t>(1 << i % 8) : 0xFF;
        if (card.behaviours[point] != HOLD)
            data[byte] = (data[byte] & ~mask) | (card.safeValues[byte] & mask);
    }
    return data;
}

/// Those that nobody has scanned for long wait for new data, also when a scanner goes on.
static void keepSafeOutputs(SharedRack& shared, unsigned rack) {
    // Writes the safe values into the data itself. Otherwise the outputs would jump back to their
    // old data as soon as the rack counts as heard again.
    for (unsigned pair = 0; pair < REMOTE_PAIRS; ++pair)
        if (Module& module = shared.modules[rack][pair]; terminalGroup(module.type, 0).output)
            module.pair.data = remoteOutputs(shared, rack, pair);
}

ScannerPort::ScannerPort(SharedRack& shared, unsigned controller)
    : _shared(shared), _remote(shared.remote), _scanner(shared.remote.scanners[controller]),
      _controller(controller) {}

/// The controller's probe reads the request page before it finds the interface.
void ScannerPort::attach() {
    _scanner.pages[STATUS] = _scanner.pages[REQUEST] = {};
    for (unsigned rack = 0; rack < REMOTE_RACKS; ++rack)
        if (secondsNow() - _remote.scannedAt[rack] >= PATIENCE)
            keepSafeOutputs(_shared, rack);
}

bool ScannerPort::ready(std::uint8_t rack, std::uint8_t slot) const {
    // The cast makes slots 0 and 1 wrap to 254 and 255, so one comparison refuses slots on both
    // sides of the pages.
    const bool page = rack == MASTER_RACK &&
                      static_cast<std::uint8_t>(slot - FIRST_PAGE_SLOT) < _scanner.pages.size();
    return !_remote.silentScanner && (page || (rack < REMOTE_RACKS && slot <= REMOTE_PAIRS));
}

std::uint8_t ScannerPort::read(std::uint8_t rack, std::uint8_t slot, std::uint8_t offset) {
    if (!ready(rack, slot))
        return 0;
    if (rack == MASTER_RACK) {
        const int page = slot - FIRST_PAGE_SLOT;
        return page == CONTROL  ? readControl(offset)
               : page == STATUS ? readStatus(offset)
                                : _scanner.pages[page][offset];
    }
    if (slot == 0)
        return _scanner.slaves[rack][offset];
    // Output bytes read back what the scanner holds, even with the link lost or the module silent;
    // the rest of the window then reads 0.
    if (const Module& module = _shared.modules[rack][slot - 1]; hasOutput(module, offset))
        return module.pair.data[offset];
    const Module* module = reach(_shared, rack, slot - 1);
    return module ? readWindow(*module, offset) : 0;
}

bool ScannerPort::showsPartner(std::uint8_t rack, std::uint8_t slot, std::uint8_t offset) {
    // Of the bytes that read returns, this one depends on the other controller's plugged flag.
    return rack == MASTER_RACK && slot == FIRST_PAGE_SLOT + CONTROL && offset == LINKS;
}

void ScannerPort::write(std::uint8_t rack, std::uint8_t slot, std::uint8_t offset,
                        std::uint8_t value) {
    if (!ready(rack, slot))
        return;
    // Comes before the store, so that a write which stops the scan still counts as scanned now and
    // PATIENCE runs from here.
    noteScans(_shared);
    if (rack == MASTER_RACK)
        return writePage(slot - FIRST_PAGE_SLOT, offset, value);
    if (slot == 0) {
        _scanner.slaves[rack][offset] = value;
        return;
    }
    Module& module = _shared.modules[rack][slot - 1];
    // A controller that does not scan the rack cannot overwrite the outputs of a partner that
    // does. If both or neither scan, the write is taken. Writes to input data and statuses are
    // dropped.
    if (hasOutput(module, offset) &&
        (scans(_shared, _controller, rack) || !scans(_shared, 1 - _controller, rack)))
        module.pair.data[offset] = value;
}

std::uint8_t ScannerPort::readControl(std::uint8_t offset) const {
    if (offset >= IDENTIFICATIONS) {
        // Offset 45 is card 13: rack 1, slot 5. A card that is pulled, failed or out of reach
        // reads 0.
        const unsigned card = offset - IDENTIFICATIONS;
        const Module* module = reachCard(_shared, card / CARDS, card % CARDS);
        return module ? identificationOf(module->type) : 0;
    }
    switch (offset) {
    case TRANSFER_GRANT:
        return !_remote.noGrant && _scanner.pages[CONTROL][TRANSFER_REQUEST] != YES ? YES : 0;
    case MASTER_STATUS:
        return GOOD | READY_FOR_COMMANDS;
    case LINKS: {
        const bool partner = _shared.controllers[1 - _controller].plugged;
        // Bits 0 to 3 are the links. With a partner and all links the byte is 0x3F, with rack 2
        // lost 0x3B, and with all links but no partner 0x1F.
        std::uint8_t links = partner ? PARTNER_REPORTED | PARTNER_RUNS : PARTNER_REPORTED;
        for (unsigned rack = 0; rack < REMOTE_RACKS; ++rack)
            links |= static_cast<std::uint8_t>(!_remote.linkLost[rack] << rack);
        return links;
    }
    default:
        return _scanner.pages[CONTROL][offset];
    }
}

std::uint8_t ScannerPort::readStatus(std::uint8_t offset) {
    if (offset < CARD_STATUSES)
        return _remote.linkLost[offset] ? 0 : GOOD;
    if (const unsigned card = offset - CARD_STATUSES; card < REMOTE_RACKS * CARDS) {
        const Module* module = reachCard(_shared, card / CARDS, card % CARDS);
        return module ? statusOfCard(module->pair, card % 2) : 0;
    }
    // Each read of either byte uses up one of the late reads, so polling is what brings the answer
    // nearer, not time.
    if ((offset == ACKNOWLEDGE || offset == RESPONSE_STATUS) && _scanner.lateness > 0) {
        --_scanner.lateness;
        return 0;
    }
    return _scanner.pages[STATUS][offset];
}

void ScannerPort::writePage(std::uint8_t page, std::uint8_t offset, std::uint8_t value) {
    _scanner.pages[page][offset] = value;
    // After a stop the configured mark is gone, and the controller has to write it again.
    if (page == CONTROL && offset == MASTER_RUN && value == 0)
        _scanner.pages[CONTROL][CONFIGURED] = 0;
    // A mute mailbox still stores the bytes but never acts on them.
    if (page != STATUS || _remote.muteMailbox)
        return;
    // Writing the length starts the command, so the request page and the target must be in place
    // before it.
    if (offset == REQUEST_LENGTH)
        takeRequest(value);
    else if (offset == RESPONSE_COMMAND)
        respond();
}

void ScannerPort::takeRequest(std::uint8_t length) {
    constexpr unsigned FIRST_TARGET_SLOT = 4;
    const Scanner::Page& request = _scanner.pages[REQUEST];
    const std::uint8_t target = _scanner.pages[STATUS][REQUEST_TARGET];
    // Target 0x19 is rack 1, slot 5. A low half below 4 wraps to a huge slot, which reach refuses.
    const unsigned slot = target % 16 - FIRST_TARGET_SLOT;
    Module* module = reachCard(_shared, target / 16, slot);
    // The length counts the command byte, so 0 would leave no command to read.
    if (!module || length == 0 || length > request.size())
        return answer(ACKNOWLEDGE, REFUSED);
    const bool done =
        execute(module->pair, slot % 2, request[0], std::span(request).subspan(1, length - 1));
    // The acknowledgement says only that the card was reached. Whether it knew the command is kept
    // for the response.
    _scanner.result = done ? ACCEPTED : REFUSED;
    answer(ACKNOWLEDGE, ACCEPTED);
}

/// A card's response is one byte: how its last command went.
void ScannerPort::respond() {
    _scanner.pages[RESPONSE][0] = _scanner.result;
    _scanner.pages[STATUS][RESPONSE_LENGTH] = 1;
    answer(RESPONSE_STATUS, ACCEPTED);
}

void ScannerPort::answer(std::uint8_t offset, std::uint8_t value) {
    constexpr std::uint8_t SLOW_READS = 20;
    // The value is stored at once and lateness hides it: with a slow mailbox 20 reads give 0 and
    // the next one shows it. Otherwise the 0 also ends a wait left from an earlier answer.
    _scanner.pages[STATUS][offset] = value;
    _scanner.lateness = _remote.slowMailbox ? SLOW_READS : 0;
}

} // namespace backplane
