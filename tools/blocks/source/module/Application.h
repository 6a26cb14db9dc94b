// The blocks that a module has, as the tool reads, makes and deletes them, and their parameters by
// name.
#pragma once

#include "talk/Session.h"
#include "text/Notation.h"
#include <APShell/ApplicationTime.h>
#include <APShell/Links.h>
#include <HseNma/NmibRecords.h>

#include <map>

namespace hsehost {

/// Names a change to what the module has, before it is made. Whoever closes the output does not end
/// the work with it.
inline void tell(const std::string& change) {
    std::printf("%s\n", change.c_str());
    std::fflush(stdout);
}

/// What a person can read and write: a block's parameter, or any object as its bytes.
struct Variable {
    Object object;
    std::optional<Item> item = {};

    Buffer parse(const std::string& text) const {
        return item ? parseValue(*item, text) : parseHex(text);
    }
    std::string read(Session& session) const;
    /// What the value lacks at the end of an array stays as it is.
    void write(Session& session, const Buffer& value) const;
};

struct Block {
    std::uint16_t index; ///< in the dictionary
    std::string tag;     ///< its index while it has none
    const blocks::BlockType* type;
    /// The kind of each input and output of a 1131 block.
    std::vector<const blocks::Parameter*> declared = {};

    Object objectOf(const Item& item) const;
    Object objectOf(std::string_view name) const { return objectOf(parseItem(*type, name)); }
    Variable variable(const Item& item) const { return {objectOf(item), item}; }
    Variable variable(std::string_view name) const { return variable(parseItem(*type, name)); }
    /// Of an HC block, the module that it declares in a slot of the rack.
    Variable slot(int rack, int slot) const {
        return variable("IO_TYPE_R" + std::to_string(rack) + "." + std::to_string(slot + 1));
    }
    bool has(std::uint32_t odIndex) const {
        return odIndex >= index && odIndex - index < type->parameterRoom();
    }
    /// The module makes it by itself, and it stays.
    bool isPermanent() const {
        return type->atFirstStart > 0 || type->blockClass == blocks::BlockClass::FlexFB;
    }
    /// Only a schedule runs it. The module runs the others by itself.
    bool isScheduled() const {
        using enum blocks::BlockClass;
        return type->blockClass == FBFree || type->blockClass == FBIo || type->blockClass == FlexFB;
    }
};

blocks::ModeBlock readModes(Session& session, const Block& block);
void writeTarget(Session& session, const Block& block, std::uint8_t mode);

/// The channel that a block has in the module, or 0, and where that stands.
struct Binding {
    Object place;
    std::uint16_t channel;
};
Binding bindingOf(Session& session, const Block& block);
inline std::uint16_t channelOf(Session& session, const Block& block) {
    return bindingOf(session, block).channel;
}

class Application {
public:
    /// Reads which blocks there are.
    explicit Application(Session& session) : _session(session) { refresh(); }

    void refresh();
    Block readBlock(std::uint16_t index) const;

    const std::vector<Block>& blocks() const { return _blocks; }
    const Block& resource() const { return _blocks.front(); }
    const Block& find(std::string_view tag) const;
    /// The block whose parameter has the index, or null.
    const Block* owner(std::uint32_t index) const;

    /// LIC.GAIN, LIC.SP.VALUE, 600 or fb:1024.2
    Variable parseVariable(const std::string& name) const;
    /// Whether a download has put another block in the place of the variable's one.
    bool hasChanged(const std::string& name) const;
    /// LIC.OUT, or the index where that is no block's.
    std::string nameOf(std::uint32_t index) const;

    /// The link objects that are not empty, by their indexes.
    std::map<std::uint32_t, LinkObject> readLinks() const;
    /// The VCR that carries a link. Both modules of a pair use its FDA address, whatever their own
    /// device indexes are.
    hse::SHseVcrEntry carrierOf(const LinkObject& link) const {
        return _session.read<hse::SHseVcrEntry>(management(link.vcr));
    }

    Block create(const blocks::BlockType& type);
    void rename(Block& block, const std::string& tag);
    /// Takes the block out of service and deletes it.
    void remove(const Block& block);

private:
    std::vector<std::uint16_t> readDirectory() const;

    Session& _session;
    std::vector<Block> _blocks; ///< in the order of their indexes
};

} // namespace hsehost
