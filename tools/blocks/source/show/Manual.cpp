/*
 * Prints what is known of block types to standard output, in lines meant for 80 columns. For one
 * type it walks the indexes from 0 until the type has no more, and joins form, facts, meanings and
 * choices for each parameter. Facts come from a Sample of the type. Meanings come from a table
 * built at compile time, unless a row for the type itself overrides it, and remarks are added to
 * them. What has to be remembered between parameters lives in local variables, so the listings can
 * be called in any order.
 */
#include "show/Manual.h"

#include "text/Notation.h"
#include "text/Sample.h"
#include "text/Units.h"
#include <blocks/LadderBlock.h>
#include <blocks/names/InTypes.h>
#include <tools/Words.h>

#include <iomanip>
#include <iostream>

namespace hsehost {

using namespace blocks::names;
using blocks::Parameter;

namespace {

constexpr std::size_t WIDTH = 80;
constexpr char INDENT[] = "      ";
// Meanings are printed without wrapping, so the longest must fill the line exactly: sizeof counts
// the closing zero, which leaves 6 for the indent and 80 - 6 = 74 for the text.
static_assert(LONGEST_MEANING + sizeof INDENT - 1 == WIDTH);

// --- meanings ------------------------------------------------------------------------------------

constexpr std::size_t NUMBERS = 0x2000; ///< of parameter names

/// What a parameter name means in most types. Each name brings its meaning along, and InTypes.h
/// includes all names.
template <std::uint16_t Number>
constexpr std::string_view generalMeaning() {
    if constexpr (requires { Meaning<Number>::text; })
        return Meaning<Number>::text;
    return {};
}
// The position in this array is the parameter's number. Numbers without a meaning keep an empty
// text, so gaps do no harm, but at() throws for 0x2000 and above.
constexpr auto GENERAL = []<std::size_t... Number>(std::index_sequence<Number...>) {
    return std::array{generalMeaning<Number>()...};
}(std::make_index_sequence<NUMBERS>{});

/// The meaning in one type, which may be more definite than that.
std::string_view meaningIn(const blocks::BlockType& type, blocks::ParameterName name) {
    // The first row that concerns both type and name wins, so the order of the rows counts where
    // several match. Remarks, in contrast, add up.
    const auto* own = std::ranges::find_if(
        OWN_MEANINGS, [&](const InTypes& row) { return row.concerns(type.mnemonic, name); });
    return own == std::end(OWN_MEANINGS) ? GENERAL.at(name.number) : own->text;
}

std::vector<std::string_view> remarksOn(const blocks::BlockType& type, blocks::ParameterName name) {
    std::vector<std::string_view> lines;
    for (const InTypes& remark : REMARKS)
        if (remark.concerns(type.mnemonic, name))
            lines.push_back(remark.text);
    return lines;
}

// --- lines ---------------------------------------------------------------------------------------

/// Prints words behind the beginning of a line, and goes on in further lines.
void printList(std::string line, const std::vector<std::string>& words) {
    if (words.empty())
        return;
    line += words[0];
    for (const std::string& word : std::span(words).subspan(1)) {
        // The 3 are the comma and space before the word and the comma that may follow it. A line
        // of 70 takes a word of 7, which makes 80; a word of 8 begins the next line. The first
        // word goes unchecked.
        const bool fits = line.size() + word.size() + 3 <= WIDTH;
        if (!fits)
            std::cout << line << ",\n";
        line = fits ? line + ", " + word : INDENT + word;
    }
    std::cout << line << '\n';
}

void listParameter(const std::string& index, const std::string& name, const Parameter& parameter,
                   const std::string& facts = "") {
    const char* use = parameter.role == blocks::Role::Input        ? "input"
                      : parameter.role == blocks::Role::Output     ? "output"
                      : parameter.write == blocks::rules::readOnly ? "read only"
                                                                   : "";
    std::ostringstream line;
    // The index is aligned to the right because std::left comes after it. The columns take 3 + 1 +
    // 22 + 1 + 9 + 1 = 37 characters, more if a name is longer.
    line << std::setw(3) << index << " " << std::left << std::setw(22) << name << " "
         << std::setw(9) << use << " ";
    std::vector<std::string> elements;
    std::istringstream form(formOf(parameter) + facts);
    for (std::string element; std::getline(form >> std::ws, element, ',');)
        elements.push_back(element);
    printList(line.str(), elements);
}

/// Which values a person may write, unless they have words, that of a new block, and the modes in
/// which they are taken.
std::string factsOf(Sample& sample, const Parameter& parameter, std::uint16_t relativeIndex,
                    bool hasWords) {
    constexpr std::size_t LONGEST = 40;
    const bool isRecord = parameter.type->code == blocks::ObjectCode::Record;
    if (parameter.write == blocks::rules::readOnly ||
        (isRecord && parameter.type != &blocks::TypeOf<blocks::Scale>::value))
        return "";
    const std::string range = hasWords ? "" : sample.range(relativeIndex);
    const std::string value = textOf({&parameter, relativeIndex}, sample.value(relativeIndex));
    const std::string modes = sample.modes(relativeIndex);
    // The result is appended to the form and then cut at commas. The range has none before it, so
    // it stays in the form's last element, while value and modes become elements of their own. A
    // value of 41 characters or more is left out.
    return (range.empty() ? "" : " " + range) +
           (value.size() > LONGEST ? "" : ", at first " + value) +
           (modes.empty() ? "" : ", " + modes);
}

void printIndented(const std::vector<std::string_view>& lines) {
    for (const std::string_view line : lines)
        std::cout << INDENT << line << '\n';
}

} // namespace

void listTypes() {
    for (const blocks::BlockType* type : blockTypes())
        std::cout << std::left << std::setw(6) << type->mnemonic << " " << type->purpose << '\n';
}

void listUnits() {
    tools::forEachWord(UNITS, [](std::uint64_t number, const std::string& unit) {
        std::cout << number << " " << unit << '\n';
    });
}

void listParameters(const blocks::BlockType& type) {
    std::cout << type.mnemonic << ": " << type.purpose << '\n';
    printIndented(remarksOn(type, BLOCK)); // what a new block needs before it does its work
    if (hasInputs(type))
        printIndented({"an input that no link feeds can be written: VALUE, and STATUS = Good"});
    Sample sample(type);
    std::array<std::vector<std::string_view>, 2> last; // priorities and limits take turns
    for (std::uint16_t index = 0; const Parameter* parameter = type.find(index); ++index) {
        const std::vector<std::string> choices = choicesOf(type, index);
        listParameter(std::to_string(index), parameter->name.text, *parameter,
                      factsOf(sample, *parameter, index, !choices.empty()));
        // The remarks filed under BLOCK already stand at the head of the list, so the parameter of
        // that name goes without them.
        std::vector<std::string_view> meanings{meaningIn(type, parameter->name)};
        if (parameter->name != BLOCK)
            std::ranges::copy(remarksOn(type, parameter->name), std::back_inserter(meanings));
        // One of the two lists must hold all the lines; half in each is not enough. Of meanings A,
        // B, A, B the last two are skipped, and the lists stay {A, B}. A new C makes them {B, C},
        // after which A would be printed again.
        const bool isSaid = std::ranges::any_of(last, [&](const auto& lines) {
            return std::ranges::all_of(
                meanings, [&](auto line) { return std::ranges::count(lines, line) != 0; });
        });
        if (!isSaid) {
            printIndented(meanings);
            last = {last[1], meanings};
        }
        printList(INDENT, choices);
    }
    if (type.blockClass == blocks::BlockClass::FlexFB)
        for (const Parameter& kind : blocks::ladderParameterKinds()) {
            // One example stands for each kind. It gets no facts, since factsOf needs an index at
            // which to ask the Sample.
            listParameter("...", kind.name.text + std::string("_1"), kind);
            printIndented({meaningIn(type, kind.name)});
        }
}

} // namespace hsehost
