#include "talk/Session.h"

#include <HseNma/NmibRecords.h>
#include <HseOd/FmsPdus.h>

#include <random>

namespace hsehost {
namespace {

constexpr std::chrono::seconds LONGEST_START(30);
constexpr std::uint16_t CLOSE_TIME = 15; ///< s after which the module gives up a host that died
constexpr std::chrono::seconds LONGEST_SESSION(CLOSE_TIME * 4 / 3); ///< of one: it looks each third

/// A configurator's session has a port of its own here, one for each module: so the next tool can
/// close the session of one that was killed.
std::uint16_t portFor(const Address& module, Session::Use use) {
    constexpr std::uint16_t FIRST = 20'000, PORTS = 10'000;
    return use == Session::Use::Configurator
               ? static_cast<std::uint16_t>(FIRST + fieldOf(module).ipv4 % PORTS)
               : std::uint16_t{0};
}

Buffer addressOf(const Object& object) {
    return object.element ? joined(be32(object.index), be32(object.element))
                          : joined(be32(object.index));
}

} // namespace

Session::Session(const Device& device, Use use, std::chrono::milliseconds patience)
    : _device(device), _use(use),
      _module(Endpoint::to(device.address, hse::FMS_PORT, portFor(device.address, use))) {
    if (device.tag().empty())
        throw Failure("the module at " + bsp::dotted(device.address) +
                      " has no tag yet: download a file first");
    tools::holdSignals();
    _module.patience = patience;
    if (use == Use::Configurator)
        close();
    open();
}

Session::~Session() {
    try {
        close();
    } catch (const Failure&) { // the module is gone, and the session with it
    }
}

/// A module has one configurator. Another one may be done soon, or may have died.
void Session::open() {
    const hse::OpenSessionParameters parameters{.maxBufferSize = hse::MAX_MESSAGE_LENGTH,
                                                .configurationUse = static_cast<std::uint8_t>(_use),
                                                .inactivityCloseTime = CLOSE_TIME,
                                                .pdTag = _device.identity.pdTag};
    const auto end = Clock::now() + LONGEST_SESSION + std::chrono::seconds(2);
    for (;;)
        try {
            _module.ask(hse::FDA_OPEN_SESSION, 0, bytesOf(parameters));
            return;
        } catch (const Refusal& refusal) {
            if (refusal.error != hse::errors::CONFIGURATION_ACCESS_OPEN || Clock::now() > end ||
                tools::isInterrupted())
                throw;
            std::this_thread::sleep_for(std::chrono::milliseconds(200));
        }
}

/// A second Open Session closes; a wrong fixed word keeps it from opening another.
void Session::close() {
    _module.send(hse::FDA_OPEN_SESSION, 0, bytesOf(hse::OpenSessionParameters{.fixedWord = 0}));
    const auto end = Clock::now() + std::chrono::seconds(1);
    while (const auto message = _module.receive(end))
        if (message->header.protocol() == hse::Protocol::Fda)
            break;
}

std::uint32_t Session::vcrOf(hse::Vfd vfd) {
    if (_vcrs[vfd] == 0) {
        const hse::InitiateParameters initiate{
            .connectOption = vfd == hse::MANAGEMENT_VFD ? hse::ConnectOption::NmaVfd
                                                        : hse::ConnectOption::VfdReference,
            .pdTag = _device.identity.pdTag};
        const std::uint32_t vcr =
            _module.ask(hse::FMS_INITIATE, vfd, bytesOf(initiate)).header.fdaAddress;
        std::ranges::replace(_vcrs, vcr, 0u); // it was the other VFD's, and has been closed
        _vcrs[vfd] = vcr;
    }
    return _vcrs[vfd];
}

Buffer Session::ask(hse::Vfd vfd, hse::ServiceWord service, Bytes parameters,
                    std::chrono::milliseconds interval) {
    if (const auto now = Clock::now(); now >= _nextCall) {
        _nextCall = now + std::chrono::seconds(10);
        regularly();
    }
    try {
        return _module.ask(service, vcrOf(vfd), parameters, interval).parameters;
    } catch (const Refusal& refusal) {
        if (refusal.error != hse::errors::VCR_UNREACHABLE)
            throw;
    }
    _vcrs[vfd] = 0; // the module closes a VCR that rests while the other one is busy
    return _module.ask(service, vcrOf(vfd), parameters, interval).parameters;
}

void Session::pause(std::chrono::milliseconds time) {
    for (const auto end = Clock::now() + time; Clock::now() < end;) {
        idle();
        std::this_thread::sleep_for(std::min<Clock::duration>(end - Clock::now(), REPETITION));
    }
}

Buffer Session::read(const Object& object) {
    try {
        return ask(object.vfd, object.element ? hse::FMS_READ_WITH_SUBINDEX : hse::FMS_READ,
                   addressOf(object), REPETITION);
    } catch (Refusal& refusal) {
        const bool isOfBlocks = object.vfd == hse::FUNCTION_BLOCK_VFD;
        if (nameOf)
            refusal.text.insert(
                0, (isOfBlocks ? nameOf(object.index) : std::to_string(object.index)) + ": ");
        throw;
    }
}

void Session::writeBytes(const Object& object, Bytes value) {
    if (std::exchange(_isToSign, false))
        try {
            writeBytes(_signed, _signature);
        } catch (const Refusal&) { // the blocks are locked
            _signature = _signatureBefore;
        }
    ask(object.vfd, object.element ? hse::FMS_WRITE_WITH_SUBINDEX : hse::FMS_WRITE,
        joined(addressOf(object), value));
}

/// While a module starts, nobody has its ports, and the system refuses the request at once.
void Session::awaitStart() const {
    for (const auto end = Clock::now() + LONGEST_START;;)
        try {
            identify(_device.address);
            return;
        } catch (const ModuleFailure&) {
            if (Clock::now() > end || tools::isInterrupted())
                throw;
            std::this_thread::sleep_for(std::chrono::milliseconds(200));
        }
}

void Session::signAt(const Object& place) {
    _signed = place;
    _signatureBefore = read(place);
    _signature = joined(be32(std::random_device{}()));
    _isToSign = true;
}

/// The module may have lost the signature, with all that was written behind it.
void Session::reopen() {
    _vcrs = {};
    close();
    try {
        open();
    } catch (const Refusal& refusal) {
        if (refusal.error != hse::errors::NO_FREE_SESSION)
            throw Overtaken();
        throw;
    }
    const Buffer present = read(_signed);
    _isToSign = present != _signature;
    if (_isToSign && present != _signatureBefore)
        throw Overtaken();
}

bool Session::isErased() {
    return read(_signed) != (_isToSign ? _signatureBefore : _signature);
}

void Session::restart(const Object& object, Bytes order) {
    _module.patience = REPETITION;
    try {
        writeBytes(object, order);
    } catch (const Silence&) { // it is on its way
    }
    awaitStart();
    try {
        idle();
    } catch (const ModuleFailure&) { // another start does not know the session
        return;
    }
    throw Failure("the module has not restarted");
}

void Session::download(std::uint32_t domain, Bytes contents) {
    ask(hse::MANAGEMENT_VFD, hse::FMS_GENERIC_INITIATE_DOWNLOAD, bytesOf(be32(domain)));
    while (!contents.empty()) {
        const Bytes segment = contents.first(std::min(contents.size(), hse::LONGEST_SEGMENT));
        contents = contents.subspan(segment.size());
        const hse::SegmentParameters head{
            .index = domain, .moreFollows = static_cast<std::uint8_t>(contents.empty() ? 0 : 0xFF)};
        ask(hse::MANAGEMENT_VFD, hse::FMS_GENERIC_DOWNLOAD_SEGMENT, joined(head, segment));
    }
    ask(hse::MANAGEMENT_VFD, hse::FMS_GENERIC_TERMINATE_DOWNLOAD, bytesOf(be32(domain)));
}

void followModule(const std::function<Device()>& find,
                  const std::function<void(const Device& device, bool& follows)>& work) {
    bool hasFollowed = false;
    do {
        bool follows = false;
        try {
            work(find(), follows);
        } catch (const ModuleFailure& failure) {
            if (follows)
                tools::warn(failure.what() + std::string("; this goes on when it is back"));
            else if (!hasFollowed)
                throw;
        } catch (const Failure&) { // a new module gets its tag first, and then its blocks
            if (follows || !hasFollowed)
                throw;
        }
        hasFollowed |= follows;
    } while (tools::pause(std::chrono::seconds(1)));
}

} // namespace hsehost
