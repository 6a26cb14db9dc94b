// The HSE stack's objects live in fixed pools. A handle names a place in one of them and how often
// it has been used, so that a handle kept too long is recognised.

#include <Platform/HseOs.h>

#include "CodePosition.h"
#include <Platform/Log.h>
#include <Platform/Traceback.h>
#include <bsp/Guard.h>
#include <bsp/Kernel.h>

#include <array>
#include <optional>

namespace {

// Gives the stack tasks, events and timers on top of the kernel's own objects. Creating one takes
// a place in the pool of its kind and answers a handle, or 0 on failure. Later calls turn the
// handle back into the object through `find`, which refuses one that is closed or of another kind.
// A task also has a kernel thread, which is started after its place is filled in and ended after
// the place is given back.
constexpr std::uint32_t TASK_STACK = 10000;
constexpr std::uint32_t TASK_SLICE_MS = 10;

// Kinds start at 1, so no valid handle is 0, the value that stands for failure.
enum class Kind : HseHandle { Timer = 1, Event, Task };

/// Handle: kind in bits 28 to 31, use count in bits 12 to 27, place in bits 0 to 11.
template <typename Object, Kind kind, unsigned size>
class Pool {
public:
    template <typename... Arguments>
    HseHandle create(Arguments... arguments) {
        for (unsigned tries = 0; tries < size; ++tries) {
            // The search goes on behind the place given out last, so a freed place rests as long
            // as possible before it is used again.
            _last = (_last + 1) % size;
            Place& place = _places[_last];
            if (place.taken)
                continue;
            place.taken = true;
            // Counting up here makes handles from the place's former use fail in `find`.
            ++place.uses;
            place.object.emplace(arguments...);
            return handleOf(_last);
        }
        SoftAssertionFailed("free object in the pool", __FILE__, __func__, __LINE__);
        return 0;
    }

    // The place is checked against the pool's size before it is used as an index. Comparing the
    // whole handle then covers its kind and use count as well.
    Object* find(HseHandle handle) {
        const unsigned place = handle & 0xFFF;
        return place < size && _places[place].object && handleOf(place) == handle
                   ? &*_places[place].object
                   : nullptr;
    }

    bool close(HseHandle handle) {
        if (!find(handle))
            return false;
        Place& place = _places[handle & 0xFFF];
        place.object.reset(); // lets waiting threads run, which may create objects
        // Cleared after the object is gone: otherwise a thread that runs during the reset could
        // create a new object in a place still being emptied.
        place.taken = false;
        return true;
    }

private:
    struct Place {
        std::optional<Object> object;
        bool taken = false;
        std::uint16_t uses = 0;
    };

    // The first timer gets place 1 with use count 1, which makes the handle 0x10001001.
    HseHandle handleOf(unsigned place) const {
        return static_cast<HseHandle>(kind) << 28 | HseHandle{_places[place].uses} << 12 | place;
    }

    std::array<Place, size> _places;
    unsigned _last = 0;
};

struct Task {
    HseTaskEntry entry;
    std::uintptr_t argument;
    kernel::ThreadId thread = 0;
};

Pool<kernel::Timer, Kind::Timer, 276> timers;
Pool<kernel::EventFlags, Kind::Event, 161> events;
Pool<Task, Kind::Task, 158> tasks;

constexpr std::uint32_t EVENT_SET = 1; ///< the one flag of an event

} // namespace

HseHandle HseCreateTask(HseTaskEntry entry, std::uintptr_t argument, const char* name,
                        std::uint32_t priority) {
    const HseHandle handle = tasks.create(Task{entry, argument});
    if (handle == 0)
        return 0;
    Task* task = tasks.find(handle);
    task->thread = kernel::createThread({
        .name = name,
        .priority = priority,
        .entry =
            [](std::uintptr_t place) {
                // Works on a copy, because the task may close its own handle, which destroys the
                // pool's Task while the entry function still runs.
                const Task started = *reinterpret_cast<Task*>(place);
                started.entry(started.argument);
            },
        .argument = reinterpret_cast<std::uintptr_t>(task),
        .stackSize = TASK_STACK,
        .timeSliceMs = TASK_SLICE_MS,
    });
    if (!SoftAssertion(task->thread != 0)) {
        tasks.close(handle);
        return 0;
    }
    // Resumed after its ID is stored, since the task may close its own handle at once and
    // HseCloseHandle needs the ID to end it.
    kernel::resumeThread(task->thread);
    return handle;
}

HseHandle HseCreateEvent(const char*) {
    return events.create();
}

// False means an unknown handle as well as a wait that ended without the event.
bool HseWaitForEvent(HseHandle event, std::int32_t timeout) {
    auto* flags = events.find(event);
    return flags && flags->wait(EVENT_SET, kernel::EventFlags::Until::Any, true, nullptr,
                                timeout) == kernel::Wait::Done;
}

bool HseSetEvent(HseHandle event) {
    auto* flags = events.find(event);
    if (!flags)
        return false;
    flags->set(EVENT_SET);
    return true;
}

HseHandle HseCreateTimer(const char*, HseTimerCallback callback, std::uintptr_t argument) {
    return timers.create(callback, argument);
}

bool HseResetTimer(HseHandle timer, std::uint32_t initial, std::uint32_t period) {
    auto* object = timers.find(timer);
    if (!object)
        return false;
    object->start(initial, period);
    return true;
}

bool HseCloseHandle(HseHandle handle) {
    if (Task* task = tasks.find(handle)) {
        // Read before the close, which destroys the object that `task` points to.
        const kernel::ThreadId thread = task->thread;
        tasks.close(handle);
        // Comes last because nothing after it runs when a task closes itself; the place must
        // already be free by then.
        kernel::endThread(thread); // does not return when it is the calling one
        return true;
    }
    // The kind is part of the handle, so the pool it does not belong to refuses it and trying both
    // in turn closes the right object.
    return timers.close(handle) || events.close(handle);
}

void HseHighException(const char* file, int module, const char* function, int line) {
    UdpLogMsg("HSE EXCEPTION at file %s (ID %d), function %s, line %d.", baseName(file), module,
              function, line);
    LogTracebackEvent(TRACEBACK_SOFT_ASSERTION, CALLER_POSITION(), HrdwGetThreadID(), file,
                      static_cast<std::uint16_t>(line));
    // The listener is optional and is told after the log and the traceback have their entries.
    if (bsp::softAssertionListener)
        bsp::softAssertionListener("HSE EXCEPTION", file, line);
}
