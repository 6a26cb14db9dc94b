#include "text/Notation.h"

#include "text/Sample.h"
#include "text/Units.h"
#include <blocks/LadderBlock.h>
#include <blocks/names/Logic.h>
#include <bsp/Text.h>
#include <rackio/IoTypes.h>
#include <tools/Words.h>

#include <cmath>
#include <iomanip>

namespace hsehost {

using namespace blocks;
using tools::forEachWord;
using tools::wordFor;

namespace {

// --- elements ------------------------------------------------------------------------------------

/// The names of the elements of the common records; those of the others are their numbers.
struct Structure {
    std::uint16_t index;
    std::array<const char*, 13> elements;
};
template <typename Record>
constexpr std::uint16_t INDEX_OF = TypeOf<Record>::value.index;
constexpr Structure STRUCTURES[] = {
    {INDEX_OF<BlockHeader>,
     {"TAG", "DD_MEMBER", "DD_ITEM", "DD_REVISION", "PROFILE", "PROFILE_REVISION", "EXECUTION_TIME",
      "PERIOD_OF_EXECUTION", "NUM_OF_PARAMS", "NEXT_FB_TO_EXECUTE", "VIEWS_INDEX", "NUMBER_VIEW_3",
      "NUMBER_VIEW_4"}},
    {INDEX_OF<FloatStatus>, {"STATUS", "VALUE"}},
    {INDEX_OF<DiscreteStatus>, {"STATUS", "VALUE"}},
    {INDEX_OF<Scale>, {"EU_100", "EU_0", "UNITS_INDEX", "DECIMAL"}},
    {INDEX_OF<ModeBlock>, {"TARGET", "ACTUAL", "PERMITTED", "NORMAL"}},
    {INDEX_OF<Permissions>, {"GRANT", "DENY"}},
    {INDEX_OF<FloatAlarm>, {"UNACKNOWLEDGED", "ALARM_STATE", "TIME_STAMP", "SUBCODE", "VALUE"}},
    {INDEX_OF<DiscreteAlarm>, {"UNACKNOWLEDGED", "ALARM_STATE", "TIME_STAMP", "SUBCODE", "VALUE"}},
    {INDEX_OF<UpdateEvent>,
     {"UNACKNOWLEDGED", "UPDATE_STATE", "TIME_STAMP", "STATIC_REVISION", "RELATIVE_INDEX"}},
    {INDEX_OF<AlarmSummary>, {"CURRENT", "UNACKNOWLEDGED", "UNREPORTED", "DISABLED"}},
    {INDEX_OF<FloatSimulation>,
     {"SIMULATE_STATUS", "SIMULATE_VALUE", "TRANSDUCER_STATUS", "TRANSDUCER_VALUE", "ENABLE"}},
    {INDEX_OF<DiscreteSimulation>,
     {"SIMULATE_STATUS", "SIMULATE_VALUE", "TRANSDUCER_STATUS", "TRANSDUCER_VALUE", "ENABLE"}},
};

std::string nameOfElement(const DataType& type, std::size_t number) {
    const auto* structure = std::ranges::find(STRUCTURES, type.index, &Structure::index);
    return structure == std::end(STRUCTURES) ? std::to_string(number)
                                             : structure->elements.at(number - 1);
}

/// How one simple value is written.
enum class Form {
    Unsigned,
    ErrorNumber, ///< of a bit of BLOCK_ERR
    Signed,
    Float,
    Text,
    Bits,
    Discretes,
    Modes,
    Status,
    Module,
    Hex
};
constexpr const char* FORM_NAMES[] = {"whole number", "whole number", "signed number", "number",
                                      "text",         "bits",         "bits",          "modes",
                                      "status",       "module type",  "bytes"};
struct Field {
    Form form;
    std::size_t size;
    const char* words = nullptr; ///< for the value or its bits
};

Form formOfType(unsigned type) {
    switch (type) {
    case TYPE_INTEGER8:
    case TYPE_INTEGER16:
    case TYPE_INTEGER32:
        return Form::Signed;
    case TYPE_BOOLEAN:
    case TYPE_UNSIGNED8:
    case TYPE_UNSIGNED16:
    case TYPE_UNSIGNED32:
    case TYPE_TIME_VALUE:
        return Form::Unsigned;
    case TYPE_FLOAT:
        return Form::Float;
    case TYPE_VISIBLE_STRING:
    case TYPE_OCTET_STRING:
        return Form::Text;
    case TYPE_BIT_STRING:
        return Form::Bits;
    default:
        return Form::Hex;
    }
}

Form formOfElement(const Parameter& parameter, std::size_t number) {
    const DataType& type = *parameter.type;
    if (type.index == INDEX_OF<ModeBlock>)
        return Form::Modes;
    if (nameOfElement(type, number).ends_with("STATUS"))
        return Form::Status;
    if (parameter.alert == Alert::Block && nameOfElement(type, number) == "SUBCODE")
        return Form::ErrorNumber;
    if (declaresModules(parameter))
        return Form::Module;
    if ((parameter.name == names::FFB_MDI || parameter.name == names::FFB_MDO) &&
        type.elements[number - 1] == sizeof(Discrete64::bits))
        return Form::Discretes;
    return formOfType(type.elementTypes[number - 1]);
}

/// Some elements of the common records have a meaning of their own in every parameter.
const char* wordsOfElement(const Parameter& parameter, std::size_t number) {
    constexpr std::pair<std::string_view, const char*> WORDS[] = {
        {"UNACKNOWLEDGED", wordsOf<Acknowledgement>},
        {"ALARM_STATE", wordsOf<AlarmState>},
        {"UPDATE_STATE", wordsOf<UpdateState>},
        {"ENABLE", wordsOf<SimulationSwitch>},
        {"UNITS_INDEX", UNITS},
    };
    if (parameter.type->index == INDEX_OF<AlarmSummary>)
        return wordsFor(parameter);
    const std::string name = nameOfElement(*parameter.type, number);
    for (const auto& [element, words] : WORDS)
        if (element == name)
            return words;
    return nullptr;
}

std::vector<Field> fieldsOf(const Item& item) {
    const DataType& type = *item.parameter->type;
    if (type.elements.empty())
        return {{formOfType(type.index), type.size, wordsFor(*item.parameter)}};
    std::vector<Field> fields;
    for (std::size_t number = 1; number <= type.elements.size(); ++number)
        if (item.element == 0 || item.element == number)
            fields.push_back({formOfElement(*item.parameter, number), type.elements[number - 1],
                              wordsOfElement(*item.parameter, number)});
    return fields;
}

// --- simple values -------------------------------------------------------------------------------

constexpr char MODES[] = "1 ROut 2 RCas 4 Cas 8 Auto 16 Man 32 LO 64 IMan 128 OOS";
static_assert(ROUT == 1 && CAS == 4 && MAN == 16 && OOS == 128);
constexpr std::string_view QUALITIES[] = {"Bad", "Uncertain", "Good", "Good"};
constexpr unsigned QUALITY_SHIFT = 6;

bool sameWord(std::string_view one, std::string_view other) {
    const auto lower = [](unsigned char letter) { return std::tolower(letter); };
    return std::ranges::equal(one, other, {}, lower, lower);
}

/// The value for which a word stands.
std::optional<std::uint64_t> valueOf(const char* words, std::string_view text) {
    std::optional<std::uint64_t> found;
    forEachWord(words, [&](std::uint64_t value, const std::string& word) {
        if (sameWord(word, text))
            found = value;
    });
    return found;
}

/// The place of a name among others.
std::optional<std::uint64_t> placeOf(std::string_view text, const auto& names) {
    const auto* name =
        std::ranges::find_if(names, [&](const auto& one) { return sameWord(one, text); });
    return name == std::end(names) ? std::nullopt : std::optional(name - std::begin(names));
}

/// The words of the bits that are set, joined by +.
std::string wordsForBits(const char* words, std::uint64_t bits) {
    std::string text;
    forEachWord(words, [&](std::uint64_t bit, const std::string& word) {
        if (bits & bit)
            text.append(text.empty() ? "" : "+").append(word);
    });
    return text;
}

/// The number stays in front, for who writes the value back.
std::string explained(const std::string& number, const std::string& words) {
    return words.empty() ? number : number + "(" + words + ")";
}

/// Good, Bad(0x1C:out-of-service), Good(0xC3:cascade+constant)
std::string textOfStatus(std::uint8_t status) {
    const std::string_view quality = QUALITIES[status >> QUALITY_SHIFT];
    if (status == GOOD)
        return std::string(quality);
    std::string reason = wordFor(wordsOf<blocks::Status>, status & WITHOUT_LIMITS);
    if (sameWord(reason.substr(0, quality.size()), quality))
        reason.erase(0, quality.size() + 1);
    if (status & LIMITS)
        reason.append(reason.empty() ? "" : "+")
            .append(wordFor(wordsOf<blocks::Status>, status & LIMITS));
    return std::string(quality) + "(0x" + hexOf(std::array{status}) + (reason.empty() ? "" : ":") +
           reason + ")";
}

/// Decimal, or hexadecimal behind 0x. Words behind it explain it.
std::optional<std::uint64_t> parseUnsigned(std::string_view text) {
    text = text.substr(0, text.find('('));
    return text.starts_with("0x") ? bsp::parseNumber<std::uint64_t>(text.substr(2), 16)
                                  : bsp::parseNumber<std::uint64_t>(text);
}

/// Cas+Auto
std::optional<std::uint64_t> parseModes(const std::string& text) {
    std::uint64_t modes = 0;
    std::istringstream words(text);
    for (std::string word; std::getline(words, word, '+');) {
        const auto mode = valueOf(MODES, word);
        if (!mode)
            return std::nullopt;
        modes |= *mode;
    }
    return modes;
}

/// Good, or Bad(0x1C), or the number alone.
std::optional<std::uint64_t> parseStatus(std::string_view text) {
    if (const auto quality = placeOf(text, QUALITIES))
        return *quality << QUALITY_SHIFT;
    if (const auto open = text.find('('); open != text.npos && text.ends_with(')'))
        text = text.substr(open + 1, text.find_first_of(":)", open) - open - 1);
    return parseUnsigned(text);
}

/// The number that the field's bytes are, if it is one that fits.
std::optional<std::uint64_t> parseNumber(const Field& field, const std::string& text) {
    switch (field.form) {
    case Form::Signed: {
        const std::int64_t half = std::int64_t{1} << (8 * field.size - 1);
        const auto number = bsp::parseNumber<std::int64_t>(text);
        if (!number || *number < -half || *number >= half)
            return std::nullopt;
        return *number & (2 * half - 1);
    }
    case Form::Float:
        if (const auto number = bsp::parseNumber<float>(text); number && !std::isnan(*number))
            return std::bit_cast<std::uint32_t>(*number);
        return std::nullopt;
    case Form::Modes:
        return parseModes(text);
    case Form::Status:
        return parseStatus(text);
    case Form::Module:
        return placeOf(text, IO_TYPE_NAMES);
    default:
        return parseUnsigned(text);
    }
}

/// On the wire, bit 0 of a bit string is the leftmost; a number has its highest bit there. Of the
/// ladder's discrete values, the first one is the lowest bit of the first byte.
Buffer mirrored(Form form, Buffer bytes) {
    const bool isBitString = form == Form::Bits || form == Form::Modes;
    if (isBitString || form == Form::Discretes)
        std::ranges::reverse(bytes);
    if (isBitString)
        std::ranges::transform(bytes, bytes.begin(), InvBitString);
    return bytes;
}

/// The number that stands for a word: a value, or a bit.
std::string numberOf(Form form, std::uint64_t value) {
    return form == Form::Bits ? "0x" + hexOf(joined(be16(static_cast<std::uint16_t>(value))))
                              : std::to_string(value);
}

/// What to write instead of a text that is no value of the field.
std::string formOfField(const Field& field, const std::string& text) {
    std::string form = FORM_NAMES[static_cast<int>(field.form)];
    if (field.form == Form::Module) {
        form += ", one of";
        for (const char* name : IO_TYPE_NAMES)
            form.append(" ").append(name);
        return form;
    }
    if (field.form == Form::Modes)
        return "the modes are " + wordsForBits(MODES, ROUT | RCAS | CAS | AUTO | MAN | OOS);
    if (field.form == Form::Status)
        return "a status is Good, Uncertain, Bad or a number of 1 byte";
    form += " of " + std::to_string(field.size) + (field.size > 1 ? " bytes" : " byte");
    if (field.form == Form::Float)
        return form + ", such as 2.5, without a unit";
    const auto value = valueOf(field.words, text);
    return value ? form + ", here " + numberOf(field.form, *value) : form;
}

[[noreturn]] void refuse(const Field& field, const std::string& text) {
    throw Failure("\"" + text + "\" does not fit: " + formOfField(field, text));
}

Buffer parseField(const Field& field, const std::string& text) {
    const bool isHex = text.starts_with("0x") && text.size() == 2 + 2 * field.size;
    if (isHex && (field.form == Form::Text || field.form == Form::Hex))
        return parseHex(text.substr(2));
    if (field.form == Form::Text && text.size() <= field.size) {
        Buffer bytes(text.begin(), text.end());
        bytes.resize(field.size, ' ');
        return bytes;
    }
    const auto number = parseNumber(field, text);
    std::uint64_t rest = number.value_or(0);
    Buffer bytes(field.size);
    for (auto byte = bytes.rbegin(); byte != bytes.rend(); ++byte, rest >>= 8)
        *byte = static_cast<std::uint8_t>(rest);
    if (!number || rest != 0 || field.form == Form::Text)
        refuse(field, text);
    return mirrored(field.form, bytes);
}

std::string textOfCharacters(Bytes bytes) {
    const std::string text = unpadded({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    if (!std::ranges::all_of(text, [](unsigned char letter) { return std::isprint(letter); }))
        return "0x" + hexOf(bytes);
    return (std::ostringstream() << std::quoted(text)).str();
}

std::string textOfField(const Field& field, Bytes wire) {
    const Buffer bytes = mirrored(field.form, joined(wire));
    std::uint64_t number = 0;
    for (const std::uint8_t byte : bytes)
        number = number << 8 | byte;
    switch (field.form) {
    case Form::Signed: {
        const std::size_t unused = 64 - 8 * field.size;
        return std::to_string(static_cast<std::int64_t>(number << unused) >> unused);
    }
    case Form::Float: // the module has -0 where nothing has been measured
        return (std::ostringstream()
                << std::setprecision(7)
                << std::bit_cast<float>(static_cast<std::uint32_t>(number)) + 0.0f)
            .str();
    case Form::Text:
        return textOfCharacters(bytes);
    case Form::Bits:
    case Form::Discretes:
    case Form::Hex:
        return explained("0x" + hexOf(bytes), wordsForBits(field.words, number));
    case Form::Modes:
        return number == 0 ? "\"\"" : wordsForBits(MODES, number);
    case Form::Status:
        return textOfStatus(bytes[0]);
    case Form::Module:
        if (number < IO_TYPES)
            return IO_TYPE_NAMES[number];
        break;
    case Form::ErrorNumber:
        return explained(std::to_string(number), number == 0 ? "" : nameOfBlockError(number));
    case Form::Unsigned:
        break;
    }
    return explained(std::to_string(number), wordFor(field.words, number));
}

/// The words of a value, but for what explains one; a word that has blanks stands in quotes.
std::vector<std::string> splitWords(const std::string& text) {
    std::vector<std::string> words;
    std::istringstream in(text);
    for (std::string word; in >> std::ws;) {
        const bool explains = in.peek() == '(';
        if (in >> std::quoted(word) && !explains)
            words.push_back(word);
    }
    return words;
}

Item findParameter(const BlockType& type, std::string_view name) {
    for (std::uint16_t index = 0; const Parameter* parameter = type.find(index); ++index)
        if (parameter->name.text == name)
            return {parameter, index};
    const std::size_t last = name.rfind('_');
    const auto ordinal = bsp::parseNumber<std::uint16_t>(name.substr(last + 1));
    for (const Parameter& kind : ladderParameterKinds())
        if (type.blockClass == blocks::BlockClass::FlexFB && ordinal > 0 &&
            kind.name.text == name.substr(0, last))
            return {.parameter = &kind, .ordinal = *ordinal};
    throw Failure("the type " + std::string(type.mnemonic) + " has no parameter " +
                  std::string(name) + "; \"qkrm-blocks blocks " + type.mnemonic + "\" lists them");
}

} // namespace

std::vector<const BlockType*> blockTypes() {
    std::vector<const BlockType*> types;
    for (std::uint8_t number = 1; const BlockType* type = FunctionInfoAccess(number); ++number)
        if (type->execute)
            types.push_back(type);
    return types;
}

const BlockType& parseType(std::string_view mnemonic) {
    for (const BlockType* type : blockTypes())
        if (type->mnemonic == mnemonic)
            return *type;
    throw Failure("there is no block type \"" + std::string(mnemonic) +
                  "\"; \"qkrm-blocks blocks\" lists them");
}

bool hasInputs(const BlockType& type) {
    return std::ranges::count(type.parameters, Role::Input, &Parameter::role) > 0;
}

std::size_t Item::size() const {
    return element ? parameter->type->elements[element - 1] : parameter->type->size;
}

Item parseItem(const BlockType& type, std::string_view name) {
    const std::string_view first = name.substr(0, name.find('.'));
    Item item = findParameter(type, first);
    if (first == name)
        return item;
    const std::string_view element = name.substr(first.size() + 1);
    const DataType& data = *item.parameter->type;
    for (item.element = 1; item.element <= data.elements.size(); ++item.element)
        if (element == std::to_string(item.element) || element == nameOfElement(data, item.element))
            return item;
    throw Failure(std::string(first) + " has no element " + std::string(element) + ": it is " +
                  formOf(*item.parameter));
}

std::string nameOf(const Item& item) {
    std::string name = item.parameter->name.text;
    if (item.ordinal)
        name += "_" + std::to_string(item.ordinal);
    return item.element ? name + "." + nameOfElement(*item.parameter->type, item.element) : name;
}

Buffer parseValue(const Item& item, const std::string& text) {
    const std::vector<Field> fields = fieldsOf(item);
    const bool bareText =
        fields.size() == 1 && fields[0].form == Form::Text && !text.starts_with('"');
    const std::vector<std::string> words = bareText ? std::vector{text} : splitWords(text);
    const bool isArray = item.parameter->type->code == ObjectCode::Array;
    if (fields.size() == 1 && words.size() != 1)
        refuse(fields[0], text);
    if (words.empty() || words.size() > fields.size() || (words.size() < fields.size() && !isArray))
        throw Failure(
            nameOf(item) + " is " + formOf(*item.parameter) +
            (isArray ? "" : ": give all with blanks between, or one by its name behind a dot"));
    Buffer value;
    for (std::size_t i = 0; i < words.size(); ++i)
        value = joined(value, parseField(fields[i], words[i]));
    return value;
}

std::string textOf(const Item& item, Bytes value) {
    if (value.size() != item.size())
        return "0x" + hexOf(value);
    std::string text;
    ByteReader in(value);
    const std::vector<Field> fields = fieldsOf(item);
    for (const Field& field : fields)
        text.append(text.empty() ? "" : " ").append(textOfField(field, in.bytes(field.size)));
    // A number that stands alone stays one for scripts; in a record every element keeps its place.
    const std::size_t words = text.find('(');
    if (fields.size() == 1 && std::isdigit(static_cast<unsigned char>(text[0])) &&
        words != text.npos)
        text.insert(words, " ");
    return text;
}

Buffer overlaid(Buffer present, const Buffer& value) {
    std::copy_n(value.begin(), std::min(value.size(), present.size()), present.begin());
    return present;
}

void replace(Buffer& whole, const Item& item, const Buffer& part) {
    std::ranges::copy(part, whole.begin() + item.parameter->type->range(item.element).offset);
}

std::string outcomeOf(const std::string& name, const Item& item, const Buffer& present,
                      const Buffer& value) {
    return name + ": the block makes " + textOf(item, present) + " of " +
           textOf(item, overlaid(present, value));
}

bool declaresModules(const Parameter& parameter) {
    return std::string_view(parameter.name.text).starts_with("IO_TYPE_R");
}

std::string formOf(const Parameter& parameter) {
    const std::vector<Field> fields = fieldsOf({&parameter, 0});
    const auto nameOf = [](const Field& field) { return FORM_NAMES[static_cast<int>(field.form)]; };
    if (parameter.type->code == ObjectCode::Simple)
        return nameOf(fields[0]);
    if (parameter.type->code == ObjectCode::Array)
        return std::to_string(fields.size()) + " x " + nameOf(fields[0]);
    std::string text;
    for (std::size_t number = 1; number <= fields.size(); ++number) {
        const std::string name = nameOfElement(*parameter.type, number);
        text.append(number > 1 ? ", " : "").append(name);
        if (name == std::to_string(number))
            text.append(" ").append(nameOf(fields[number - 1]));
    }
    return text;
}

std::vector<std::string> choicesOf(const BlockType& type, std::uint16_t relativeIndex) {
    const Parameter& parameter = *type.find(relativeIndex);
    const char* words = wordsFor(parameter);
    const Form form = fieldsOf({&parameter, 0})[0].form;
    const bool areBits = words && form == Form::Bits;
    const std::uint16_t kept = areBits ? Sample(type).keptBits(relativeIndex) : 0;
    std::vector<std::string> choices;
    forEachWord(words, [&](std::uint64_t value, const std::string& word) {
        if (!areBits || (value & kept) != 0)
            choices.push_back(numberOf(form, value) + " " + word);
    });
    return choices;
}

std::string nameOfBlockError(std::uint64_t number) {
    return wordFor(wordsOf<BlockError>, std::uint64_t{1} << std::min<std::uint64_t>(number, 63));
}

Buffer parseHex(std::string_view text) {
    Buffer bytes;
    for (std::size_t i = 0; i < text.size(); i += 2) {
        const auto byte = bsp::parseNumber<std::uint8_t>(text.substr(i, 2), 16);
        if (!byte || text.size() % 2 != 0)
            throw Failure("\"" + std::string(text) + "\" are no bytes such as 00FF");
        bytes.push_back(*byte);
    }
    return bytes;
}

std::string hexOf(Bytes bytes) {
    constexpr char DIGITS[] = "0123456789ABCDEF";
    std::string text;
    for (const std::uint8_t byte : bytes)
        text += {DIGITS[byte >> 4], DIGITS[byte & 0xF]};
    return text;
}

} // namespace hsehost
