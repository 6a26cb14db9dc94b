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

/// After links changed: finds the link that sends each container.
void linkContainers();
/// Whether FbsMVCProcessingTask has anything to do.
bool sendsContainers();
/// In "SEND_IR", after the blocks of a macrocycle: sends the containers whose period is over.
void FbsMVCProcessingTask();
/// Writes the values of a report into the inputs that the container of that name lists. A report of
/// another revision, or one that is too short for the list, writes nothing.
void unpackContainer(std::uint32_t name, Bytes report);

} // namespace shell
