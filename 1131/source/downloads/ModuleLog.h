// The log lines for the modules of a download, as the configuration tool has sent them.
//
// Each function takes record `number` of the `count` that its family has.
#pragma once

#include <1131/ModuleFormats.h>

namespace ladder {

void logRecord(const formats::RemoteOut& sent, std::size_t number, std::size_t count);
void logRecord(const formats::RemoteIn& sent, std::size_t number, std::size_t count);
void logRecord(const formats::HartIn& sent, std::size_t number, std::size_t count);
void logRecord(const formats::HartOut& sent, std::size_t number, std::size_t count);
void logRecord(const formats::Pulse& sent, std::size_t number, std::size_t count);

void logScales(const formats::Scale (&scales)[8]);
template <typename Hart>
void logRecord(const formats::WithScales<Hart>& sent, std::size_t number, std::size_t count) {
    logRecord(static_cast<const Hart&>(sent), number, count);
    logScales(sent.scale);
}

} // namespace ladder
