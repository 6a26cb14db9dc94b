// The stack's timers. A timer is a member of the object that it serves. Its function runs in an
// expiry thread under the stack's lock, and never once the timer was stopped, set again or
// destroyed; the function itself may do all three.
#pragma once

#include <Platform/HseOs.h>

#include <cstdint>
#include <functional>

namespace hse {

class TimerService;

class Timer {
public:
    Timer(const Timer&) = delete;
    Timer& operator=(const Timer&) = delete;

    /// Starts it, or starts it anew. False, with an exception, for 0 ms and when no timer is left.
    bool set(std::uint32_t ms);
    void stop();
    bool running() const { return _handle != 0; }

protected:
    Timer(bool cyclic, std::function<void()> expired)
        : _cyclic(cyclic), _expired(std::move(expired)) {}
    ~Timer() { stop(); }

private:
    friend class TimerService;

    bool _cyclic;
    std::function<void()> _expired;
    HseHandle _handle = 0;
};

/// Expires once, in the thread "ShotQu".
class COneShotTimer : public Timer {
public:
    explicit COneShotTimer(std::function<void()> expired) : Timer(false, std::move(expired)) {}
};

/// Expires until it is stopped, in the thread "ExpTsk".
class CCyclicTimer : public Timer {
public:
    explicit CCyclicTimer(std::function<void()> expired) : Timer(true, std::move(expired)) {}
};

} // namespace hse
