// What the links do around the execution of a block, and with the values that other devices
// publish.
#pragma once

#include <HseOd/ShellSide.h>

namespace shell {

/// Whether FbLinkTrendInit is due before the next block.
bool listsAreOutdated();
/// Before the block: feeds its linked inputs.
void updateLinkedInputs(std::uint8_t slot);
/// At the start of a macrocycle: marks the inputs whose container has been missing for too long.
void superviseContainers();
/// After the block: whether it has anything to tell other devices.
bool hasNews(std::uint8_t slot);
/// Tells it, in "SEND_IR".
void SendInfoReportViaFbsPostProcessingTask(std::uint8_t slot);

/// Once a second: tells the resource block whether every subscriber, and every publisher of an
/// output, has its VCR.
void superviseLinks();

/// Writes a received value into the input or the container that subscribes to it.
void FmsUserInformationReportInd(const hse::SInfoReport& report);
/// For hse::ShellSide.
std::uint32_t HseH1GetSubscriptionTimeout(std::uint32_t vcr);

/// Whether a link feeds the inputs of the container of that name.
bool isSubscribed(std::uint32_t container);
/// Marks an input that has lost a source, unless another one feeds it.
void releaseInput(std::uint16_t index);

// --- block parameters by their OD indexes --------------------------------------------------------

/// 0 when the index names none.
std::uint16_t sizeOfParameter(std::uint16_t index);
/// The value, in `room`; empty when it cannot be read now.
hse::Bytes readValue(std::uint16_t index, std::span<std::uint8_t> room);
/// Writes a value as a link does; false when it has another length or is refused.
bool feedInput(std::uint16_t index, hse::Bytes value);

} // namespace shell
