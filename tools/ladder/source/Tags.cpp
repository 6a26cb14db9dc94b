#include "Tags.h"

#include <1131/LadderHW.h>
#include <blocks/Parameter.h>
#include <bsp/Text.h>

namespace host {
namespace {

using tools::Clock;

constexpr std::size_t LONGEST_NAME = sizeof(SWireTag::name);

void checkName(const std::string& name) {
    if (name.size() > LONGEST_NAME || name.find_first_of(".= ") != name.npos || findDatum(name))
        throw Failure("\"" + name + "\" is no name of a tag: that has at most " +
                      std::to_string(LONGEST_NAME) +
                      " characters, no \".\", and does not look like a datum");
}

/// What every supervised name begins with: the 1131 block's tag and an empty middle part.
std::string readPrefix(Link& link) {
    const Bytes reply = link.command(COMMAND_READ_IDENTITY);
    ByteReader in(reply);
    in.skip(sizeof(SExtent::aucIdentity));
    const auto padded = in.take<blocks::BlockTag>();
    std::string tag(padded.begin(), padded.end());
    tag.erase(tag.find_last_not_of(' ') + 1);
    return tag + (tag.size() < padded.size() ? ".." : ".");
}

} // namespace

void parseTag(std::istream& words, Tags& tags) {
    std::string name, datum, more;
    if (!(words >> name >> datum) || words >> more)
        throw Failure("a tag is a name and a datum: tag ELAPSED LD0");
    checkName(name);
    if (!tags.emplace(name, parseDatum(datum)).second)
        throw Failure("there is a tag " + name + " already");
    if (tags.size() > ladder::NUM_TAGS)
        throw Failure("the module holds " + std::to_string(ladder::NUM_TAGS) + " tags");
}

void sendTags(Link& link, const Tags& tags) {
    constexpr std::size_t IN_A_BLOCK = 50;
    Bytes list;
    for (const auto& [name, datum] : tags)
        list.put(blocks::Text<LONGEST_NAME>::of(name)).put(le16(datum.index)).put(datum.kind);
    const auto send = [&](std::uint8_t block, std::span<const std::uint8_t> part) {
        link.ask(SERVICE_DOWNLOAD_TAGS, Bytes().put(block).add(counted(
                                            Bytes().add(part), part.size() / sizeof(SWireTag))));
    };
    sendBlocks(list, send, IN_A_BLOCK * sizeof(SWireTag));
}

Supervised::Supervised(Link& link, const std::vector<std::string>& names) : _link(link) {
    for (const std::string& name : names) {
        checkName(name);
        _tags.push_back({name});
    }
    resolve();
}

void Supervised::resolve() {
    const std::string prefix = readPrefix(_link);
    for (Tag& tag : _tags) {
        const ladder::SupervisedName name{.text =
                                              blocks::Text<64>::of(prefix + tag.name).characters};
        const auto reply = _link.askPerhaps(SERVICE_TAG_IDS, counted(Bytes().put(name), 1));
        if (!reply)
            throw Failure("the module serves no tag " + tag.name +
                          ": the project must name it, and the module needs a 1131 block");
        const auto record = ByteReader(*reply).take<ladder::STagID2>();
        tag.id = record.id;
        tag.like = record.dataType == blocks::TYPE_FLOAT     ? &FS
                   : record.dataType == blocks::TYPE_BOOLEAN ? &B
                                                             : &LS;
    }
}

void Supervised::write(const std::map<std::string, std::string>& values) {
    std::vector<Bytes> requests;
    for (const Tag& tag : _tags) {
        const auto parse = [&] { return parseValue(*tag.like, values.at(tag.name)); };
        Bytes value = Bytes().put(le32(tools::about(tag.name, parse)));
        value.resize(tag.like->bytes);
        requests.push_back(
            Bytes().put(le16(tag.id)).put(std::uint8_t{0}).add(counted(value, value.size())));
    }
    for (const Bytes& request : requests)
        _link.ask(SERVICE_WRITE_ID, request);
}

void Supervised::cyclic(ladder::CyclicOperation operation) {
    Bytes ids;
    for (const Tag& tag : _tags)
        ids.put(le16(tag.id));
    const auto send = [&](std::uint8_t, std::span<const std::uint8_t> part) {
        _link.ask(SERVICE_CYCLIC_READ,
                  counted(Bytes().put(operation).add(part), part.size() / sizeof(le16)));
    };
    sendBlocks(ids, send, ladder::MOST_CYCLIC_IDS * sizeof(le16));
}

bool Supervised::takePublication(Clock::time_point end, const Show& show) {
    const auto publication = _link.awaitPublication(end);
    if (!publication)
        return false;
    ByteReader in(*publication);
    for (in.take<ladder::PublicationHead>(); in.left() > 0;) {
        const auto record = in.take<ladder::PublishedValue>();
        ByteReader value(in.bytes(record.size));
        const auto tag = std::ranges::find(_tags, record.id.get(), &Tag::id);
        if (tag != _tags.end())
            show(tag->name,
                 textOf(*tag->like, record.size == 1 ? value.byte() : value.take<le32>().get()));
    }
    return true;
}

std::map<std::string, std::string> Supervised::read() {
    std::map<std::string, std::string> values;
    const auto isKnown = [&](const Tag& tag) { return values.contains(tag.name); };
    const auto note = [&](const auto& name, const auto& value) { values[name] = value; };
    cyclic(ladder::CYCLIC_START);
    for (const auto end = Clock::now() + tools::PATIENCE; !std::ranges::all_of(_tags, isKnown);)
        if (!takePublication(end, note))
            throw Failure("the module does not publish the values");
    return values;
}

/// Silence means that a download has ended the IDs.
void Supervised::watch(const Show& show) {
    using namespace std::chrono_literals;
    std::map<std::string, std::string> shown;
    const auto showChange = [&](const std::string& name, const std::string& value) {
        if (std::exchange(shown[name], value) != value)
            show(name, value);
    };
    cyclic(ladder::CYCLIC_START);
    while (tools::pause(0ms)) {
        if (takePublication(Clock::now() + 2s, showChange))
            continue;
        cyclic(ladder::CYCLIC_RELEASE);
        resolve();
        cyclic(ladder::CYCLIC_START);
    }
}

} // namespace host
