/*
 * Lets code outside the kernel hold and give up the processor. An Away gives it up for as long as
 * a host call may block, and a Visitor brings in a host thread that does not hold it; each pairs
 * kernel::leave() with kernel::enter() over its scope. A SwitchMark compares counts of switch
 * points to notice kernel calls in between.
 */
#include <bsp/Processor.h>

#include "Scheduler.h"
#include "SignalStack.h"

#include <cerrno>

namespace processor {

using kernel::self;
using kernel::ThreadState;

bool inInterrupt() {
    return kernel::hasProcessor() && kernel::inInterruptHandler();
}

void require(const char* what) {
    kernel::requireProcessor(what);
}

void breakRule(const char* what) {
    kernel::breakRule(what);
}

void SwitchMark::set() {
    _switchPoints = kernel::switchPoints();
}

void SwitchMark::requireNoneSince(const char* where) const {
    if (_switchPoints != kernel::switchPoints())
        kernel::breakRule("A kernel call ", where);
}

void poll() {
    kernel::requireProcessor();
    kernel::reschedule();
}

void seize() {
    kernel::seize();
}

Away::Away(On on) : _left(kernel::hasProcessor()) {
    if (!_left)
        return;
    kernel::requireRightToWait();
    kernel::leave(*self, on == On::File ? ThreadState::File
                         : on == On::Io ? ThreadState::Io
                                        : ThreadState::Network);
}

Away::~Away() noexcept(false) {
    if (!_left)
        return;
    // Taking the processor back makes host calls of its own, which could overwrite the error that
    // the caller wants to read.
    const int error = errno;
    kernel::enter(*self);
    errno = error;
    // This may throw ThreadEnd, hence noexcept(false). It does not while another exception is
    // unwinding the stack.
    kernel::endIfAsked(*self);
}

Visitor::Visitor(const char* name, unsigned priority)
    : _was(kernel::hasProcessor() ? Was::Inside
           : self                 ? Was::Away
                                  : Was::Outside) {
    if (_was == Was::Inside)
        return;
    if (_was == Was::Outside) {
        bsp::provideSignalStack();
        kernel::startKernel();
        self = new kernel::Thread(name, priority);
    }
    // A thread that was away goes back to this same state in the destructor.
    _awayOn = static_cast<std::uint8_t>(self->state);
    kernel::enter(*self);
    // The register belongs to the holder of the processor, so the number comes only after enter().
    if (_was == Was::Outside)
        kernel::registerThread(*self);
}

Visitor::~Visitor() {
    if (_was == Was::Inside)
        return;
    if (_was == Was::Away) {
        kernel::leave(*self, static_cast<ThreadState>(_awayOn));
        return;
    }
    kernel::releaseMutexes(*self);
    kernel::unregisterThread(*self);
    kernel::leave(*self, ThreadState::Terminated);
    delete self;
    self = nullptr;
}

} // namespace processor
