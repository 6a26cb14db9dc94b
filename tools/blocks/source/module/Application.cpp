/*
 * Keeps the tool's picture of the blocks in a module and turns names into object addresses and
 * back. Application::refresh reads the directory, then the header of each listed block, into
 * _blocks, sorted by index. Name lookup, owner and create work from that list, so it has to match
 * the module when they are called. A Block adds a parameter's relative index to its own to get the
 * object, which a Variable reads or writes through the Session. Creating, renaming and removing
 * write to the module first and change _blocks afterwards, so a refused write leaves the list as
 * it was.
 */
#include "module/Application.h"

#include <APShell/BlockVfd.h>
#include <HseOd/FmsPdus.h>
#include <blocks/LadderBlock.h>
#include <blocks/RackPoint.h>
#include <blocks/ResourceBlock.h>
#include <blocks/names/Device.h>
#include <blocks/names/Io.h>
#include <bsp/Text.h>

namespace hsehost {
namespace {

using blocks::FIRST_LADDER_PARAMETER;
using shell::ActionObject;

constexpr std::string_view APPLICATION_PREFIX = "fb:";

/// 600, 600.3 or fb:1024; none for another text.
std::optional<Object> parseObject(std::string_view name) {
    const bool inApplication = name.starts_with(APPLICATION_PREFIX);
    if (inApplication)
        name.remove_prefix(APPLICATION_PREFIX.size());
    const std::size_t dot = name.find('.');
    const auto index = bsp::parseNumber<std::uint32_t>(name.substr(0, dot));
    // Without a dot the element is 0: fb:1024 gives index 1024 and element 0, fb:1024.2 gives
    // element 2.
    const auto element =
        dot == name.npos ? 0 : bsp::parseNumber<std::uint32_t>(name.substr(dot + 1));
    if (!index || !element)
        return std::nullopt;
    return (inApplication ? application : management)(*index, *element);
}

const blocks::BlockType& typeWithItem(std::uint32_t ddItem) {
    for (const blocks::BlockType* type : blockTypes())
        if (type->ddItem == ddItem)
            return *type;
    throw Failure("the module has a block of a type that this tool does not know");
}

// hasChanged calls this too, so an untagged block at 1024 still equals its stored tag "1024" until
// it gets a real one.
std::string tagOf(const blocks::BlockHeader& header, std::uint16_t index) {
    const std::string tag = unpadded(header.tag.characters);
    return tag.empty() ? std::to_string(index) : tag;
}

/// The long description of a 1131 block's input or output tells its record type and which it is.
const blocks::Parameter& askKind(Session& session, std::uint32_t index) {
    struct Description {
        hse::GetOdAnswer answer;
        hse::DescriptionHeader header;
        be32 type, spare;
        be32 addresses[2][2];
        be32 protection, extensionLength;
        char use; ///< 'I' or 'O'
    };
    const auto told = answered<Description>(
        session.ask(hse::FUNCTION_BLOCK_VFD, hse::FMS_GET_OD,
                    joined(hse::GetOdParameters{.longForm = 0xFF, .index = index})));
    // The record type alone does not decide, as an input and an output can share it. Callers keep
    // the address of the entry found, and objectOf and nameOf compare such addresses, so this must
    // return the table's own element and not a copy.
    for (const blocks::Parameter& kind : blocks::ladderParameterKinds())
        if (kind.type->index == told.type &&
            told.use == (kind.role == blocks::Role::Input ? 'I' : 'O'))
            return kind;
    throw Failure("the module's 1131 block has a parameter that this tool does not know");
}

} // namespace

Object Block::objectOf(const Item& item) const {
    if (item.ordinal == 0)
        return application(index + item.relativeIndex, item.element);
    // Parameters of one kind have to stand side by side in declared, since the ordinal is simply
    // added to the place of the first. With kinds A, A, B, the second A is at 0 + 2 - 1 = 1 and
    // the first B at 2 + 1 - 1 = 2. A kind that is absent has count 0 and ends in the Failure
    // below, before its place is used.
    const std::size_t first = std::ranges::find(declared, item.parameter) - declared.begin();
    const auto count = std::ranges::count(declared, item.parameter);
    if (item.ordinal > count)
        throw Failure("the ladder's project gives the 1131 block " + std::to_string(count) + " " +
                      item.parameter->name.text + ": download that first");
    return application(
        static_cast<std::uint32_t>(index + FIRST_LADDER_PARAMETER + first + item.ordinal - 1),
        item.element);
}

blocks::ModeBlock readModes(Session& session, const Block& block) {
    return session.read<blocks::ModeBlock>(block.objectOf("MODE_BLK"));
}

void writeTarget(Session& session, const Block& block, std::uint8_t mode) {
    session.write(block.objectOf("MODE_BLK.TARGET"), blocks::bits8{mode});
}

/// A TBH block has a parameter of its own, which may point on to STRATEGY.
Binding bindingOf(Session& session, const Block& block) {
    // RRSGP is tried before CHANNEL, and an index of 0 means that the type lacks the parameter. A
    // type with neither yields the empty Binding, whose channel is 0.
    for (const blocks::ParameterName& name : {blocks::names::RRSGP, blocks::names::CHANNEL})
        if (const std::uint16_t index = block.type->indexOf(name)) {
            Object place = application(block.index + index);
            if (session.read<be16>(place) == blocks::BY_STRATEGY)
                place = block.objectOf("STRATEGY");
            // Read from the final place, so that the channel and the place returned belong
            // together even after the step to STRATEGY.
            return {place, session.read<be16>(place)};
        }
    return {};
}

std::string Variable::read(Session& session) const {
    const Buffer value = session.read(object);
    return item ? textOf(*item, value) : hexOf(value);
}

void Variable::write(Session& session, const Buffer& value) const {
    // Only a variable with an item is recognised here. The same object named by its bare index has
    // none and takes the plain write below.
    if (item && item->parameter->name == blocks::names::RESTART &&
        value.at(0) >= blocks::RESTART_PROCESSOR)
        return session.restart(object, value);
    // A short value is laid over the present one: 2 bytes for an item of 8 replace the first 2 and
    // send the other 6 back as read.
    session.write(object, item && value.size() < item->size()
                              ? overlaid(session.read(object), value)
                              : value);
}

/// The indexes of all blocks. The directory lists them behind its head, whose third word tells in
/// how many objects it lies. Another host may make and delete blocks while these are read.
std::vector<std::uint16_t> Application::readDirectory() const {
    for (int tries = 10; tries > 0; --tries) {
        Buffer directory = _session.read(application(shell::FIRST_DIRECTORY_INDEX));
        // If the third word is 3, the loop adds the objects at offsets 1 and 2 to the one already
        // read. They are joined before decoding, so a record may run across two objects.
        const std::uint32_t objects = answered<std::array<be32, 3>>(directory).back();
        for (std::uint32_t i = 1; i < objects; ++i)
            directory =
                joined(directory, _session.read(application(shell::FIRST_DIRECTORY_INDEX + i)));
        ByteReader in(directory);
        const auto head = in.take<shell::DirectoryHead>();
        std::vector<std::uint16_t> indexes;
        for (const shell::DirectoryEntry& list : head.blocks)
            for (const shell::DirectoryEntry& block : in.records<shell::DirectoryEntry>(list.count))
                indexes.push_back(static_cast<std::uint16_t>(block.start));
        // resource() takes the first block and create() searches by halves, so both depend on this
        // order.
        std::ranges::sort(indexes);
        if (in.good() && !indexes.empty())
            return indexes;
    }
    throw Failure("the module's directory is not understood");
}

Block Application::readBlock(std::uint16_t index) const {
    const auto header = _session.read<blocks::BlockHeader>(application(index));
    Block block{index, tagOf(header, index), &typeWithItem(header.ddItem)};
    // Entry k of declared describes parameter FIRST_LADDER_PARAMETER + k. hasChanged relies on
    // this when it compares the sizes.
    if (block.type->blockClass == blocks::BlockClass::FlexFB)
        for (std::uint32_t i = FIRST_LADDER_PARAMETER; i < header.numberOfParameters; ++i)
            block.declared.push_back(&askKind(_session, index + i));
    return block;
}

/// Another host may create and delete blocks meanwhile. What does not fit together is read again.
void Application::refresh() {
    constexpr int TRIES = 20;
    for (int i = 1;; ++i)
        try {
            const std::vector<std::uint16_t> indexes = readDirectory();
            _blocks.clear();
            for (const std::uint16_t index : indexes)
                _blocks.push_back(readBlock(index));
            // The list is accepted only if the directory is the same after the blocks were read as
            // before, which shows a block made or deleted in between.
            if (readDirectory() == indexes)
                return;
        } catch (const Refusal&) {
            // A Refusal can come from a block that vanished after it was listed, so passes before
            // the last allowed one just start again.
            if (i >= TRIES)
                throw;
        }
}

bool Application::hasChanged(const std::string& name) const {
    if (parseObject(name))
        return false;
    const Block& block = find(name.substr(0, name.find('.')));
    try {
        const auto header = _session.read<blocks::BlockHeader>(application(block.index));
        return tagOf(header, block.index) != block.tag || header.ddItem != block.type->ddItem ||
               (!block.declared.empty() &&
                header.numberOfParameters != FIRST_LADDER_PARAMETER + block.declared.size());
    } catch (const Refusal&) {
        // A header that can no longer be read counts as a change, since the block may be gone.
        return true;
    }
}

const Block& Application::find(std::string_view tag) const {
    const auto block = std::ranges::find(_blocks, tag, &Block::tag);
    if (block == _blocks.end())
        throw Failure("the module has no block " + std::string(tag));
    return *block;
}

const Block* Application::owner(std::uint32_t index) const {
    for (const Block& block : _blocks)
        if (block.has(index))
            return &block;
    return nullptr;
}

Variable Application::parseVariable(const std::string& name) const {
    // Numbers go first, so 600.3 is element 3 of object 600 even if an untagged block is listed as
    // "600".
    if (const auto object = parseObject(name))
        return {*object};
    const std::size_t dot = name.find('.');
    if (dot == name.npos)
        throw Failure("name a value as BLOCK.PARAMETER, or an object by its index");
    return find(name.substr(0, dot)).variable(name.substr(dot + 1));
}

std::string Application::nameOf(std::uint32_t index) const {
    const Block* block = owner(index);
    const auto relativeIndex = static_cast<std::uint16_t>(block ? index - block->index : 0);
    if (const auto* parameter = block ? block->type->find(relativeIndex) : nullptr)
        return block->tag + "." + parameter->name.text;
    // For a relative index below FIRST_LADDER_PARAMETER this wraps to a huge number, which the
    // size check below turns away.
    const std::size_t place = relativeIndex - FIRST_LADDER_PARAMETER;
    if (!block || place >= block->declared.size())
        return std::string(APPLICATION_PREFIX) + std::to_string(index);
    const auto* kind = block->declared[place];
    // Counts the same kind up to and including this place, the reverse of objectOf: with kinds A,
    // A, B, place 1 gives A_2 and place 2 gives B_1.
    return block->tag + "." + kind->name.text + "_" +
           std::to_string(std::ranges::count(std::span(block->declared).first(place + 1), kind));
}

std::map<std::uint32_t, LinkObject> Application::readLinks() const {
    std::map<std::uint32_t, LinkObject> links;
    for (std::uint32_t index = FIRST_LINK_INDEX; index < FIRST_LINK_INDEX + LINK_OBJECTS; ++index) {
        const auto link = _session.read<LinkObject>(application(index));
        if (!std::ranges::equal(bytesOf(link), bytesOf(LinkObject{})))
            links.emplace(index, link);
    }
    return links;
}

Block Application::create(const blocks::BlockType& type) {
    _session.write(application(shell::ACTION_INDEX),
                   ActionObject{ActionObject::INSTANTIATE, type.ddItem, 0});
    // The module chooses the index, so the new block is known as the first listed one that no
    // block in _blocks covers. A block missing from _blocks beforehand would be mistaken for it.
    for (const std::uint16_t index : readDirectory())
        if (!owner(index)) {
            const auto place = std::ranges::lower_bound(_blocks, index, {}, &Block::index);
            // The caller gets a copy. The insertion may move the stored blocks, so references from
            // find() and pointers from owner() do not outlast it.
            return *_blocks.insert(place, readBlock(index));
        }
    throw Failure("the module does not list the new block");
}

void Application::rename(Block& block, const std::string& tag) {
    _session.write(block.objectOf("BLOCK.TAG"), hse::padded<32>(tag));
    block.tag = tag;
    // The caller's Block may be a copy, so the stored one is renamed as well. It must be in
    // _blocks, as the search result is used unchecked.
    std::ranges::find(_blocks, block.index, &Block::index)->tag = tag;
}

void Application::remove(const Block& block) {
    writeTarget(_session, block, blocks::OOS);
    // The module counts the blocks of a type in the order of their slots.
    const auto ordinal = std::ranges::count_if(_blocks, [&](const Block& other) {
        // The block counts itself, so the ordinal starts at 1: with blocks of the type at 1000,
        // 1100 and 1200, removing 1100 sends 2. A block missing from _blocks would shift the
        // number onto a neighbour.
        return other.type == block.type && other.index <= block.index;
    });
    _session.write(application(shell::ACTION_INDEX),
                   ActionObject{ActionObject::DELETE, block.type->ddItem,
                                static_cast<std::uint16_t>(ordinal)});
    // The index is copied into the lambda because block may refer to an element of _blocks, which
    // the erasing overwrites as it moves later blocks forward.
    std::erase_if(_blocks, [index = block.index](const Block& one) { return one.index == index; });
}

} // namespace hsehost
