/*
 * Prints the block types and, for one type, a table of its parameters. listParameters walks the
 * type by index and asks one Sample of it for ranges and first values. Each row's facts are put
 * together as text with commas, then split there again, so that printList can wrap them between
 * words.
 */
#include "Manual.h"

#include "Meanings.h"
#include "Sample.h"
#include <blocks/LadderBlock.h>
#include <blocks/Write.h>

#include <iomanip>
#include <iostream>
#include <sstream>

namespace hsehost {

using blocks::Parameter;

namespace {

constexpr std::size_t WIDTH = 80;
constexpr char INDENT[] = "      ";
// The closing zero counts in sizeof, hence the 1. With an indent of 6, the longest meaning has to
// be exactly 74 long, or the build stops.
static_assert(blocks::names::LONGEST_MEANING + sizeof INDENT - 1 == WIDTH);

// --- lines ---------------------------------------------------------------------------------------

/// Prints them behind the beginning of a line, and goes on in lines of their own.
void printList(std::string line, const std::vector<std::string>& words) {
    bool isFirst = true;
    for (const std::string& word : words) {
        if (!isFirst)
            line += ",";
        // The 2 is for the space before the word and a comma that may follow. Behind 70
        // characters, comma included, a word of 8 still fits into 80, and one of 9 begins a new
        // line.
        if (!isFirst && line.size() + word.size() + 2 > WIDTH) {
            std::cout << line << '\n';
            line = INDENT + word;
        } else {
            line += (isFirst ? "" : " ") + word;
        }
        isFirst = false;
    }
    // Without words nothing is printed, not even the beginning, so a parameter without choices
    // leaves no blank line.
    if (!isFirst)
        std::cout << line << '\n';
}

void listParameter(const std::string& index, const std::string& name, const Parameter& parameter,
                   const std::string& facts = "") {
    const char* use = parameter.role == blocks::Role::Input        ? "input"
                      : parameter.role == blocks::Role::Output     ? "output"
                      : parameter.write == blocks::rules::readOnly ? "read only"
                                                                   : "";
    std::ostringstream line;
    line << std::setw(3) << index << " " << std::left << std::setw(22) << name << " "
         << std::setw(9) << use << " ";
    std::vector<std::string> elements;
    std::istringstream form(formOf(parameter) + facts);
    for (std::string element; std::getline(form >> std::ws, element, ',');)
        elements.push_back(element);
    printList(line.str(), elements);
}

/// What a person would write there: the range, and the value of a new block.
std::string factsOf(Sample& sample, const Parameter& parameter, std::uint16_t relativeIndex) {
    const bool isAsked = parameter.type->code == blocks::ObjectCode::Simple ||
                         parameter.type == &blocks::TypeOf<blocks::Scale>::value;
    if (!isAsked || parameter.write == blocks::rules::readOnly)
        return "";
    const std::string range = sample.range(relativeIndex);
    const std::string value = textOf({&parameter, relativeIndex}, sample.value(relativeIndex));
    // The range has no comma before it and so joins the last element of the form, while the value
    // becomes an element of its own.
    return (range.empty() ? "" : " " + range) + (value.empty() ? "" : ", at first " + value);
}

} // namespace

void listTypes() {
    for (const blocks::BlockType* type : blockTypes())
        std::cout << std::left << std::setw(6) << type->mnemonic << " " << type->purpose << '\n';
}

void listParameters(const blocks::BlockType& type) {
    Sample sample(type);
    std::vector<std::string_view> last;
    for (std::uint16_t index = 0; const Parameter* parameter = type.find(index); ++index) {
        listParameter(std::to_string(index), parameter->name.text, *parameter,
                      factsOf(sample, *parameter, index));
        const std::vector<std::string_view> meanings = meaningsIn(type, parameter->name);
        // The exchange stores an empty list too, so the same meanings are printed again behind a
        // parameter that has none.
        if (meanings != std::exchange(last, meanings)) // several in a row share them
            for (const std::string_view line : meanings)
                std::cout << INDENT << line << '\n';
        printList(INDENT, choicesOf(type, index));
    }
    // One row stands for each kind, with dots where others have their index.
    if (type.blockClass == blocks::BlockClass::FlexFB)
        for (const Parameter& kind : blocks::ladderParameterKinds())
            listParameter("...", kind.name.text + std::string("_1"), kind);
}

} // namespace hsehost
