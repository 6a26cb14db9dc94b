// The modules for eight current loops, inputs or outputs, with a HART device on each.
//
// Byte 0 of the window selects a page and byte 1 a function of it. That starts a stream of bytes,
// which the controller reads or writes one by one through byte 2.
#pragma once

#include <backplane/Rack.h>

#include <array>
#include <cstdint>

namespace backplane {

struct HartLoop {
    double milliampere;
    bool attached; ///< a device is on the loop
    bool mute;     ///< it answers no command frame, and sends no news
    HartDevice device;
    std::uint8_t identityChanges, messageChanges;
    std::uint8_t updates; ///< moves with every look at a device that speaks

    // What the controller has set.
    std::array<std::uint8_t, 8> codes; ///< of the variables that it wants
    std::uint8_t safeBehaviour;
    std::array<std::uint8_t, 255> frame;
    std::uint32_t frames; ///< that it has sent
    std::uint8_t commandStatus;
    std::uint8_t looksUntilAnswer;

    void attach(const HartDevice& next);
};

struct HartModule {
    std::array<HartLoop, 8> loops;

    /// As it comes out of its box.
    void powerOn();
    std::uint8_t read(std::uint8_t offset);
    /// Only a module with `outputs` takes loop currents.
    void write(std::uint8_t offset, std::uint8_t value, bool outputs);

private:
    /// The loop that the page belongs to, when it is one of the eight pages from `first` on.
    HartLoop* loopOf(std::uint8_t first);
    std::uint8_t* compose(std::uint8_t* stream);
    void take(bool outputs);

    std::uint8_t _page, _function;
    std::array<std::uint8_t, 256> _stream;
    std::uint16_t _moved;  ///< bytes of the stream
    std::uint16_t _length; ///< of one that is read
};

} // namespace backplane
