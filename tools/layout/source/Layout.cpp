// The heap has no variables. What lies there is known by the references to it: the T of every
// HeapXRef<T> that is kept, and all that is derived from such a T, as the areas of the blocks are.

#include "Layout.h"

#include <algorithm>
#include <dwarf.h>
#include <utility>

namespace {

// Unnamed entries share one text here, so code that has to tell them apart asks dwarf_diename
// itself, as describeMembers does.
std::string nameOf(Dwarf_Die entry) {
    const char* name = dwarf_diename(&entry);
    return name ? name : "(unnamed)";
}

int tagOf(Dwarf_Die entry) {
    return dwarf_tag(&entry);
}

/// Without the names and qualifiers that it has been given.
Dwarf_Die typeOf(Dwarf_Die entry) {
    // The integrating lookup also follows an entry to its declaration, where the type of a
    // variable that is defined apart stands.
    Dwarf_Attribute attribute;
    Dwarf_Die type{};
    if (dwarf_formref_die(dwarf_attr_integrate(&entry, DW_AT_type, &attribute), &type))
        dwarf_peel_type(&type, &type);
    return type;
}

/// " LABEL VALUE", or nothing when the entry lacks the attribute.
std::string told(Dwarf_Die entry, unsigned name, const char* label) {
    // The leading blank lets callers join the parts without separators: a byte size of 4 with the
    // label "of" gives " of 4".
    Dwarf_Attribute attribute;
    Dwarf_Word value;
    if (dwarf_formudata(dwarf_attr(&entry, name, &attribute), &value) != 0)
        return {};
    return std::string(" ") + label + " " + std::to_string(value);
}

std::vector<Dwarf_Die> childrenOf(Dwarf_Die entry) {
    std::vector<Dwarf_Die> children;
    Dwarf_Die child;
    // Both calls answer 0 only when there is an entry, so the end of the list and an error both
    // end the loop.
    for (int end = dwarf_child(&entry, &child); !end; end = dwarf_siblingof(&child, &child))
        children.push_back(child);
    return children;
}

bool isRecord(Dwarf_Die entry) {
    const int tag = tagOf(entry);
    return tag == DW_TAG_structure_type || tag == DW_TAG_class_type || tag == DW_TAG_union_type;
}

// A record counts as derived from itself, and bases are followed to any depth. The comparison is
// by name, so definitions of the same name in several units all match.
bool isDerivedFrom(Dwarf_Die record, const std::set<std::string>& bases) {
    return bases.contains(nameOf(record)) ||
           std::ranges::any_of(childrenOf(record), [&](Dwarf_Die child) {
               return tagOf(child) == DW_TAG_inheritance && isDerivedFrom(typeOf(child), bases);
           });
}

} // namespace

// All units are searched before the heap types are noted, because a reference in one unit may name
// a type that another defines. The entries in _records point into `program`, which has to stay
// open until this constructor is done; text() needs only the strings made here.
Layout::Layout(Dwarf* program, Dwarf_Addr start, Dwarf_Addr end, std::set<std::string> heapTypes)
    : _start(start), _end(end), _heapTypes(std::move(heapTypes)) {
    Dwarf_CU* unit = nullptr;
    Dwarf_Die root;
    while (dwarf_get_units(program, unit, &unit, nullptr, nullptr, &root, nullptr) == 0)
        search(root);
    noteHeapTypes();
}

void Layout::search(Dwarf_Die scope) {
    for (Dwarf_Die entry : childrenOf(scope)) {
        // A mere declaration has no members to describe.
        const bool defined = isRecord(entry) && !dwarf_hasattr(&entry, DW_AT_declaration);
        if (tagOf(entry) == DW_TAG_variable)
            noteVariable(entry);
        if (defined)
            _records.push_back(entry);
        if (defined || (tagOf(entry) == DW_TAG_namespace && nameOf(entry) != "std"))
            search(entry);
    }
}

void Layout::noteVariable(Dwarf_Die variable) {
    Dwarf_Attribute attribute;
    Dwarf_Op* place;
    std::size_t steps;
    // Only a location that is one fixed address counts. The area includes _start and excludes
    // _end.
    if (dwarf_getlocation(dwarf_attr(&variable, DW_AT_location, &attribute), &place, &steps) != 0 ||
        steps != 1 || place->atom != DW_OP_addr || place->number < _start || place->number >= _end)
        return;
    const std::string name = nameOf(variable);
    // The offset from _start keeps the text the same when the whole area moves: with _start
    // 0x1000, a variable at 0x1010 is "at 16". A variable met again in another unit replaces its
    // own line.
    _variables[place->number] = name + " at " + std::to_string(place->number - _start) + ": " +
                                describe(typeOf(variable), name) + "\n";
}

void Layout::noteHeapTypes() {
    // Describing a record may add names to _heapTypes, so the rounds go on until one adds none.
    // Names are only ever added, and with none to begin with no round is made.
    for (std::size_t known = 0; known != _heapTypes.size();) { // they may hold references too
        known = _heapTypes.size();
        // The answer of describe is dropped; what counts is what it notes in _types, _pointers and
        // _heapTypes.
        for (const Dwarf_Die record : _records)
            if (isDerivedFrom(record, _heapTypes))
                describe(record, "");
    }
}

/// Answers the type's name and notes what is inside it. `user` is the variable or member.
std::string Layout::describe(Dwarf_Die type, const std::string& user) {
    std::string dimensions;
    switch (tagOf(type)) {
    case DW_TAG_base_type:
        return nameOf(type) + told(type, DW_AT_byte_size, "of");
    case DW_TAG_array_type:
        // There is one range for each dimension: int[3][4] becomes "int of 4, 0 to 2 0 to 3".
        for (const Dwarf_Die range : childrenOf(type))
            dimensions += told(range, DW_AT_upper_bound, "0 to");
        return describe(typeOf(type), user) + "," + dimensions;
    case DW_TAG_structure_type:
    case DW_TAG_class_type:
    case DW_TAG_union_type:
    case DW_TAG_enumeration_type:
        // The offset keeps an entry from being described twice. The same type from another unit
        // has another offset, but its equal text merges in the set _types.
        if (_described.insert(dwarf_dieoffset(&type)).second)
            _types.insert(describeMembers(type, user));
        return nameOf(type);
    default:
        // Whatever is none of the kinds above ends here, references and pointers to members
        // included, so an unforeseen kind is reported rather than passed over.
        _pointers.insert(user);
        return "pointer";
    }
}

std::string Layout::describeMembers(Dwarf_Die type, const std::string& user) {
    const std::string name = nameOf(type);
    // A record without a name goes by its user, so that its members can still be told apart, as in
    // "settings::limit" for a variable `settings`.
    const std::string owner = dwarf_diename(&type) ? name : user;
    std::string text = owner + told(type, DW_AT_byte_size, "of") + "\n";
    // The children come in the order of the debug information, so members that change places
    // change the text.
    for (Dwarf_Die child : childrenOf(type)) {
        const int tag = tagOf(child);
        // Static members are declarations and take no room in the object, so they are left out.
        // The T of a HeapXRef<T> is not a member; its name goes to _heapTypes, from which
        // noteHeapTypes describes it later.
        if (tag == DW_TAG_enumerator)
            text += "    " + nameOf(child) + told(child, DW_AT_const_value, "=") + "\n";
        else if (tag == DW_TAG_inheritance ||
                 (tag == DW_TAG_member && !dwarf_hasattr(&child, DW_AT_declaration)))
            text += "    " + nameOf(child) + told(child, DW_AT_data_member_location, "at") +
                    told(child, DW_AT_data_bit_offset, "at bit") +
                    told(child, DW_AT_bit_size, "bits") + ": " +
                    describe(typeOf(child), owner + "::" + nameOf(child)) + "\n";
        else if (tag == DW_TAG_template_type_parameter && name.starts_with("HeapXRef<"))
            _heapTypes.insert(nameOf(typeOf(child)));
    }
    return text;
}

// Variables come sorted by address and types by their text, so the order of the units in the
// program does not matter.
std::string Layout::text() const {
    std::string text;
    for (const auto& [address, line] : _variables)
        text += line;
    for (const std::string& type : _types)
        text += "\n" + type;
    return text;
}
