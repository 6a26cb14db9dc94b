// What a program keeps in battery-backed memory, read from its debug information: every kept
// variable, and every type that lies in the non-volatile heap, down to the last member.
#pragma once

#include <elfutils/libdw.h>
#include <map>
#include <set>
#include <string>
#include <vector>

class Layout {
public:
    /// Battery-backed memory lies from `start` to `end`. What lies in the heap may also be known by
    /// references from elsewhere.
    Layout(Dwarf* program, Dwarf_Addr start, Dwarf_Addr end, std::set<std::string> heapTypes = {});

    /// A line for each variable and member. It differs when a name, an order, a type or a size
    /// does.
    std::string text() const;
    bool hasVariableAt(Dwarf_Addr address) const { return _variables.contains(address); }
    /// The names of the types that a HeapXRef refers to.
    const std::set<std::string>& heapTypes() const { return _heapTypes; }
    /// The variables and members that hold an address of the running program.
    const std::set<std::string>& pointers() const { return _pointers; }

private:
    void search(Dwarf_Die scope);
    void noteVariable(Dwarf_Die variable);
    void noteHeapTypes();
    std::string describe(Dwarf_Die type, const std::string& user);
    std::string describeMembers(Dwarf_Die type, const std::string& user);

    Dwarf_Addr _start;
    Dwarf_Addr _end;
    std::vector<Dwarf_Die> _records; ///< all that the program defines
    std::set<std::string> _heapTypes;

    std::map<Dwarf_Addr, std::string> _variables;
    std::set<std::string> _types; ///< records and enumerations, each with its members
    std::set<Dwarf_Off> _described;
    std::set<std::string> _pointers;
};
