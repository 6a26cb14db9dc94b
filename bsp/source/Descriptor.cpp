// The wait itself happens outside the processor, in the host's poll(). Each thread has a bell for
// it, an event descriptor: whatever else ends the wait rings that. So does the time-out, which
// belongs to the module's time and is a deadline of the kernel.

#include <bsp/Descriptor.h>

#include "ClockSource.h"
#include "Descriptor.h"
#include "Scheduler.h"

#include <algorithm>
#include <cerrno>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>
#include <utility>
#include <vector>

namespace {

/// What a thread keeps from wait to wait.
struct Equipment {
    int bell = -1;
    std::vector<pollfd> polled; ///< the bell is the last

    ~Equipment() {
        if (bell >= 0)
            close(bell);
    }
};
thread_local Equipment equipment;

/// One wait, in the list of all, which belongs to the processor's holder.
class Waiting : kernel::Deadline {
public:
    static Waiting* first;
    Waiting* next;
    const kernel::Thread* const thread = kernel::self;

    Waiting(std::span<const int> descriptors, short events, std::int32_t ms)
        : Deadline([](Deadline& timeOut) { static_cast<Waiting&>(timeOut).ring(); }), next(first),
          _descriptors(descriptors), _events(events) {
        if (next)
            next->_link = &next;
        first = this;
        if (ms >= 0)
            arm(kernel::now() + ms * kernel::MILLISECOND);
    }
    ~Waiting() {
        *_link = next;
        if (next)
            next->_link = _link;
        eventfd_t rings;
        if (_rung)
            eventfd_read(_bell, &rings);
    }

    /// The wait itself; false when only its time has run out.
    bool outside() {
        std::vector<pollfd>& polled = equipment.polled;
        polled.clear();
        addTo(polled);
        {
            processor::Away away(processor::Away::On::Network);
            while (poll(polled.data(), polled.size(), -1) < 0 && errno == EINTR) {
            }
            _polling = false;
            _polling.notify_one();
        }
        return _ended || std::any_of(polled.begin(), polled.end() - 1,
                                     [](const pollfd& one) { return one.revents != 0; });
    }

    /// Returns when the thread has left the host's call, for which it needs no processor.
    void end() {
        _ended = true;
        ring();
        _polling.wait(true);
    }

    bool isFor(int descriptor) const { return std::ranges::count(_descriptors, descriptor) > 0; }

    void addTo(std::vector<pollfd>& list) const {
        for (const int descriptor : _descriptors)
            list.push_back({descriptor, _events, 0});
        list.push_back({_bell, POLLIN, 0});
    }

private:
    void ring() {
        if (!std::exchange(_rung, true))
            eventfd_write(_bell, 1);
    }

    Waiting** _link = &first;
    const std::span<const int> _descriptors;
    const short _events;
    const int _bell = equipment.bell;
    bool _rung = false;
    bool _ended = false;
    std::atomic<int> _polling = true;
};

Waiting* Waiting::first = nullptr;

constexpr std::uint32_t WITHOUT_BELL_MS = 100;

} // namespace

bool processor::awaitDescriptors(std::span<const int> descriptors, short events, std::int32_t ms) {
    kernel::requireRightToWait();
    kernel::endIfAsked(*kernel::self);
    if (descriptors.empty() && ms > 0) { // far cheaper than the way through the host
        kernel::sleep(static_cast<std::uint32_t>(ms));
        return false;
    }
    if (equipment.bell < 0)
        equipment.bell = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    if (equipment.bell < 0) { // the host has no descriptor left: the caller looks again
        kernel::sleep(ms < 0 ? WITHOUT_BELL_MS : static_cast<std::uint32_t>(ms));
        return ms < 0;
    }
    if (ms > 0)
        kernel::forgetReadings();
    return Waiting(descriptors, events, ms).outside();
}

void processor::wakeWaiters(int descriptor) {
    for (Waiting* waiting = Waiting::first; waiting; waiting = waiting->next)
        if (waiting->isFor(descriptor))
            waiting->end();
}

bool kernel::endDescriptorWait(const Thread& thread) {
    Waiting* waiting = Waiting::first;
    while (waiting && waiting->thread != &thread)
        waiting = waiting->next;
    if (waiting)
        waiting->end();
    return waiting != nullptr;
}

bool kernel::descriptorReady() {
    static std::vector<pollfd> all;
    all.clear();
    for (const Waiting* waiting = Waiting::first; waiting; waiting = waiting->next)
        waiting->addTo(all);
    return !all.empty() && poll(all.data(), all.size(), 0) > 0;
}
