// Multi-variable containers: the values of several block parameters in one report.
#pragma once

#include "dictionary/Objects.h"
#include <APShell/Links.h>

namespace shell {

/// The most data of any report.
inline constexpr std::size_t LONGEST_REPORT = 500;

Refusal readContainer(const Access& access, ByteWriter& value);
Refusal readContainerRevision(const Access& access, ByteWriter& value);
Refusal FBWriteMVCObject(const Access& access);

// The container's part of APShell/Links.h's functions of these names. One that sends a parameter
// that is gone rests; one that fed it skips its value.
void liftContainers(const blocks::LadderPlaces& places);
void putContainersDown();

/// After links changed: finds the link that sends each container.
void linkContainers();
/// Whether FbsMVCProcessingTask has anything to do.
bool sendsContainers();
/// In "SEND_IR", after the blocks of a macrocycle: sends the containers whose period is over.
void FbsMVCProcessingTask();
/// Writes the values of a report into the inputs that the container of that name lists. A report of
/// another revision, or one that is too short for the list, writes nothing: false.
bool unpackContainer(std::uint32_t name, Bytes report);
/// The OD indexes that the container of that name lists.
std::span<const be16> valuesOf(std::uint32_t name);
/// In how many macrocycles its next report is due; 0 when only the sender knows.
std::uint16_t periodOf(std::uint32_t name);

} // namespace shell
