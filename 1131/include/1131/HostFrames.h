// Messages in frames, the same in both directions: the module and its hosts cut them, find them in
// what they have received, and join them with the code below.
#pragma once

#include <1131/HostProtocol.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

inline constexpr std::size_t MOST_FRAME_DATA =
    ladder::LONGEST_FRAME - sizeof(FcpiFrame) - sizeof(le32);

/// Cuts a message into frames, each with its CRC.
class MessageCutter {
public:
    /// The head's length, frame number and CRC flag are the cutter's affair.
    MessageCutter(const FcpiFrame& head, std::span<const std::uint8_t> data)
        : _head(head), _data(data) {}

    std::size_t framesLeft() const;
    /// Writes the next frame and answers it.
    std::span<const std::uint8_t> next(std::span<std::uint8_t, ladder::LONGEST_FRAME> room);

private:
    FcpiFrame _head;
    std::span<const std::uint8_t> _data; ///< not cut yet
    std::uint8_t _number = 0;
    bool _done = false;
};

/// What stands at the beginning of the bytes that a link has received.
struct FoundFrame {
    enum What : std::uint8_t {
        Incomplete,
        Whole,
        BadLength, ///< from here on the bytes mean nothing
        BadCrc,
    };
    What what;
    std::uint16_t length; ///< of the whole frame
    std::uint16_t used;   ///< without the CRC
};
FoundFrame findFrame(std::span<const std::uint8_t> received);

/// Joins the frames that one host sends, or one module.
class JoinedMessage {
public:
    enum class Result : std::uint8_t {
        Whole,
        FramesFollow,
        Bad, ///< the frame is not the next of its message, or the message is too long
    };
    /// Takes a frame without its CRC. What remains of a message after a bad frame is bad too.
    Result add(std::span<const std::uint8_t> frame);

    /// The first frame's head, and the data of all frames.
    FcpiFrame head() const;
    std::span<const std::uint8_t> data() const;

private:
    Result refuse(bool last);

    std::array<std::uint8_t, ladder::LONGEST_MESSAGE> _message;
    std::size_t _length = 0;
    unsigned _joined = 0; ///< frames of an unfinished message
    bool _broken = false; ///< a message was given up before its last frame came
};
