/*
 * Keeps armed deadlines in a binary heap of pointers, where each deadline records its own place
 * and so can leave the middle without a search. Arming lets it rise from the end; removal fills
 * the gap with the last one. The heap owns none of them.
 */
#include "DeadlineHeap.h"

#include "Scheduler.h"

namespace kernel {

namespace {

// The empty destructor leaves the heap's storage allocated at exit.
union Immortal { // host threads may still run while the program ends
    constexpr Immortal() : heap() {}
    ~Immortal() {}
    DeadlineHeap heap;
};
constinit Immortal immortal;

bool isBefore(const Deadline& a, const Deadline& b) {
    return a.when != b.when ? a.when < b.when : a.order < b.order;
}

} // namespace

constinit DeadlineHeap& deadlines = immortal.heap;

Deadline& DeadlineHeap::takeFirst() {
    Deadline& deadline = *_heap.front();
    remove(deadline);
    return deadline;
}

void DeadlineHeap::insert(Deadline& deadline) {
    deadline.order = _armed++;
    _heap.push_back(&deadline);
    put(_heap.size() - 1, deadline);
    moveUp(_heap.size() - 1);
}

void DeadlineHeap::remove(Deadline& deadline) {
    const std::size_t place = deadline.place;
    Deadline& last = *_heap.back();
    _heap.pop_back();
    deadline.place = -1;
    // The gap was the end itself, so `place` is now out of range.
    if (&last == &deadline)
        return;
    put(place, last);
    // The last one may come from another branch and belong above the gap or below it; at most one
    // call moves it.
    moveUp(place);
    moveDown(last.place);
}

void DeadlineHeap::put(std::size_t place, Deadline& deadline) {
    _heap[place] = &deadline;
    deadline.place = static_cast<std::int32_t>(place);
}

void DeadlineHeap::moveUp(std::size_t place) {
    Deadline& deadline = *_heap[place];
    while (place > 0 && isBefore(deadline, *_heap[(place - 1) / 2])) {
        put(place, *_heap[(place - 1) / 2]);
        place = (place - 1) / 2;
    }
    put(place, deadline);
}

void DeadlineHeap::moveDown(std::size_t place) {
    Deadline& deadline = *_heap[place];
    for (;;) {
        std::size_t child = 2 * place + 1;
        if (child + 1 < _heap.size() && isBefore(*_heap[child + 1], *_heap[child]))
            ++child;
        if (child >= _heap.size() || !isBefore(*_heap[child], deadline))
            break;
        put(place, *_heap[child]);
        place = child;
    }
    put(place, deadline);
}

void Deadline::arm(Time time) {
    requireProcessor();
    // Before `when` changes, as the heap is sorted by it.
    disarm();
    when = time;
    deadlines.insert(*this);
}

void Deadline::disarm() {
    if (!armed())
        return;
    requireProcessor("Stopping a timer");
    deadlines.remove(*this);
}

} // namespace kernel
