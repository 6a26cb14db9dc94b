// Writes the private MIB as a MIB module, from the agent's own table.

#include <Snmp/Mib.h>

#include <cstdlib>
#include <fstream>
#include <iostream>

namespace {

using namespace snmp;

// Opens the module with BEGIN; the END that closes it is written by main after the last node.
constexpr char HEAD[] = R"(-- The private MIB of the QKRM controller module. Written by its build.
-- It imports nothing and begins at iso, so it also loads where the base MIBs are missing.

QKRM-MIB DEFINITIONS ::= BEGIN

)";

// Codes off = 0 and on = 1 with maximum 1 give "INTEGER { off(0), on(1) } -- (0..1)". The range is
// then only a comment, which runs to the end of the line, so nothing may follow it there.
std::string integerSyntax(const Syntax& syntax) {
    const std::string range = "(0.." + std::to_string(syntax.maximum) + ")";
    if (syntax.codes.empty())
        return "INTEGER " + range;
    std::string codes;
    for (const Code& code : syntax.codes)
        codes +=
            (codes.empty() ? "" : ", ") + (code.name + ("(" + std::to_string(code.value) + ")"));
    return "INTEGER { " + codes + " } -- " + range;
}

std::string textOf(const Syntax& syntax) {
    // There is no default, so that a compiler can warn of a type that is added and not handled.
    switch (syntax.type) {
    case Type::Integer:
        return integerSyntax(syntax);
    case Type::Counter:
        return "Counter32";
    case Type::TimeTicks:
        return "TimeTicks";
    case Type::Text:
        // For a text, the maximum is a length and not a value.
        return "OCTET STRING (SIZE (0.." + std::to_string(syntax.maximum) + "))";
    case Type::IpAddress:
        return "IpAddress";
    case Type::ObjectId:
    case Type::Branch:
        break;
    }
    return "OBJECT IDENTIFIER";
}

/// `place` is the name of its branch and its number in it.
void define(std::ostream& file, const Node& node, const std::string& place) {
    // A branch has only a name and a place; the other nodes carry the clauses of an object.
    if (node.syntax.type == Type::Branch)
        file << node.name << " OBJECT IDENTIFIER";
    else
        file << node.name << " OBJECT-TYPE\n"
             << "    SYNTAX      " << textOf(node.syntax) << "\n"
             << "    MAX-ACCESS  " << (node.write ? "read-write" : "read-only") << "\n"
             << "    STATUS      current\n"
             << "    DESCRIPTION \"" << node.description << "\"\n   ";
    // After an object this continues the line of three blanks begun behind the description.
    file << " ::= { " << place << " }\n\n";
    // The number comes from the position in the table, counted from 1, so a node put in between
    // renumbers those after it. The third child of `plant` gets the place "plant 3".
    for (std::size_t number = 0; const Node& child : node.children)
        define(file, child, node.name + " " + std::to_string(++number));
}

std::string placeOfRoot() {
    std::string place = "iso";
    // The first number is already written as "iso": 1, 3, 6 becomes "iso 3 6".
    for (const std::uint32_t number : std::span(PRIVATE_MIB).subspan(1))
        place += " " + std::to_string(number);
    return place;
}

} // namespace

int main(int count, char** arguments) {
    if (count != 2) {
        std::cerr << "Usage: mib-writer FILE\n";
        return EXIT_FAILURE;
    }
    std::ofstream file(arguments[1]);
    file << HEAD;
    define(file, privateMib(), placeOfRoot());
    // The flush brings a failed write to light before the stream is tested. A file that could not
    // be opened is noticed there too.
    file << "END" << std::endl;
    if (!file)
        std::cerr << arguments[1] << " cannot be written\n";
    return file ? EXIT_SUCCESS : EXIT_FAILURE;
}
