// One converter for each object code. It takes the fields in their H1 order and puts them, widened,
// in their HSE order; the description is sound when that uses up exactly its bytes.

#include "objects/Descriptions.h"

#include <HseOd/FmsPdus.h>
#include <HseOd/ShellSide.h>

namespace hse {
namespace {

/// Added to an H1 object code; the dictionary's header, which has none, gets it alone.
constexpr std::uint8_t HSE_CODES = 16;
constexpr std::uint32_t NO_ADDRESS = 0xFFFFFFFF;
constexpr std::uint8_t ZERO = 0;

struct Conversion {
    ByteReader in;
    ByteWriter out;
    std::uint16_t index;
    bool longForm;

    be32 byte() { return in.byte(); }
    be32 word() { return in.take<be16>().get(); }
    void copyWords(std::size_t count) {
        for (const be16& each : in.records<be16>(count))
            out.put(be32{each.get()});
    }

    // What only long forms have. In a short form these take and put nothing.
    Bytes protection() { return in.bytes(longForm ? 4 : 0); }
    Bytes extension() { return in.bytes(longForm ? in.byte() : 0); }
    be32 address() { return longForm ? in.take<be32>() : be32{0}; }
    void putAddress(be32 address) {
        if (longForm)
            out.put(be32{address == NO_ADDRESS ? NO_ADDRESS : 0}).put(address);
    }
    void putAccess(Bytes protection, Bytes extension) {
        if (longForm)
            out.bytes(protection)
                .put(be32{static_cast<std::uint32_t>(extension.size())})
                .bytes(extension);
    }
    /// How simple variables and arrays end.
    void copyAccess() {
        const Bytes rights = protection();
        putAddress(address());
        putAccess(rights, extension());
    }
};

void dictionaryHeader(Conversion& c) {
    const std::uint8_t romRam = c.in.byte();
    const be32 nameLength = c.byte();
    c.out.put(romRam).put(c.in.byte()).put(be16{0}).put(nameLength);
    std::array<be32, 5> addresses;
    for (std::size_t i = 0; i < addresses.size(); ++i) {
        // The version, the length of the type dictionary, and three ranges of indexes.
        c.copyWords(i < 2 ? 1 : 2);
        addresses[i] = c.address();
    }
    for (const be32& address : addresses)
        c.putAddress(address);
}

void domain(Conversion& c) {
    const be32 octets = c.word();
    const Bytes rights = c.protection();
    c.address();
    c.out.bytes(c.in.bytes(2)).put(be16{0}).put(octets).put(c.byte());
    c.putAddress(NO_ADDRESS);
    c.putAccess(rights, c.extension());
}

void programInvocation(Conversion& c) {
    const be32 domains = c.byte();
    const Bytes rights = c.protection();
    c.out.bytes(c.in.bytes(3)).put(ZERO).put(domains);
    c.copyWords(domains);
    c.putAccess(rights, c.extension());
}

void event(Conversion& c) {
    const be32 data = c.word();
    const be32 length = c.byte();
    const Bytes rights = c.protection();
    c.out.put(c.byte()).put(data).put(length);
    c.putAccess(rights, c.extension());
}

void dataType(Conversion& c) {
    constexpr std::uint8_t SIZES[] = {0, 1, 1, 2, 4, 1, 2, 4, 4, 1, 1,
                                      7, 4, 4, 1, 0, 0, 0, 0, 0, 0, 8};
    c.out.put(be32{c.index < std::size(SIZES) ? SIZES[c.index] : ZERO}).put(be32{0});
}

void structure(Conversion& c) {
    const be32 elements = c.byte();
    c.out.put(elements);
    c.copyWords(2 * elements);
}

void simpleVariable(Conversion& c) {
    c.copyWords(2);
    c.copyAccess();
}

void array(Conversion& c) {
    const be32 type = c.word();
    const be32 length = c.byte();
    c.out.put(c.byte()).put(type).put(length);
    c.copyAccess();
}

void record(Conversion& c) {
    c.out.put(c.word()).put(be32{0});
    const Bytes rights = c.protection();
    const Bytes extension = c.extension();
    while (c.longForm && c.in.left() > 0)
        c.putAddress(c.address());
    c.putAccess(rights, extension);
}

void variableList(Conversion& c) {
    const std::uint8_t variables = c.in.byte();
    const Bytes rights = c.protection();
    c.out.put(c.in.byte()).put(ZERO).put(be16{variables});
    c.copyWords(variables);
    c.putAccess(rights, c.extension());
}

constexpr struct {
    FmsObject code;
    void (*convert)(Conversion&);
} CONVERTERS[] = {
    {FmsObject::Domain, domain},
    {FmsObject::ProgramInvocation, programInvocation},
    {FmsObject::Event, event},
    {FmsObject::DataType, dataType},
    {FmsObject::Structure, structure},
    {FmsObject::SimpleVariable, simpleVariable},
    {FmsObject::Array, array},
    {FmsObject::Record, record},
    {FmsObject::VariableList, variableList},
};

/// Converts what follows the index; answers the HSE object code, 0 for a null object.
std::uint8_t convert(Conversion& c) {
    if (c.index == 0) {
        dictionaryHeader(c);
        return HSE_CODES;
    }
    const std::uint8_t code = c.in.byte();
    for (const auto& converter : CONVERTERS)
        if (converter.code == FmsObject{code}) {
            converter.convert(c);
            return HSE_CODES + code;
        }
    return 0;
}

} // namespace

bool FormatObjDesc(ByteWriter& response, Bytes description, bool longForm) {
    std::array<std::uint8_t, 1024> body; // no field grows to more than four times its size
    Conversion c{ByteReader(description), ByteWriter(body), 0, longForm};
    c.index = c.in.take<be16>();
    const std::uint8_t code = convert(c);
    const std::size_t length = sizeof(DescriptionHeader) + c.out.size();
    if (!c.in.done() || !c.out.good())
        return false;
    response
        .put(DescriptionHeader{.code = code,
                               .longForm = longForm,
                               .length = static_cast<std::uint16_t>(length),
                               .index = c.index})
        .bytes(c.out.written());
    return response.good();
}

} // namespace hse
