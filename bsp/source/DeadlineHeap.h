// All deadlines of the module, the earliest first; those of the same time in the order of arming.
#pragma once

#include <bsp/Kernel.h>

#include <vector>

namespace kernel {

class DeadlineHeap {
public:
    Time first() const { return _heap.empty() ? NEVER : _heap.front()->when; }
    Deadline& takeFirst();
    void insert(Deadline& deadline);
    void remove(Deadline& deadline);

private:
    void put(std::size_t place, Deadline& deadline);
    void moveUp(std::size_t place);
    void moveDown(std::size_t place);

    std::vector<Deadline*> _heap;
    std::uint64_t _armed = 0;
};

extern DeadlineHeap& deadlines;

} // namespace kernel
