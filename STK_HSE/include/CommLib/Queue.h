// A queue with a thread of its own, which hands each item to a function, in order and under the
// stack's lock. The thread never ends, so a queue lives as long as the module.
#pragma once

#include <CommLib/Client.h>
#include <CommLib/Lock.h>

#include <functional>
#include <vector>

namespace hse {

/// What all queues share: the thread and its event.
class Dispatcher {
public:
    Dispatcher(const Dispatcher&) = delete;
    Dispatcher& operator=(const Dispatcher&) = delete;

    /// Starts the thread unless it runs; false, with an exception, when there is none to be had.
    bool AllocateResources(const char* threadName, std::uint32_t priority = STACK_PRIORITY);

protected:
    Dispatcher() = default;
    ~Dispatcher() = default;
    void wake() const { HseSetEvent(_event); }

private:
    /// Deals with the oldest item; false when there is none.
    virtual bool dispatch() = 0;
    static void run(std::uintptr_t self);

    HseHandle _event = 0;
    HseHandle _thread = 0;
};

template <typename Item>
class CQueue : public Dispatcher {
public:
    /// Holds one item less than its depth.
    CQueue(std::size_t depth, std::function<void(Item)> handler)
        : _ring(depth), _handler(std::move(handler)) {}
    virtual ~CQueue() = default;

    /// Takes the item; when the queue is full it answers false and the caller still has it.
    [[nodiscard]] bool Insert(Item&& item) {
        if (after(_in) == _out)
            return false;
        _ring[_in] = std::move(item);
        _in = after(_in);
        wake();
        return true;
    }

    /// How many items wait.
    std::size_t Count() const { return (_in + _ring.size() - _out) % _ring.size(); }

    /// Drops what waits.
    void Clear() {
        while (_out != _in)
            Retrieve();
    }

private:
    std::size_t after(std::size_t place) const { return (place + 1) % _ring.size(); }

    Item Retrieve() {
        Item item = std::move(_ring[_out]);
        _out = after(_out);
        return item;
    }

    bool dispatch() override {
        if (_out == _in)
            return false;
        const StackLock lock;
        if (_out != _in)
            _handler(Retrieve());
        return true;
    }

    std::vector<Item> _ring;
    std::size_t _in = 0;
    std::size_t _out = 0;
    std::function<void(Item)> _handler;
};

class CMessageQueue : public CQueue<Message> {
public:
    using CQueue::CQueue;
    /// The queue of a layer: its thread runs the client's ProcessDownward.
    CMessageQueue(std::size_t depth, Client& client)
        : CQueue(depth,
                 [&client](Message message) { client.ProcessDownward(std::move(message)); }) {}
};

} // namespace hse
