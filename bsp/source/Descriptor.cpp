// The wait itself happens outside the processor, in the host's poll(). Its time-out belongs to the
// module's time, so it is a deadline of the kernel that ends the poll through an event descriptor.

#include <bsp/Descriptor.h>

#include "Descriptor.h"
#include <bsp/Clock.h>
#include <bsp/Kernel.h>
#include <bsp/Processor.h>

#include <cerrno>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>
#include <vector>

namespace {

/// A waiting thread's place in the list of those that wait, which belongs to the processor's
/// holder.
struct Waiting {
    pollfd wanted;
    pollfd timeout;
    Waiting* next;
    Waiting** link;

    static Waiting* first;

    Waiting(int descriptor, short events, int timeoutEvent)
        : wanted{descriptor, events, 0}, timeout{timeoutEvent, POLLIN, 0}, next(first),
          link(&first) {
        if (next)
            next->link = &next;
        first = this;
    }
    ~Waiting() {
        *link = next;
        if (next)
            next->link = link;
    }
    Waiting(const Waiting&) = delete;
    Waiting& operator=(const Waiting&) = delete;
};

Waiting* Waiting::first = nullptr;

/// Ends a poll at a time of the kernel's clock.
class Timeout : kernel::Deadline {
public:
    explicit Timeout(std::int32_t ms) : Deadline(expired) {
        if (ms < 0)
            return;
        _event = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
        arm(bsp::now().count() + ms * kernel::MILLISECOND);
    }
    ~Timeout() {
        if (_event >= 0)
            close(_event);
    }
    int event() const { return _event; }

private:
    static void expired(Deadline& deadline) {
        eventfd_write(static_cast<Timeout&>(deadline)._event, 1);
    }
    int _event = -1;
};

} // namespace

bool processor::awaitDescriptor(int descriptor, short events, std::int32_t ms) {
    Timeout timeout(ms);
    if (ms >= 0 && timeout.event() < 0) { // the host has no descriptor left
        kernel::sleep(static_cast<std::uint32_t>(ms));
        return false;
    }
    Waiting waiting(descriptor, events, timeout.event());
    pollfd both[] = {waiting.wanted, waiting.timeout};
    {
        Away away(Away::On::Network);
        while (poll(both, 2, -1) < 0 && errno == EINTR) {
        }
    }
    return both[0].revents != 0;
}

bool kernel::descriptorReady() {
    static std::vector<pollfd> all;
    all.clear();
    for (auto* waiting = Waiting::first; waiting; waiting = waiting->next) {
        all.push_back(waiting->wanted);
        all.push_back(waiting->timeout);
    }
    return !all.empty() && poll(all.data(), all.size(), 0) > 0;
}
