// The links of a module's blocks, with the VCRs and sessions that carry those to other modules, and
// the tool's notes (Notes.h), which lie among them.
//
// What a link is follows from where it ends: an input has one source, and an output is published
// once. So a link that is wanted takes the place of the one that ends there now, and nothing is
// written where the two are equal.
#pragma once

#include "module/Journal.h"
#include <HseNma/NmibRecords.h>

#include <set>

namespace hsehost {

/// A link that is wanted.
struct Wire {
    int line = 0; ///< of the file; 0 for what every module has
    LinkObject link;
    hse::SHseVcrEntry vcr = {}; ///< unconfigured for a link within the module
    /// Comes when there is no way back any more: it publishes what other modules have not had, or
    /// it gives a running block another source, or a new one, which has a first value there until
    /// then. One field has both of these reasons, as the second is found by means of the first.
    bool isLate = false;
};

/// The names of the outputs that other modules get, by the FDA address and the output's index.
using Published = std::map<std::pair<std::uint32_t, std::uint32_t>, std::string>;

/// OD index of the input that the link feeds, or 0.
std::uint32_t inputOf(const LinkObject& link);
/// OD index of the output that it is fed from, in this module or another one.
std::uint32_t sourceIn(const LinkObject& link);

/// What a download leaves for the next one (Notes.h). It lies in a link object without a service,
/// which the module keeps and takes for no link. Its place, an OD index, tells what it is about:
///
///     place            sum                 number             target              mode
///     OF_SCHEDULE      of the last one     its version
///     OF_MARK          1: there is one
///     a block          its State           its setpoint       in the file         of its return
///     its ST_REV                           its ms, plus 1     notes behind it
///     those behind     of three lines each, in all fields, with OF_LINES
struct Note {
    static constexpr std::uint32_t OF_SCHEDULE = 0, OF_MARK = 1; ///< no blocks have these indexes
    /// In `number`. The module would take a note without it for a link that leaves the device, and
    /// refuse another one.
    static constexpr std::uint32_t OF_LINES = 1 << 24;

    be32 number = 0;
    be32 sum = 0;
    LinkService none = LinkService::None;
    std::uint8_t target = 0;
    std::uint8_t unused = 0;
    std::uint8_t mode = 0;

    bool isOfLines() const { return number / OF_LINES == 1; } ///< so does no setpoint begin
    bool operator==(const Note&) const = default;
};

class Wiring {
public:
    /// `announce` is called before each change, but not for notes.
    Wiring(Session& session, const Application& application, Journal& journal,
           std::function<void()> announce);
    /// Reads what there is. A module that has been silent may have lost what it was told last.
    void refresh();
    /// Whether the 1131 block still has the inputs, outputs and links that were read: the ladder
    /// can give it others at any time but during an announced download.
    bool isUpToDate() const;

    /// The source of an input now: the link that ends there, or null.
    const LinkObject* sourceOf(std::uint32_t input) const;
    /// The VCR of the link that ends where that one does; an empty one where there is none.
    hse::SHseVcrEntry carrierOf(const LinkObject& link) const;
    /// Whether the link that ends where that one does has the same source.
    bool has(const Wire& wire) const;
    Published published() const;
    std::size_t linksOf(const Block& block) const;
    const std::map<std::uint32_t, LinkObject>& links() const { return _links; } ///< and notes
    /// Whether an output has a link to a block, also one of another module.
    bool hasReader(std::uint32_t output) const;

    /// Every other link but those that end in a leaving block, which needs them for as long as it
    /// runs. Of several that end together, as other hosts can make them, one is wanted.
    std::vector<std::uint32_t> unwanted(const std::vector<Wire>& wires,
                                        const std::vector<Block>& leaving) const;
    /// Removes the unwanted ones, or some of them. Running blocks miss them: there must
    /// be no way back any more.
    void keepOnly(
        const std::vector<Wire>& wires, const std::vector<Block>& leaving,
        const std::function<bool(const LinkObject&)>& isMeant = [](const LinkObject&) {
            return true;
        });
    void put(const Wire& wire);
    void endPublication(std::uint32_t output);
    /// Fails unless there is room for all late wires.
    void makeRoom(const std::vector<Wire>& wires);
    /// Removes the links and the notes of a block. The module would give them to the next one in
    /// its slot.
    void removeAllOf(const Block& block);
    /// Removes the VCRs and sessions that nothing needs any more.
    void dropUnused();

    /// By the OD index of the block or the parameter.
    Note noteOf(std::uint32_t place) const;
    void note(std::uint32_t place, const Note& note);

    /// ms that published values may wait to share a datagram.
    std::uint32_t transmitDelay = 0;

private:
    template <typename Entry>
    using Entries = std::map<std::uint32_t, Entry>; ///< by their OD indexes
    using Links = Entries<LinkObject>;

    /// The link that ends where that one does, or null.
    const Links::value_type* presentFor(const LinkObject& link) const;
    /// The OD index of the VCR that this link has for itself, or 0.
    std::uint32_t vcrOf(const LinkObject& link) const;
    template <typename Entry>
    void write(Entries<Entry>& entries, std::uint32_t index, const Entry& entry);
    template <typename Entry>
    void change(Entries<Entry>& entries, std::uint32_t index, const Entry& entry);
    template <typename Entry>
    std::uint32_t place(Entries<Entry>& entries, const hse::NmibList& list, std::uint32_t index,
                        const Entry& wanted);
    std::optional<std::uint32_t> findObject(const LinkObject& wanted) const;
    std::uint32_t sessionFor(hse::VcrKind kind);

    Session& _session;
    const Application& _application;
    Journal& _journal;
    const std::function<void()> _announce;
    Links _links; ///< and notes
    Entries<hse::SHseVcrEntry> _vcrs;
    Entries<hse::SSessionEpEntry> _sessions;
};

} // namespace hsehost
