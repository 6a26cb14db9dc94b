// What the links do around the execution of a block.
#pragma once

#include <cstdint>

/// Before the block: feeds its linked inputs.
void updateLinkedInputs(std::uint8_t slot);
/// After the block, in "SEND_IR": what it tells other devices.
void SendInfoReportViaFbsPostProcessingTask(std::uint8_t slot);
