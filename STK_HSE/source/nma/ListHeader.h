// What the six lists of the NMIB share: a header record that hosts read, and clear the list with;
// a table of entry objects; and, for the configured lists, images that outlive a restart.
//
// Everything here runs under the stack's lock.
#pragma once

#include <CommLib/Persistence.h>
#include <HseNma/NmaAgent.h>

#include <ranges>
#include <vector>

namespace hse {

inline constexpr SNeg TOO_MANY_OUTSTANDING{4, 1};
inline constexpr SNeg ENTRY_REFUSED{4, 4};
inline constexpr SNeg NO_SUCH_STATISTICS{5, 4};
inline constexpr SNeg NOT_ACCESSIBLE{5, 5};
inline constexpr SNeg ENTRIES_READ_ONLY{6, 3};
inline constexpr SNeg OUT_OF_RANGE{6, 5};
inline constexpr SNeg TYPE_CONFLICT{6, 8};
inline constexpr SNeg WHOLE_RECORD_ONLY{6, 10};

inline constexpr std::uint32_t WHOLE_RECORD = 0; ///< as a subindex

/// Who clears a list.
enum class Clearing : std::uint8_t { ByAgent, ByHost };

constexpr bool isInUse(EntryState state) {
    return state != EntryState::Unused && state != EntryState::Closed;
}

/// The statistics lists have no entries, so only "none" can be attached to a session or a VCR.
constexpr NmibRefusal AttachStats(std::uint32_t odIndex) {
    return odIndex == 0 ? NmibRefusal{} : NO_SUCH_STATISTICS;
}

/// Copies a value into its image, and has the images saved if that is a change.
template <typename Record>
void storeInImage(Record& image, const Record& value) {
    if (std::ranges::equal(bytesOf(image), bytesOf(value)))
        return;
    image = value;
    SetContextChanging();
}

/// The record of a list without entries in use.
constexpr ListRecord emptyRecord(NmibList layout) {
    return {.firstUnconfigured = layout.capacity > 0 ? layout.first() : 0,
            .capacity = layout.capacity};
}

class CListHeader {
public:
    explicit CListHeader(NmibList place) : layout(place), _record(emptyRecord(place)) {}
    CListHeader(const CListHeader&) = delete;
    CListHeader& operator=(const CListHeader&) = delete;
    virtual ~CListHeader() = default;

    const NmibList layout;

    bool containsOdIndex(std::uint32_t odIndex) const {
        return odIndex == layout.header || layout.hasEntry(odIndex);
    }
    /// The OD index is one that the list contains.
    NmibRefusal read(std::uint32_t odIndex, std::uint32_t subindex, ByteWriter& value) const;
    NmibRefusal write(std::uint32_t odIndex, std::uint32_t subindex, Bytes value);

    /// Clears the list.
    void RestoreDefaults(Clearing clearing);
    /// Works the record out anew, after an entry has come into use or gone out of it.
    void update();

protected:
    /// Both go on to `update`.
    void updateMajor();
    void updateMinor();

    ListRecord _record;

private:
    virtual bool isEntryInUse(std::uint32_t) const { return false; }
    virtual Bytes readEntry(std::uint32_t) const { return {}; }
    virtual NmibRefusal writeEntry(std::uint32_t, std::uint32_t, Bytes) {
        return ENTRIES_READ_ONLY;
    }
    virtual void clearEntries(Clearing) {}
    virtual void SaveContext() {}
};

using CStatisticsListHeader = CListHeader;

/// A list of sessions or of VCRs. Every place holds an object, an unconfigured one at first.
template <typename ObjectType>
class CEntryListHeader : public CListHeader {
public:
    using Object = ObjectType;

    explicit CEntryListHeader(NmibList place) : CListHeader(place) {
        for (std::uint32_t odIndex = layout.first(); odIndex <= layout.last(); ++odIndex)
            _entries.push_back(std::make_unique<Object>(odIndex, *this));
    }

    /// Null outside the list.
    Object* getEntry(std::uint32_t odIndex) const {
        return layout.hasEntry(odIndex) ? _entries[odIndex - layout.first()].get() : nullptr;
    }
    /// The first object of which `matches` holds, or null.
    template <typename Matches>
    Object* find(Matches matches) const {
        for (const auto& object : _entries)
            if (matches(*object))
                return object.get();
        return nullptr;
    }
    auto entries() const {
        return _entries |
               std::views::transform([](const auto& place) -> Object& { return *place; });
    }

    /// Puts the object in the place of the one with its OD index, which is destroyed.
    void replaceEntry(std::unique_ptr<Object> object) {
        put(std::move(object));
        updateMinor();
    }

protected:
    void put(std::unique_ptr<Object> object) {
        const std::uint32_t place = object->odIndex - layout.first();
        _entries[place] = std::move(object);
    }

    void clearEntries(Clearing clearing) override {
        const Object* const spared = clearing == Clearing::ByHost ? GetDispatcher() : nullptr;
        for (Object& object : entries()) {
            if (&object == spared)
                continue;
            object.RestoreDefaults(clearing);
            put(Object::Create({}, object.odIndex, *this));
        }
    }

private:
    /// The entry through which the configurator talks, and which it therefore cannot clear.
    virtual const Object* GetDispatcher() const { return nullptr; }

    bool isEntryInUse(std::uint32_t odIndex) const override {
        return isInUse(getEntry(odIndex)->get_state());
    }
    Bytes readEntry(std::uint32_t odIndex) const override {
        return bytesOf(getEntry(odIndex)->entry());
    }

    std::vector<std::unique_ptr<Object>> _entries;
};

/// A configured list: hosts write its entries, and its images follow.
template <typename Base>
class CStaticListHeader : public Base {
public:
    using Object = typename Base::Object;
    using Entry = typename Object::Entry;

    CStaticListHeader(NmibList place, ListRecord& recordImage, std::span<Entry> entryImages)
        : Base(place), _recordImage(recordImage), _entryImages(entryImages) {}

    /// Makes the objects that the images describe.
    void build() {
        this->_record = _recordImage;
        for (const Object& object : this->entries())
            rebuild(object.odIndex);
        this->update();
    }

    /// Takes over a partner's list; entries that are the same go on undisturbed.
    bool UpdateNonVolData(const ListRecord& record, std::span<const Entry> backups) {
        if (record.capacity != this->layout.capacity)
            return false;
        for (std::uint32_t odIndex = this->layout.first(); const Entry& backup : backups) {
            if (!std::ranges::equal(bytesOf(backup), bytesOf(image(odIndex)))) {
                this->getEntry(odIndex)->RestoreDefaults(Clearing::ByAgent);
                image(odIndex) = backup;
                rebuild(odIndex);
                replaced(odIndex);
            }
            ++odIndex;
        }
        this->_record = record;
        this->update();
        return true;
    }

protected:
    void store(const Object& object) { storeInImage(image(object.odIndex), object.entry()); }

    void clearEntries(Clearing clearing) override {
        Base::clearEntries(clearing);
        for (const Object& object : this->entries())
            store(object);
    }

private:
    /// The entry has a new object.
    virtual void replaced(std::uint32_t /*odIndex*/) {}

    Entry& image(std::uint32_t odIndex) { return _entryImages[odIndex - this->layout.first()]; }

    void rebuild(std::uint32_t odIndex) {
        this->put(Object::Create(image(odIndex), odIndex, *this));
    }

    NmibRefusal writeEntry(std::uint32_t odIndex, std::uint32_t subindex, Bytes value) override {
        if (subindex != WHOLE_RECORD)
            return writeElement(subindex, value);
        const auto entry = recordOf<Entry>(value);
        if (!entry)
            return TYPE_CONFLICT;
        std::unique_ptr<Object> related;
        if (const NmibRefusal refusal = this->getEntry(odIndex)->write(*entry, related))
            return refusal;
        store(*related);
        this->replaceEntry(std::move(related));
        replaced(odIndex);
        return {};
    }

    /// The statistics index is the one element that can be written alone.
    NmibRefusal writeElement(std::uint32_t subindex, Bytes value) {
        if (subindex != Object::STATISTICS_ELEMENT)
            return WHOLE_RECORD_ONLY;
        const auto statistics = recordOf<be32>(value);
        const NmibRefusal refusal = statistics ? AttachStats(*statistics) : TYPE_CONFLICT;
        if (!refusal)
            this->updateMinor();
        return refusal;
    }

    void SaveContext() override { storeInImage(_recordImage, this->_record); }

    ListRecord& _recordImage;
    std::span<Entry> _entryImages;
};

} // namespace hse
