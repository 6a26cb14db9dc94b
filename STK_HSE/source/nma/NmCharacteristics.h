// The rules of the NM characteristics: what a host may write, and what a stored record must be.
#pragma once

#include <HseNma/NmaAgent.h>

namespace hse {

/// Read and write; callers hold the stack's lock.
NmibRefusal NmCharacteristicsAccess(std::uint32_t subindex, ByteWriter& value);
NmibRefusal NmCharacteristicsAccess(std::uint32_t subindex, Bytes value);

/// Whether a host could have brought the record about.
bool CheckNmCharacteristicsConfig(const SNmCharacteristics& record);

} // namespace hse
