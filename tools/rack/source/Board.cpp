// What stands between a controller's registers and the modules: on a standard rack the select latch
// and the window, on a shared one the interface with its command port, on a remote-I/O rack the
// scanners.

#include <backplane/Board.h>

#include "SharedRack.h"

#include <chrono>
#include <sys/mman.h>
#include <thread>

namespace backplane {
namespace {

// One past the last module slot. It has no entry in a rack's modules, so it must be ruled out
// before they are indexed.
constexpr std::uint8_t POWER_SUPPLY_SLOT = SLOTS;

constexpr std::uint8_t LOGIC_CHIP = 10;
constexpr std::uint8_t MODULE_ACCESS = 0x55; ///< control byte before a module access
constexpr std::uint8_t FAIL_SEQUENCE = 0xAA; ///< and before the sequence that raises the fail line
constexpr std::array<std::uint8_t, 5> RAISE_FAIL = {0xAA, 0x7F, 0x3F, 0x00, 0x55};
constexpr std::uint8_t FIRST_IDENTIFICATION = 193; ///< of controller 1
constexpr std::uint8_t FIRST_REMOTE_IDENTIFICATION = 209, REMOTE_REVISION = 3;
// Rack 15, slot 2 as the select latch takes it: 15 + 32 = 47.
constexpr std::uint8_t REMOTE_INTERFACE_LATCH = 15 + 16 * 2;

std::uint8_t supplyByte(Supply supply, std::uint8_t rack) {
    if (supply == Supply::Absent)
        return 0;
    // Bit 0 says that there is a supply, bits 4 and 5 give the rack within its group of four, and
    // bit 7 is set when the supply is good. Rack 6 gives 0x21, or 0xA1 when good.
    const auto answer = static_cast<std::uint8_t>(0x01 | rack % 4 << 4);
    return supply == Supply::Good ? answer | 0x80 : answer;
}

/// The window offset that an address names, or none.
std::optional<std::uint8_t> windowOffset(std::uint32_t address, std::uint8_t version) {
    // Comparing the whole address afterwards refuses what lies beyond the 64 bytes: 0x3E00005 is
    // offset 5, but 0x3E00045 is none.
    const std::uint32_t offset = address & 0x3F;
    if (address == WINDOW + offset || (address == FAST_WINDOW + offset && version > 1))
        return static_cast<std::uint8_t>(offset);
    return std::nullopt;
}

/// A place on the module bus.
struct Address {
    // The latch and the command port pack the same two numbers differently. Both decodings give a
    // rack of 0 to 15 and a slot of 0 to 7, so the rack needs no check, while slot 7 is the power
    // supply.
    std::uint8_t rack, slot;

    // 0x2F gives rack 15, slot 2.
    static Address ofLatch(std::uint8_t latch) {
        return {static_cast<std::uint8_t>(latch & 0x0F),
                static_cast<std::uint8_t>(latch >> 4 & 0x07)};
    }
    /// As the command port takes it.
    static Address ofCommand(std::uint8_t byte) {
        // 0x2B gives rack 5, slot 3.
        return {static_cast<std::uint8_t>(byte >> 3 & 0x0F),
                static_cast<std::uint8_t>(byte & 0x07)};
    }
};

/// With remote I/O, all but the supplies.
bool isScanners(const SharedRack& shared, Address at) {
    // The power supply's slot is tested first, which keeps it from being used as an index into the
    // modules.
    return shared.kind == Kind::Remote &&
           (at.slot == POWER_SUPPLY_SLOT ||
            shared.modules[at.rack][at.slot].type != ModuleType::SUPPLY);
}

// `controller` is its index.

std::uint8_t readBus(SharedRack& shared, unsigned controller, Address at, std::uint8_t offset) {
    // Bytes are plain at this level. Board::read inverts them for the window, while the command
    // port passes them on as they are.
    if (isScanners(shared, at))
        return ScannerPort(shared, controller).read(at.rack, at.slot, offset);
    // A supply has one byte, at offset 0; its other offsets read 0.
    if (at.slot == POWER_SUPPLY_SLOT)
        return offset == 0 ? supplyByte(shared.supplies[at.rack], at.rack) : 0;
    return readModule(shared.modules[at.rack][at.slot], offset);
}

void writeBus(SharedRack& shared, unsigned controller, Address at, std::uint8_t offset,
              std::uint8_t value) {
    const auto time = std::chrono::system_clock::now().time_since_epoch();
    // The number grows with every write and is never reset here; its remainder picks the place in
    // the trace, so a new entry overwrites the oldest. Writes that no module takes are traced as
    // well.
    const std::uint64_t number = shared.writes++;
    shared.trace[number % shared.trace.size()] = {
        number,
        static_cast<std::uint64_t>(std::chrono::nanoseconds(time).count()),
        static_cast<std::uint8_t>(controller + 1),
        at.rack,
        at.slot,
        offset,
        value};
    if (isScanners(shared, at))
        ScannerPort(shared, controller).write(at.rack, at.slot, offset, value);
    else if (at.slot != POWER_SUPPLY_SLOT)
        writeModule(shared.modules[at.rack][at.slot], offset, value);
}

bool notReady(SharedRack& shared, unsigned controller, Address at) {
    if (shared.kind == Kind::Remote)
        return !ScannerPort(shared, controller).ready(at.rack, at.slot);
    // An absent supply is not ready, whereas a failed one still answers.
    return at.slot == POWER_SUPPLY_SLOT ? shared.supplies[at.rack] == Supply::Absent
                                        : statusBit(shared.modules[at.rack][at.slot]);
}

/// Takes the controller's position in the rack; answers why it cannot be had, or nothing.
std::string takePosition(Mapping& mapping, unsigned controller) {
    // One Access spans the check and the taking, so that two modules starting together cannot both
    // find the position free.
    Access access(mapping);
    // Settled first, so that a module that was killed no longer counts as plugged.
    access.settle();
    // Controller 1 gives index 1 and controller 2 gives index 0.
    const unsigned other = 2 - controller; // as an index
    if (access->kind == Kind::Standard && access->controllers[other].plugged)
        return "a standard rack takes one controller module, and another one is running on it";
    if (!mapping.takeController(controller - 1))
        return "controller position " + std::to_string(controller) +
               " is taken by another running module";
    // Starts the position afresh: an earlier module's message, fail line and LED do not carry
    // over.
    access->controllers[controller - 1] = {.plugged = true};
    ScannerPort(*access, controller - 1).attach();
    access.settle();
    return {};
}

} // namespace

Board::Board(std::unique_ptr<Rack> rack, unsigned controller)
    : _rack(std::move(rack)), _controller(static_cast<std::uint8_t>(controller - 1)) {}

// Takes the rack over in any case; when the position cannot be had, the rack object goes with the
// failed call.
std::unique_ptr<Board> Board::plug(std::unique_ptr<Rack> rack, unsigned controller,
                                   std::string& error) {
    if (controller != 1 && controller != 2) {
        error = "a rack has the controller positions 1 and 2, not " + std::to_string(controller);
        return nullptr;
    }
    // The system may take a moment to take a position back from a module that was killed.
    constexpr int TRIES = 50;
    error = takePosition(*rack->_mapping, controller);
    // Up to 50 further tries, 20 ms apart, so a position that stays taken is reported after about
    // a second. Any reason is retried, also that of a standard rack in use.
    for (int i = 0; i < TRIES && !error.empty(); ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        error = takePosition(*rack->_mapping, controller);
    }
    if (!error.empty())
        return nullptr;
    // The constructor is private, out of reach of std::make_unique.
    return std::unique_ptr<Board>(new Board(std::move(rack), controller));
}

Board::~Board() {
    Access access(*_rack->_mapping);
    // Clears the position first; settling then lets the bus and the fail line follow from what is
    // left.
    access->controllers[_controller] = {};
    access.settle();
}

std::uint8_t Board::read(std::uint32_t address) {
    Access access(*_rack->_mapping);
    if (address == INTERFACE_VERSION || address == LOGIC_VERSION)
        return access->boardVersion;
    if (address == LOGIC_DEVICE)
        return LOGIC_CHIP;
    const std::optional<std::uint8_t> offset = windowOffset(address, access->boardVersion);
    // The status is that of the module in the latch, so the latch has to be written before it is
    // asked.
    if (address == BUS_STATUS)
        return notReady(*access, _controller, Address::ofLatch(_latch)) ? MODULE_NOT_READY : 0;
    // Addresses that are no readable register give 0, as does the fast window with board version
    // 1.
    if (!offset)
        return 0;
    // Interface bytes leave here, before the inversion below.
    if (access->kind == Kind::Shared || selectsRemoteInterface(access, *offset))
        return readInterface(access, *offset);
    const Address at = Address::ofLatch(_latch);
    if (access->kind == Kind::Remote && ScannerPort::showsPartner(at.rack, at.slot, *offset))
        access.settle(); // it may have been killed
    // A module's 0x01 appears as 0xFE. The cast is needed because ~ works on an int.
    return static_cast<std::uint8_t>(~readBus(*access, _controller, at, *offset));
}

void Board::write(std::uint32_t address, std::uint8_t value) {
    // The latch belongs to this board alone, so no Access is taken; it counts from the next window
    // or status access on.
    if (address == SELECT_LATCH) {
        _latch = value;
        return;
    }
    Access access(*_rack->_mapping);
    const std::optional<std::uint8_t> offset = windowOffset(address, access->boardVersion);
    ControllerPosition& position = access->controllers[_controller];
    if (address == FORCE_LED) {
        position.forceLed = value != 0;
    } else if (address == FAIL_LINE) {
        // The rack's line depends on more than this position, so it is settled before anybody else
        // can look.
        position.failLine = value;
        access.settle();
    } else if (offset &&
               (access->kind == Kind::Shared || selectsRemoteInterface(access, *offset))) {
        writeInterface(access, *offset, value);
    } else if (offset) {
        // Undoes the inversion of the bus, so that trace and module get the plain value.
        writeBus(*access, _controller, Address::ofLatch(_latch), *offset,
                 static_cast<std::uint8_t>(~value));
    }
}

/// Each page is awaited: a store to any of them may hold somebody up who has the lock.
void Board::awaitRack() const {
    // Makes the pages writable without changing their contents. No Access is held meanwhile, so
    // this wait keeps nobody else from the rack.
    madvise(&_rack->_mapping->shared(), sizeof(SharedRack), MADV_POPULATE_WRITE);
}

// --- the redundancy interface --------------------------------------------------------------------

bool Board::hasBus(Access& access) const {
    // The holder is stored as controller number 1 or 2, not as an index.
    return access->busHolder == _controller + 1;
}

bool Board::selectsRemoteInterface(Access& access, std::uint8_t offset) const {
    // The other offsets at this latch value go on to readBus and writeBus like those of a module.
    return access->kind == Kind::Remote && _latch == REMOTE_INTERFACE_LATCH &&
           (offset == REVISION_REGISTER || offset == PROBE_BOX || offset == ID_REGISTER);
}

std::uint8_t Board::readInterface(Access& access, std::uint8_t offset) {
    const bool remote = access->kind == Kind::Remote;
    ControllerPosition& position = access->controllers[_controller];
    switch (offset) {
    case REVISION_REGISTER:
        return remote ? REMOTE_REVISION : access->revision;
    case MESSAGE_BOX:
        // Reading has an effect: it empties the box, which the partner sees as BOX_FREE. The byte
        // itself stays and can be read again.
        position.inboxNew = false;
        return position.inbox;
    case PROBE_BOX:
        // Only this board's own last write comes back; the partner has a probe box of its own.
        return _probeBox;
    case CONTROL:
        return interfaceStatus(access);
    case ID_REGISTER:
        // Controller 2 shows 194 on a shared rack and 210 with remote I/O.
        return (remote ? FIRST_REMOTE_IDENTIFICATION : FIRST_IDENTIFICATION) + _controller;
    case COMMAND_PORT:
        return readCommand(access);
    default:
        return 0;
    }
}

void Board::writeInterface(Access& access, std::uint8_t offset, std::uint8_t value) {
    ControllerPosition& partner = access->controllers[1 - _controller];
    switch (offset) {
    case MESSAGE_BOX:
        partner.inbox = value;
        // Without a partner nobody would empty the box, so the byte is not marked as new and
        // BOX_FREE stays set.
        partner.inboxNew = partner.plugged;
        break;
    case PROBE_BOX:
        _probeBox = value;
        break;
    case CONTROL:
        _control = value;
        // A new control byte drops a sequence begun before it, so the next byte to the command
        // port is again the first of five.
        _commandLength = 0;
        break;
    case COMMAND_PORT:
        writeCommand(access, value);
        break;
    default:
        break;
    }
}

std::uint8_t Board::interfaceStatus(Access& access) const {
    // Brings the bus holder and the partner's presence up to date before they are reported.
    access.settle();
    const ControllerPosition& partner = access->controllers[1 - _controller];
    std::uint8_t status = 0;
    if (hasBus(access))
        status |= BUS_GRANTED;
    if (!partner.inboxNew)
        status |= BOX_FREE;
    if (!access->controllers[_controller].inboxNew)
        status |= BOX_NOTHING_NEW;
    // The address is the second byte of a sequence, so before two bytes are in there is no module
    // to report on. Without the bus, the module counts as not ready.
    if (_commandLength > 1 &&
        (!hasBus(access) || notReady(*access, _controller, Address::ofCommand(_command[1]))))
        status |= ADDRESSED_NOT_READY;
    if (partner.plugged)
        status |= PARTNER_PRESENT;
    return status;
}

/// Reading and writing a module begin with the same five bytes: marker, address, offset, value,
/// marker. What follows them decides: a read of the port reads the module, a write writes it.
void Board::writeCommand(Access& access, std::uint8_t value) {
    // The first five bytes are only collected. A sixth write carries out the access, and its own
    // value does not matter: the module gets the fourth byte of the sequence.
    if (_commandLength < _command.size()) {
        _command[_commandLength++] = value;
        // Raising the line takes the right control byte, the exact sequence and the bus.
        if (_control == FAIL_SEQUENCE && _command == RAISE_FAIL && hasBus(access))
            access->failLineUp = true;
        return;
    }
    // The mask keeps the offset in 0 to 63.
    if (_control == MODULE_ACCESS && hasBus(access))
        writeBus(*access, _controller, Address::ofCommand(_command[1]), _command[2] & 0x3F,
                 _command[3]);
    // The sequence is used up even when the control byte or a missing bus prevented the access, so
    // each write needs five new bytes.
    _commandLength = 0;
}

std::uint8_t Board::readCommand(Access& access) {
    // A refused read gives 0 and leaves the collected bytes in place, so it can be repeated once
    // the bus is granted.
    if (_commandLength < _command.size() || _control != MODULE_ACCESS || !hasBus(access))
        return 0;
    // One sequence serves one read; a second read without new bytes gives 0.
    _commandLength = 0;
    return readBus(*access, _controller, Address::ofCommand(_command[1]), _command[2] & 0x3F);
}

} // namespace backplane
