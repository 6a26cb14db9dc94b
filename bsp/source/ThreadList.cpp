// Lists of threads, linked through the threads themselves.

#include "Scheduler.h"

namespace kernel {

void ThreadList::append(Thread& thread) {
    thread.list = this;
    thread.next = nullptr;
    thread.previous = _last;
    (_last ? _last->next : _first) = &thread;
    _last = &thread;
}

void ThreadList::prepend(Thread& thread) {
    thread.list = this;
    thread.previous = nullptr;
    thread.next = _first;
    (_first ? _first->previous : _last) = &thread;
    _first = &thread;
}

// Smaller numbers come first, and equals keep their order of arrival. Into 3, 5, 8 a new 5 goes
// after the old one: the search from the back passes 8 and stops at 5.
void ThreadList::insertByPriority(Thread& thread) {
    Thread* before = _last;
    while (before && before->priority > thread.priority)
        before = before->previous;
    if (!before)
        return prepend(thread);
    if (before == _last)
        return append(thread);
    // Here both neighbours exist, so neither end of the list moves.
    thread.list = this;
    thread.previous = before;
    thread.next = before->next;
    before->next->previous = &thread;
    before->next = &thread;
}

// The thread must be in this very list, whose ends are corrected when it was first or last.
void ThreadList::remove(Thread& thread) {
    (thread.previous ? thread.previous->next : _first) = thread.next;
    (thread.next ? thread.next->previous : _last) = thread.previous;
    thread.next = thread.previous = nullptr;
    thread.list = nullptr;
}

} // namespace kernel
