// The services of "OdTask" on the objects of both VFDs. Indexes and subindexes are a host's.
#pragma once

#include "dictionary/Objects.h"

namespace shell {

Refusal readObject(const hse::OdRequest& request, ByteWriter& value);
Refusal writeObject(const hse::OdRequest& request);
/// One step of a download.
Refusal download(const hse::OdRequest& request);
/// Appends the description of an object in the H1 form.
Refusal describeObject(hse::Vfd vfd, std::uint32_t index, bool longForm, ByteWriter& description);

const Dictionary& dictionaryOf(hse::Vfd vfd);
/// The row of an object; null for every other index, also a block's.
const Object* SmLocateOd(const Dictionary& dictionary, std::uint32_t index);

} // namespace shell
