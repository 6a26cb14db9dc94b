// The agent's images, and its part of the persistency file: the NM characteristics, then each
// configured list as its header record and all its entries. Every record has a head with a tag and
// its OD index.

#include "nma/ListHeader.h"
#include "nma/NmCharacteristics.h"
#include "stack/Segments.h"
#include <CommLib/Trace.h>
#include <HseNma/NmibImages.h>
#include <HseOd/Smib.h>

namespace hse {

SNmCharacteristics sNmCharacteristics, sNmCharacteristicsBk;
ListHeaderImage sNonVolListHeader, sNonVolListHeaderBk;
SessionImages sNonVolSessions, sNonVolSessionsBk;
VcrImages sNonVolVcrs, sNonVolVcrsBk;

namespace {

constexpr RecordHead NM_CHARACTERISTICS_HEAD{padded<4>("NMCH"), OD_NM_CHARACTERISTICS};

template <typename Record>
bool saveRecord(const RecordHead& head, const Record& record) {
    return writeRecord(head) && writeRecord(record);
}

template <typename Record>
bool loadRecord(const RecordHead& expected, Record& record) {
    const auto head = readRecord<RecordHead>();
    if (!head || head->tag != expected.tag || head->odIndex != expected.odIndex)
        return false;
    const auto stored = readRecord<Record>();
    record = stored.value_or(record);
    return stored.has_value();
}

template <typename Images>
struct StoredList {
    NmibList layout;
    std::string_view listTag;
    std::string_view entryTag;
    const char* badEntry; ///< a log line, with the OD index
    ListRecord& record;
    Images& entries;

    void InitConfig() const {
        record = emptyRecord(layout);
        entries.fill({});
    }
    bool SaveConfig() const {
        return forEachRecord([](auto head, const auto& image) { return saveRecord(head, image); });
    }
    bool GetConfig() const {
        const auto load = [this](const RecordHead& head, auto& image) {
            const bool sound = loadRecord(head, image);
            if (!sound && layout.hasEntry(head.odIndex))
                trace(Log::Errors, badEntry, head.odIndex.get());
            return sound;
        };
        return forEachRecord(load) && record.capacity == layout.capacity;
    }

    /// Up to the first for which `transfer` fails.
    template <typename Transfer>
    bool forEachRecord(Transfer transfer) const {
        std::uint32_t odIndex = layout.header;
        return transfer(RecordHead{padded<4>(listTag), odIndex}, record) &&
               std::ranges::all_of(entries, [&](auto& entry) {
                   return transfer(RecordHead{padded<4>(entryTag), ++odIndex}, entry);
               });
    }
};

constexpr StoredList<SessionImages> SESSIONS{
    CONFIGURED_SESSIONS,
    "SESL",
    "SES",
    "CFdaSession::GetConfig failed, using default values for session %u.",
    sNonVolListHeader.sessions,
    sNonVolSessions};
constexpr StoredList<VcrImages> VCRS{CONFIGURED_VCRS,
                                     "VCRL",
                                     "VCR",
                                     "CHseVcr::GetConfig failed, using default values for vcr %u.",
                                     sNonVolListHeader.vcrs,
                                     sNonVolVcrs};

bool GetNmCharacteristicsConfig() {
    if (!loadRecord(NM_CHARACTERISTICS_HEAD, sNmCharacteristics))
        return false;
    if (CheckNmCharacteristicsConfig(sNmCharacteristics))
        return true;
    trace(Log::Errors,
          "GetNmCharacteristicsConfig got unreliable configuration found. Using default values.");
    return false;
}

/// Reports the part unless it is done, and answers whether it is.
bool saved(bool done, const char* part) {
    if (!done)
        HSE_FAILURE(MODULE_NMA, "CNmaAgent::SaveConfig failed when saving %s.", part);
    return done;
}

bool loaded(bool done, const char* part) {
    if (!done)
        HSE_FAILURE(MODULE_NMA, "CNmaAgent::GetConfig failed when getting %s.", part);
    return done;
}

} // namespace

void CNmaAgent::InitConfig() {
    InitializeHseSmib(Restore::FirstStart);
    sNmCharacteristics = {};
    InitializeHseNmib(Restore::FirstStart);
    SESSIONS.InitConfig();
    VCRS.InitConfig();
}

bool CNmaAgent::GetConfig() {
    InitializeHseSmib(Restore::Stored);
    InitializeHseNmib(Restore::Stored);
    return loaded(GetNmCharacteristicsConfig(), "the HSE NM Characteristics") &&
           loaded(SESSIONS.GetConfig(), "static sessions") &&
           loaded(VCRS.GetConfig(), "static HSE VCRs");
}

bool CNmaAgent::SaveConfig() {
    return saved(saveRecord(NM_CHARACTERISTICS_HEAD, sNmCharacteristics),
                 "the HSE NM Characteristics") &&
           saved(SESSIONS.SaveConfig(), "static sessions") &&
           saved(VCRS.SaveConfig(), "static HSE VCRs");
}

} // namespace hse
