// A host's session with a module, and the objects that it reaches through it.
//
// A module serves five sessions, one of them a configurator's, so a session is closed whatever ends
// its work: Ctrl-C and a closed pipe included.
#pragma once

#include "talk/Devices.h"
#include <HseOd/MibRecords.h>

#include <functional>

namespace hsehost {

/// An object of one of the two dictionaries, or one of its elements.
struct Object {
    hse::Vfd vfd;
    std::uint32_t index;
    std::uint32_t element = 0; ///< from 1 on; 0 is the whole
};
inline Object management(std::uint32_t index, std::uint32_t element = 0) {
    return {hse::MANAGEMENT_VFD, index, element};
}
inline Object application(std::uint32_t index, std::uint32_t element = 0) {
    return {hse::FUNCTION_BLOCK_VFD, index, element};
}

/// Another configurator has been there. This is no Failure, after which one would tidy up: whoever
/// meets it changes nothing any more.
struct Overtaken {};

class Session {
public:
    /// Only a configurator may write to the management VFD.
    enum class Use : std::uint8_t { Operator = 0, Configurator = 1 };

    explicit Session(const Device& device, Use use = Use::Operator,
                     std::chrono::milliseconds patience = tools::PATIENCE);
    ~Session();

    /// Has the first change begin with a random number in this object: a signature, by which others
    /// notice it.
    void signAt(const Object& place);
    /// Waits until a module answers that restarts or has fallen silent.
    void awaitStart() const;
    /// Opens the session again with a module that has been silent, and may have closed it. Throws
    /// Overtaken when another configurator has signed meanwhile.
    void reopen();
    /// Whether the signature is gone, and with it what was written before: the module has returned
    /// to its defaults.
    bool isErased();

    /// Asks for an FMS service, and answers the parameters of the answer. One that changes nothing
    /// can be asked for again when a datagram is lost.
    Buffer ask(hse::Vfd vfd, hse::ServiceWord service, Bytes parameters,
               std::chrono::milliseconds interval = tools::PATIENCE);
    /// Keeps the session open.
    void idle() { ask(hse::FUNCTION_BLOCK_VFD, hse::FDA_IDLE, {}, REPETITION); }
    /// Keeps the session open for so long.
    void pause(std::chrono::milliseconds time);

    Buffer read(const Object& object);
    template <typename Record>
    Record read(const Object& object) {
        return answered<Record>(read(object));
    }
    template <typename Value>
    void write(const Object& object, const Value& value) {
        writeBytes(object, joined(value));
    }
    /// Writes an order to restart. The module obeys without an answer, and forgets the session.
    void restart(const Object& object, Bytes order);
    /// Loads a domain of the management VFD.
    void download(std::uint32_t domain, Bytes contents);

    std::function<void()> regularly = [] {}; ///< is called every 10 s, between messages
    /// Names the blocks' objects, for reads that the module refuses and no caller names.
    std::function<std::string(std::uint32_t index)> nameOf;

private:
    void open();
    void close();
    std::uint32_t vcrOf(hse::Vfd vfd);
    void writeBytes(const Object& object, Bytes value);

    const Device _device;
    const Use _use;
    Endpoint _module;
    /// The FDA addresses of the VCRs. A module has few, so each is made when it is first needed.
    std::array<std::uint32_t, hse::VFDS> _vcrs{};
    Clock::time_point _nextCall; ///< of `regularly`
    Object _signed{};            ///< has the signature
    Buffer _signature, _signatureBefore;
    bool _isToSign = false;
};

/// Work that goes on until Ctrl-C, and begins anew when it returns or the module has been away. It
/// sets `follows` once it has got through: a failure before that is the person's to mend.
void followModule(const std::function<Device()>& find,
                  const std::function<void(const Device& device, bool& follows)>& work);

} // namespace hsehost
