// The rows of the list boxes, as HTML. They show numbers and offsets, never an address of the host.
#pragma once

#include <string>
#include <vector>

namespace web {

struct List {
    std::vector<std::string> rows;
    bool firstSelected = false;
};

List WebMonGetTasksText(); ///< at most 20 threads, from the calling one on
List WebMonGetTracebackText();
List WebMonGetHeapText();
List WebMonGetBlockListText();

} // namespace web
