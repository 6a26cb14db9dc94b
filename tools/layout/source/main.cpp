// kept-layout PROGRAM
//
// Writes the layout of the program's battery-backed memory to PROGRAM.layout, for a developer who
// wonders why a start was cold, and into the program its fingerprint and that of what a partner
// copies (see bsp/source/KeptLayout.cpp). Fails when something that is kept holds a pointer, or has
// no debug information.

#include "Layout.h"

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <fstream>
#include <gelf.h>
#include <unistd.h>
#include <utility>

namespace {

// Derived from the library's own struct so that gelf_getsym can fill it in place; the name is
// added afterwards.
struct Symbol : GElf_Sym {
    std::string name;
};

// Ends the process at once, without destructors. As it never returns, find needs no answer for a
// missing symbol.
[[noreturn]] void fail(const std::string& what) {
    std::fprintf(stderr, "kept-layout: %s\n", what.c_str());
    std::_Exit(EXIT_FAILURE);
}

std::vector<Symbol> symbolsOf(Elf* program) {
    std::vector<Symbol> symbols;
    GElf_Shdr head;
    Symbol symbol;
    // Only the full symbol table is read, so a stripped program yields no symbols and fails at the
    // first find.
    for (Elf_Scn* section = nullptr; (section = elf_nextscn(program, section));)
        if (gelf_getshdr(section, &head) && head.sh_type == SHT_SYMTAB)
            for (int i = 0; gelf_getsym(elf_getdata(section, nullptr), i, &symbol); ++i) {
                // The link field of a symbol table's header is the index of the section with its
                // names.
                symbol.name = elf_strptr(program, head.sh_link, symbol.st_name);
                symbols.push_back(symbol);
            }
    return symbols;
}

// The first match wins. The answer refers into `symbols`, which must outlive it.
const Symbol& find(const std::vector<Symbol>& symbols, const std::string& name) {
    for (const Symbol& symbol : symbols)
        if (symbol.name == name)
            return symbol;
    fail("the program has no symbol " + name);
}

off_t placeInFile(Elf* program, const Symbol& symbol) {
    GElf_Shdr head;
    gelf_getshdr(elf_getscn(program, symbol.st_shndx), &head);
    // With a section at address 0x8000 and file offset 0x1000, a symbol at 0x8010 lies at 0x1010
    // in the file. The section must have its bytes in the file, so the symbol cannot be in one
    // that is merely zeroed at start.
    return static_cast<off_t>(head.sh_offset + symbol.st_value - head.sh_addr);
}

/// FNV-1a.
std::uint64_t fingerprintOf(const std::string& text) {
    std::uint64_t value = 0xCBF29CE484222325;
    // Without the cast, a negative char would be sign-extended and alter the upper bits as well.
    for (const char byte : text)
        value = (value ^ static_cast<unsigned char>(byte)) * 0x100000001B3;
    return value;
}

// Checks the layout from the other side: the symbol table lists objects that Layout has not found,
// such as static variables inside functions. An object in the area without a variable at its
// address ends the run.
Layout soundLayout(Dwarf* program, const std::vector<Symbol>& symbols) {
    const Dwarf_Addr start = find(symbols, "kept_start").st_value;
    const Dwarf_Addr end = find(symbols, "kept_end").st_value;
    Layout layout(program, start, end);
    for (const Symbol& symbol : symbols)
        if (GELF_ST_TYPE(symbol.st_info) == STT_OBJECT && symbol.st_value >= start &&
            symbol.st_value < end && !layout.hasVariableAt(symbol.st_value))
            fail(symbol.name + " is kept, and not at file scope or without debug information");
    // All names are gathered first, so that one run reports every pointer.
    std::string pointers;
    for (const std::string& name : layout.pointers())
        pointers += " " + name;
    if (!pointers.empty())
        fail("a pointer means nothing after a restart, and is kept in" + pointers);
    return layout;
}

} // namespace

int main(int count, char** arguments) {
    if (count != 2)
        fail("usage: kept-layout PROGRAM");
    const std::string path = arguments[1];
    // Opened for writing too, since the fingerprints go into the same file past the ELF library,
    // which only reads.
    const int file = open(path.c_str(), O_RDWR);
    Dwarf* const program = dwarf_begin(file, DWARF_C_READ);
    if (!program)
        fail(path + ": " + dwarf_errmsg(-1));
    const std::vector<Symbol> symbols = symbolsOf(dwarf_getelf(program));
    const Layout kept = soundLayout(program, symbols);
    const std::string layout = kept.text();
    // Its offsets count from kept_copied. The heap types are handed over because references that
    // lie before that address would not be found in this smaller area.
    const Layout copied(program, find(symbols, "kept_copied").st_value,
                        find(symbols, "kept_end").st_value, kept.heapTypes()); // and the heap
    // Both fingerprints are ready before the first of them is written.
    const std::pair<std::uint64_t, const char*> results[] = {
        {fingerprintOf(layout), "kept_layout"}, {fingerprintOf(copied.text()), "copied_layout"}};
    for (const auto& [fingerprint, name] : results) {
        const off_t place = placeInFile(dwarf_getelf(program), find(symbols, name));
        if (pwrite(file, &fingerprint, sizeof fingerprint, place) != sizeof fingerprint)
            fail(path + " cannot be written");
    }
    // The layouts still hold entries that point into `program`, but from here on nothing uses
    // them.
    dwarf_end(program);
    std::ofstream(path + ".layout") << layout;
}
