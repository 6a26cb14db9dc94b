#include <1131/HostFrames.h>

#include <Platform/Crc.h>

#include <algorithm>
#include <cstring>

using namespace ladder;

namespace {

FcpiFrame headOf(std::span<const std::uint8_t> frame) {
    return ByteReader(frame).take<FcpiFrame>();
}

} // namespace

std::size_t MessageCutter::framesLeft() const {
    return _done ? 0
                 : std::max<std::size_t>(1, (_data.size() + MOST_FRAME_DATA - 1) / MOST_FRAME_DATA);
}

std::span<const std::uint8_t> MessageCutter::next(std::span<std::uint8_t, LONGEST_FRAME> room) {
    const auto part = _data.first(std::min(_data.size(), MOST_FRAME_DATA));
    _data = _data.subspan(part.size());
    _done = _data.empty();

    _head.length = static_cast<std::uint16_t>(sizeof _head + part.size() + sizeof(le32));
    _head.number = static_cast<std::uint8_t>(_number++ | (_done ? 0 : FRAMES_FOLLOW));
    _head.hasCrc = 1;
    ByteWriter frame(room);
    frame.put(_head).bytes(part);
    frame.put(le32(crc32_calculate(room.data(), frame.size())));
    return frame.written();
}

FoundFrame findFrame(std::span<const std::uint8_t> received) {
    if (received.size() < sizeof(FcpiFrame))
        return {FoundFrame::Incomplete, 0, 0};
    const FcpiFrame head = headOf(received);
    const std::uint16_t length = head.length;
    const std::size_t crcSize = head.hasCrc == 1 ? sizeof(le32) : 0;
    if (length < sizeof head + crcSize || length > LONGEST_FRAME)
        return {FoundFrame::BadLength, length, 0};
    if (received.size() < length)
        return {FoundFrame::Incomplete, length, 0};
    const auto used = static_cast<std::uint16_t>(length - crcSize);
    if (crcSize != 0 &&
        ByteReader(received.subspan(used)).take<le32>() != crc32_calculate(received.data(), used))
        return {FoundFrame::BadCrc, length, used};
    return {FoundFrame::Whole, length, used};
}

JoinedMessage::Result JoinedMessage::refuse(bool last) {
    _joined = 0;
    _broken = !last;
    return Result::Bad;
}

JoinedMessage::Result JoinedMessage::add(std::span<const std::uint8_t> frame) {
    const FcpiFrame head = headOf(frame);
    const unsigned number = head.number & ~FRAMES_FOLLOW;
    const bool last = !(head.number & FRAMES_FOLLOW);

    if (_joined != 0 && number != _joined) {
        _joined = 0;
        _broken = true;
    }
    if (_joined == 0) {
        // Hosts may give any number to a message of one frame.
        if (number != 0 && (_broken || !last))
            return refuse(last);
        _broken = false;
        _length = 0;
    }
    const auto part = _joined == 0 ? frame : frame.subspan(sizeof head);
    if (part.size() > _message.size() - _length)
        return refuse(last);
    std::memcpy(_message.data() + _length, part.data(), part.size());
    _length += part.size();
    _joined = last ? 0 : number + 1;
    return last ? Result::Whole : Result::FramesFollow;
}

FcpiFrame JoinedMessage::head() const {
    return headOf(_message);
}
std::span<const std::uint8_t> JoinedMessage::data() const {
    return std::span(_message).first(_length).subspan(sizeof(FcpiFrame));
}
