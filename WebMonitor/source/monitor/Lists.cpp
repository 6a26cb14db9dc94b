#include "monitor/Lists.h"

#include "monitor/Html.h"
#include <Platform/NvRam.h>
#include <Platform/Rtos.h>
#include <Platform/Traceback.h>
#include <blocks/FBAccess.h>
#include <bsp/Processor.h>
#include <bsp/Threads.h>

#include <algorithm>
#include <malloc.h>

namespace web {
namespace {

std::size_t percent(std::size_t part, std::size_t whole) {
    return whole == 0 ? 0 : part * 100 / whole;
}

std::string programHeapRow() {
    const struct mallinfo2 heap = mallinfo2();
    const std::size_t size = heap.arena + heap.hblkhd;
    return formatted("RTOS Heap, %zukb, 0x%08X, 0x%08zX, 0x%08zX, %02zu%%, %02zu%%", size / 1024, 0,
                     size - heap.fordblks, size == 0 ? 0 : size - 1, percent(heap.fordblks, size),
                     percent(heap.keepcost, size));
}

std::string poolRow(const char* name, std::size_t size, std::size_t available) {
    return formatted("%s, %zukb, 0x%08X, na, 0x%08zX,  %02zu%%, na", name, size / 1024, 0, size,
                     percent(available, size));
}

std::string blockRow(std::uint8_t slot) {
    constexpr std::uint8_t SUB_TAG = 1;
    const std::uint8_t type = blocks::sBlockInfoStatic[slot].type;
    std::uint8_t room[32];
    const std::span tag = blocks::readParameter(slot, 0, SUB_TAG, room);
    std::string row = formatted("[%02d] TYPE = %02d TAG = \"", slot, type);
    for (const char c : escaped({reinterpret_cast<const char*>(tag.data()), tag.size()}))
        row += c == ' ' ? std::string("&nbsp;") : std::string(1, c);
    return row + '"';
}

} // namespace

List WebMonGetTasksText() {
    constexpr std::size_t MOST_ROWS = 20, LONGEST_NAME = 20;
    std::vector<bsp::ThreadInfo> threads(bsp::MAXIMUM_THREADS);
    threads.resize(std::min(bsp::listThreads(threads), threads.size()));
    std::ranges::rotate(threads,
                        std::ranges::find(threads, HrdwGetThreadID(), &bsp::ThreadInfo::number));
    threads.resize(std::min(threads.size(), MOST_ROWS));
    List list{.firstSelected = true};
    for (const bsp::ThreadInfo& thread : threads)
        list.rows.push_back(
            formatted("[%zu] %s, 0x%08X, %6s, %u, %u, %u, %u", list.rows.size() + 1,
                      escaped(textIn(thread.name).substr(0, LONGEST_NAME)).c_str(), thread.number,
                      dbgcmd_thread_states[static_cast<std::size_t>(thread.state)], thread.priority,
                      thread.preemptable ? thread.priority : 0, thread.runs, thread.timeSlice));
    return list;
}

List WebMonGetTracebackText() {
    List list{.firstSelected = true};
    for (std::optional i = GetFirstTraceBackIdx(); i; i = GetNextTraceBackIdx(*i))
        if (const TracebackEvent event = GetTraceBack(*i); event.code != TRACEBACK_EMPTY)
            list.rows.push_back(formatted("[%d], %d, 0x%08X, 0x%08X, %02u:%02u:%02u, %08u, %u, %s",
                                          *i, event.code.get(), event.pc.get(), event.thread.get(),
                                          event.time / 10000, event.time / 100 % 100,
                                          event.time % 100, event.date.get(), event.line.get(),
                                          escaped(textIn(event.file)).c_str()));
    return list;
}

List WebMonGetHeapText() {
    return {{programHeapRow(),
             poolRow("Non Volatile Heap", get_heap_X_size(), get_heap_X_available()),
             poolRow("System Memory Pool", System_Memory.size, System_Memory.available)}};
}

List WebMonGetBlockListText() {
    List list;
    for (std::uint8_t slot = 0; slot < blocks::BLOCK_SLOTS; ++slot) {
        if (blocks::isOccupied(slot))
            list.rows.push_back(blockRow(slot));
        processor::poll();
    }
    return list;
}

} // namespace web
