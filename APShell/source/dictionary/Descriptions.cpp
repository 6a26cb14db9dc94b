// Object descriptions in the H1 form, made from the rows of a dictionary. Blocks describe their
// parameters and views themselves.

#include "Log.h"
#include "dictionary/BlockObjects.h"
#include "dictionary/Engine.h"
#include "dictionary/ScheduleDomains.h"

namespace shell {
namespace {

constexpr std::uint16_t OD_VERSION = 1;

bool isDataType(std::uint16_t index) {
    return index <= bits(0).type || index == TIME.type;
}

std::uint8_t elementsOf(const Shape& shape) {
    std::uint8_t count = 0;
    shape.forEach([&count](const Element&) { ++count; });
    return count;
}

/// Writes a description; what only the long form has is left out of a short one.
struct Describer {
    ByteWriter& out;
    bool longForm;

    template <typename Field>
    void putLong(const Field& field) {
        if (longForm)
            out.put(field);
    }
    void address() { putLong(be32{0xFFFFFFFF}); }
    void protection(bool writable) {
        putLong(be16{0xFFFF}); // any password, all groups
        putLong(writable ? be16{3} : be16{1});
    }
    void extension() { putLong(std::array<std::uint8_t, 10>{9, 'C'}); }

    void header(const Dictionary& dictionary) {
        out.put(std::array<std::uint8_t, 3>{}); // in ROM, without names, without protection
        out.put(be16{OD_VERSION});
        address();
        out.put(be16{dictionary.types});
        address();
        for (const IndexRange range :
             {dictionary.staticObjects, dictionary.variableLists, IndexRange{0, 0}}) {
            out.put(be16{range.first}).put(be16{range.count});
            address();
        }
    }

    void structure(const Structure& structure) {
        const Shape shape{.structure = &structure};
        out.put(FmsObject::Structure).put(elementsOf(shape));
        if (logs(LOG_DEBUG))
            UdpLogMsg("SmStructOdAccess - NumElem = %d, DataLen = %d, SmCount = %zu",
                      elementsOf(shape), 4 + 4 * elementsOf(shape), out.size());
        shape.forEach([&](const Element& each) {
            out.put(be16{each.type}).put(be16{each.length});
            if (logs(LOG_DEBUG))
                UdpLogMsg("SmStructOdAccess - DataType = %d, DataLen = %d, SmCount = %zu",
                          each.type, each.length, out.size());
        });
    }

    void variable(const Object& object) {
        const Element& element = object.shape.element;
        out.put(be16{element.type});
        if (object.shape.code == FmsObject::Array)
            out.put(static_cast<std::uint8_t>(element.length)).put(element.times);
        else
            out.put(be16{element.length});
        protection(object.write != nullptr);
        address();
        extension();
    }

    void record(const Object& object) {
        out.put(be16{object.shape.structure->index});
        protection(object.write != nullptr);
        extension();
        object.shape.forEach([&](const Element&) { address(); });
    }

    void domain(const Object& object, std::uint16_t index) {
        const DomainState state = domainState(index);
        const std::uint8_t uploadState = 0;
        const std::uint8_t users = state == DomainState::InUse;
        out.put(be16{object.shape.element.length});
        protection(SCHEDULE_DOMAIN_INDEXES.has(index));
        address();
        out.put(state).put(uploadState).put(users);
        extension();
    }

    void describe(const Dictionary& dictionary, std::uint16_t index) {
        if (index == 0)
            return header(dictionary);
        const auto found = std::ranges::find(dictionary.structures, index, &Structure::index);
        if (found != dictionary.structures.end())
            return structure(*found);
        const Object* object = SmLocateOd(dictionary, index);
        if (!object) {
            out.put(isDataType(index) ? FmsObject::DataType : FmsObject::Null);
            return;
        }
        out.put(object->shape.code);
        if (object->shape.code == FmsObject::Domain)
            domain(*object, index);
        else if (object->shape.code == FmsObject::Record)
            record(*object);
        else
            variable(*object);
    }
};

} // namespace

Refusal describeObject(hse::Vfd vfd, std::uint32_t index, bool longForm, ByteWriter& description) {
    if (index > dictionaryOf(vfd).highest)
        return NO_SUCH_OBJECT;
    const auto own = static_cast<std::uint16_t>(index);
    description.put(be16{own});
    if (belongsToBlocks(vfd, index))
        return describeBlock(own, longForm, description);
    Describer{description, longForm}.describe(dictionaryOf(vfd), own);
    return description.good() ? DONE : NO_ROOM;
}

} // namespace shell
