// The program reads its own symbol table: nothing has to be declared or counted up by hand when a
// battery-backed variable comes, goes or grows.

#include "KeptLayout.h"

#include <bsp/ProgramFile.h>

#include <algorithm>
#include <elf.h>
#include <link.h>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace {

using Section = ElfW(Shdr);
using Symbol = ElfW(Sym);

template <typename T>
std::span<const T> table(std::span<const char> program, std::size_t offset, std::size_t bytes) {
    if (offset > program.size() || bytes > program.size() - offset)
        return {};
    return {reinterpret_cast<const T*>(program.data() + offset), bytes / sizeof(T)};
}

struct Variable {
    std::uint64_t place;
    std::uint64_t size;
    std::string_view name;
    auto operator<=>(const Variable&) const = default;
};

struct Symbols {
    std::span<const Symbol> entries;
    std::span<const char> names;

    std::string_view name(const Symbol& symbol) const {
        return symbol.st_name < names.size() ? names.data() + symbol.st_name : "";
    }
    std::optional<std::uint64_t> valueOf(std::string_view wanted) const {
        for (const Symbol& symbol : entries)
            if (name(symbol) == wanted)
                return symbol.st_value;
        return std::nullopt;
    }
};

Symbols symbolsOf(std::span<const char> program) {
    const auto head = table<ElfW(Ehdr)>(program, 0, sizeof(ElfW(Ehdr)));
    if (head.empty())
        return {};
    auto sections = table<Section>(program, head[0].e_shoff, head[0].e_shnum * sizeof(Section));
    for (const Section& section : sections)
        if (section.sh_type == SHT_SYMTAB && section.sh_link < sections.size()) {
            auto& names = sections[section.sh_link];
            return {table<Symbol>(program, section.sh_offset, section.sh_size),
                    table<char>(program, names.sh_offset, names.sh_size)};
        }
    return {};
}

std::vector<Variable> batteryBackedVariables(const Symbols& symbols) {
    const auto start = symbols.valueOf("kept_start");
    const auto end = symbols.valueOf("kept_end");
    std::vector<Variable> variables;
    if (start && end)
        for (const Symbol& symbol : symbols.entries)
            if (ELF64_ST_TYPE(symbol.st_info) == STT_OBJECT && symbol.st_value >= *start &&
                symbol.st_value < *end)
                variables.push_back(
                    {symbol.st_value - *start, symbol.st_size, symbols.name(symbol)});
    std::sort(variables.begin(), variables.end());
    return variables;
}

/// FNV-1a.
class Fingerprint {
public:
    void add(std::span<const char> bytes) {
        for (const char byte : bytes)
            _value = (_value ^ static_cast<unsigned char>(byte)) * 0x100000001B3;
    }
    void add(std::uint64_t number) { add({reinterpret_cast<const char*>(&number), sizeof number}); }
    std::uint64_t value() const { return _value; }

private:
    std::uint64_t _value = 0xCBF29CE484222325;
};

} // namespace

std::uint64_t bsp::keptLayoutFingerprint() {
    const ProgramFile program;
    const auto variables = batteryBackedVariables(symbolsOf(program.bytes()));
    Fingerprint fingerprint;
    if (variables.empty())
        fingerprint.add(program.bytes());
    for (const Variable& variable : variables) {
        fingerprint.add(variable.place);
        fingerprint.add(variable.size);
        fingerprint.add(variable.name);
        fingerprint.add(variable.name.size());
    }
    return fingerprint.value();
}
