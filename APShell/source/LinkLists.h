// What the links do around the execution of a block.
#pragma once

#include <cstdint>

/// Before the block: feeds its linked inputs.
void updateLinkedInputs(std::uint8_t slot);
/// After the block: whether it has anything to tell other devices.
bool hasNews(std::uint8_t slot);
/// Tells it, in "SEND_IR".
void SendInfoReportViaFbsPostProcessingTask(std::uint8_t slot);
