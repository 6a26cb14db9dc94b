// The 1131 flexible block: carries values between the function blocks and the ladder.
//
// Its inputs and outputs are eight groups whose sizes the ladder's download gives. In Auto an
// execution hands the inputs to the ladder's next scan and takes the outputs of its last one.

#include <blocks/LadderBlock.h>

#include <Platform/Log.h>
#include <blocks/ChannelServices.h>
#include <blocks/FBAccess.h>
#include <blocks/ModeCalc.h>
#include <blocks/ResourceBlock.h>
#include <blocks/Shell.h>
#include <blocks/names/Device.h>
#include <blocks/names/Logic.h>
#include <bsp/KeptMemory.h>
#include <bsp/Processor.h>
#include <rackio/Clients.h>
#include <rackio/ScanOwner.h>

#include <numeric>

namespace blocks {

namespace {

struct FileLocator : std::array<be32, 3> {};

template <typename T, std::size_t>
using Repeated = T;
template <std::size_t... Value>
auto recordOf16(std::index_sequence<Value...>)
    -> RecordType<174, Analog16, Text<3>, std::uint8_t, Repeated<std::uint8_t, Value>...,
                  Repeated<befloat, Value>...>;

} // namespace

template <>
struct TypeOf<FileLocator> : ArrayType<be32, 3, true> {};
template <>
struct TypeOf<Discrete64>
    : RecordType<158, Discrete64, Text<3>, std::uint8_t, Opaque<TYPE_BIT_STRING, 8>> {};
template <>
struct TypeOf<Analog16> : decltype(recordOf16(std::make_index_sequence<16>{})){};

namespace {

using namespace names;

struct LadderStatic : BlockStatic {
    be32 algorithmSel = 0;
    be32 contentsRev = 0;
    be32 fileRev = 0;
    FileLocator fileLocator{};
};

/// In each part the inputs come first, then the outputs.
struct Image {
    std::array<DiscreteStatus, 256> discrete;
    std::array<FloatStatus, 256> analog;
    std::array<Discrete64, 16> multipleDiscrete;
    std::array<Analog16, 16> multipleAnalog;
};

struct LadderDynamic : BlockDynamic {
    Image sFfbIOMem{};
};

// --- which parameter is which --------------------------------------------------------------------

std::size_t declaredParameters() {
    const auto counts = sFfbNumIO.counts();
    return std::reduce(counts.begin(), counts.end(), std::size_t{0});
}

/// With more than there are indexes or entries for, the block has none. The counts that the partner
/// of a pair brings have not been checked before.
bool FB1131FfbNumIOValid() {
    return declaredParameters() <= MOST_LADDER_PARAMETERS && fitsImage(sFfbNumIO);
}

struct Position {
    std::size_t group; ///< in the order of the counts: inputs are even
    std::size_t entry; ///< in its part of the image
};

using Counts = decltype(sFfbNumIO.counts());

/// None as well where the counts are too large.
std::optional<Position> positionOf(std::uint16_t relativeIndex, const Counts& counts) {
    std::size_t rest = relativeIndex - FIRST_LADDER_PARAMETER;
    for (std::size_t group = 0; group < counts.size(); rest -= counts[group++])
        if (rest < counts[group])
            return Position{group, rest + (group % 2 ? counts[group - 1] : 0)};
    return std::nullopt;
}
std::optional<Position> positionOf(std::uint16_t relativeIndex) {
    return FB1131FfbNumIOValid() ? positionOf(relativeIndex, sFfbNumIO.counts()) : std::nullopt;
}

template <auto Part>
auto& entryAt(const Block& block, std::uint16_t relativeIndex) {
    Image& image = parameters::memberOf<&LadderDynamic::sFfbIOMem>(block);
    return (image.*Part)[positionOf(relativeIndex)->entry];
}

// --- writes --------------------------------------------------------------------------------------

/// The 64-bit and 16-value records have their status behind the leading bytes.
std::uint8_t multipleInput(BlockWrite& write) {
    if (write.subindex != SUB_INTERNAL || write.data.empty())
        return rules::input(write);
    write.place()[offsetof(Discrete64, status)] = write.data[0];
    return WRITE_DONE;
}

/// A subindex without an element is accepted, unless a link feeds the input.
template <WriteRule Rule>
std::uint8_t lenientInput(BlockWrite& write) {
    return write.namesNoElement() && !write.isLinked() ? std::uint8_t{WRITE_DONE} : Rule(write);
}

/// Accepted without effect while the ladder sets the output.
std::uint8_t multipleAnalogOutput(BlockWrite& write) {
    const bool byHand = write.block.staticArea.mode.target & (OOS | MAN);
    return write.namesNoElement() || !byHand ? std::uint8_t{WRITE_DONE} : write.store();
}

template <auto Part>
constexpr Parameter group(ParameterName name, Role role, WriteRule rule) {
    using Entry = std::remove_reference_t<decltype(entryAt<Part>(std::declval<Block>(), 0))>;
    return elsewhere<Entry, entryAt<Part>>(name, false, rule).as(role);
}

constexpr WriteRule byElement = rules::noSuchElement<WRITE_READ_ONLY, rules::any>;

constexpr Parameter GROUPS[] = {
    group<&Image::discrete>(FFB_DI, Role::Input, lenientInput<rules::input>),
    group<&Image::discrete>(FFB_DO, Role::Output, byElement),
    group<&Image::analog>(FFB_AI, Role::Input, lenientInput<rules::input>),
    group<&Image::analog>(FFB_AO, Role::Output, rules::floatValue<MAN>),
    group<&Image::multipleDiscrete>(FFB_MDI, Role::Input, lenientInput<multipleInput>),
    group<&Image::multipleDiscrete>(FFB_MDO, Role::Output, byElement),
    group<&Image::multipleAnalog>(FFB_MAI, Role::Input, lenientInput<multipleInput>),
    group<&Image::multipleAnalog>(FFB_MAO, Role::Output, multipleAnalogOutput),
};

// --- the image -----------------------------------------------------------------------------------

void setOutputStatuses(Image& image, std::uint8_t status) {
    if (!FB1131FfbNumIOValid())
        return;
    const SNumIO& io = sFfbNumIO;
    const auto outputs = [status](auto& part, std::size_t inputs, std::size_t count) {
        const auto entries = std::span(part).subspan(inputs, count);
        for (auto& entry : entries)
            entry.status = status;
        return entries;
    };
    outputs(image.discrete, io.DI, io.DO);
    outputs(image.analog, io.AI, io.AO);
    outputs(image.multipleDiscrete, io.MDI, io.MDO);
    for (Analog16& entry : outputs(image.multipleAnalog, io.MAI, io.MAO))
        std::ranges::fill(entry.statuses, status);
}

template <typename To, typename From>
void copy(To& to, const From& from) {
    if constexpr (std::is_same_v<To, From>) {
        to = from;
    } else {
        to.status = from.status;
        to.value = from.value;
    }
}

template <typename Own, typename Mirror>
void exchange(Own& own, Mirror& mirror, std::size_t inputs, std::size_t outputs) {
    for (std::size_t i = 0; i < inputs; ++i)
        copy(mirror[i], own[i]);
    for (std::size_t i = inputs; i < inputs + outputs; ++i)
        copy(own[i], mirror[i]);
}

void exchange(Image& image, SMirrorVars& mirror) {
    const processor::Undivided undivided("the 1131 block's exchange");
    const SNumIO& io = sFfbNumIO;
    exchange(image.discrete, mirror.discrete, io.DI, io.DO);
    exchange(image.analog, mirror.analog, io.AI, io.AO);
    exchange(image.multipleDiscrete, mirror.multipleDiscrete, io.MDI, io.MDO);
    exchange(image.multipleAnalog, mirror.multipleAnalog, io.MAI, io.MAO);
}

// --- the core ------------------------------------------------------------------------------------

struct Ladder {
    using Static = LadderStatic;
    using Dynamic = LadderDynamic;
    using Run = blocks::Run<Ladder>;

    static constexpr Rows parameters{
        parameter<&Static::algorithmSel>(ALGORITHM_SEL, rules::any, VIEW_4),
        parameter<&Static::contentsRev>(CONTENTS_REV, rules::readOnly, VIEW_4),
        parameter<&Static::fileRev>(FILE_REV, rules::readOnly, VIEW_4),
        parameter<&Static::fileLocator>(FILE_LOCATOR, rules::any, VIEW_4),
        kUpdateEvent,
        kBlockAlarm,
    };
    static_assert(COMMON_PARAMETERS + parameters.size() == FIRST_LADDER_PARAMETER);

    static const Parameter* atRunTime(std::uint16_t relativeIndex) {
        const std::optional<Position> position = positionOf(relativeIndex);
        return position ? &GROUPS[position->group] : nullptr;
    }

    /// A project that does not declare the block has other counts, and so another image.
    static bool mayRun(Run&) {
        return ladderEngine.sNumIO && ladderEngine.sNumIO->counts() == sFfbNumIO.counts() &&
               FB1131FfbNumIOValid();
    }
    static void run(Run& run) {
        if (run.s.mode.actual == MAN)
            setOutputStatuses(run.d.sFfbIOMem, manualStatus());
        if (run.s.mode.actual != AUTO)
            return;
        exchange(run.d.sFfbIOMem, *ladderEngine.sMirrorVars);
        ladderEngine.FfbCallLadderExecution();
    }
    static void outOfService(Run& run) { setOutputStatuses(run.d.sFfbIOMem, BAD_OUT_OF_SERVICE); }
    static void after(Run& run) {
        if (ladderEngine.sMirrorVars)
            ladderEngine.sMirrorVars->mode = run.s.mode.actual;
    }

    /// Image and header as the counts say.
    static void begin(Run& run) {
        run.d.sFfbIOMem = {};
        setOutputStatuses(run.d.sFfbIOMem, manualStatus());
        const std::size_t own = FB1131FfbNumIOValid() ? declaredParameters() : 0;
        run.s.header.numberOfParameters = static_cast<std::uint16_t>(FIRST_LADDER_PARAMETER + own);
        takeProfile(run);
    }
    static void takeProfile(Run& run) {
        if (!isLadderBlockDeclared())
            return;
        run.s.header.profile = sFfbNumIO.uiFFBProfNr;
        run.s.header.profileRevision = sFfbNumIO.uiFFBProfRev;
    }

    static void initialised(Run& run, FBInitKind kind) {
        if (kind == FBInitKind::Delete) {
            IOSClientLeaves(IO_LADDER);
            return log("FFBInit --> Descructor =mioclients=%d");
        }
        IOSClientJoins(IO_LADDER);
        if (kind == FBInitKind::PowerUp)
            return log("FFBInit --> iPowerUp =mioclients=%d");
        begin(run);
        after(run);
        log("FFBInit --> iFirstTime mioclients=%d");
    }
    static void log(const char* format) {
        if (DBG_BLOCKS_MIOCFG)
            UdpLogMsg(format, ucMIOClients);
    }
};

void takeIdentity(const SNumIO& declared) {
    ulRManufId = declared.ulFFBManuf;
    uiRDevType = declared.uiFFBDevType;
    if (!isOccupied(0))
        return;
    const Block resource = blockAt(0);
    const std::uint8_t* value = declared.aucResource;
    for (const ParameterName name : {DEV_REV, DD_REV}) {
        const std::uint16_t index = resource.type.indexOf(name);
        *resource.type.find(index)->place(resource, index) = *value++;
    }
    markStaticChange(resource);
}

/// New counts are being taken. A kill in between begins that again.
struct CountsChange {
    bool isUnderWay;
    Counts before;
};
NV_COLDZ CountsChange countsChange;

template <auto Part>
void carryEntry(Image& to, std::size_t toEntry, const Image& from, std::size_t fromEntry) {
    (to.*Part)[toEntry] = (from.*Part)[fromEntry];
}
constexpr decltype(&carryEntry<&Image::analog>) CARRY_ENTRY[] = {
    carryEntry<&Image::discrete>,
    carryEntry<&Image::analog>,
    carryEntry<&Image::multipleDiscrete>,
    carryEntry<&Image::multipleAnalog>,
};

/// A parameter that is of the same kind as before keeps its value and its links.
void changeParameters(Ladder::Run& run, const Counts& before) {
    const Image old = run.d.sFfbIOMem;
    Ladder::begin(run);
    for (std::uint16_t i = 0; i < MOST_LADDER_PARAMETERS; ++i) {
        const std::uint16_t index = FIRST_LADDER_PARAMETER + i;
        const auto from = positionOf(index, before), to = positionOf(index);
        if (from && to && from->group == to->group)
            CARRY_ENTRY[to->group / 2](run.d.sFfbIOMem, to->entry, old, from->entry);
        else if (from)
            shellSide.removeLinks(FbsGetIdxFromPosAndRelIdx(run.slot, index), 1);
    }
}

} // namespace

constinit const BlockType k1131Block = blockType<Ladder>({
    .mnemonic = "1131",
    .purpose = "values to and from the ladder",
    .ddItem = 0x00020695,
    .profile = 0x8501,
    .maximum = 1,
    .blockClass = BlockClass::FlexFB,
    .modes = OOS | MAN | AUTO,
});

void FB1131TakeNumIO(const SNumIO& declared) {
    if (!countsChange.isUnderWay)
        countsChange.before = sFfbNumIO.counts();
    bsp::orderStores();
    countsChange.isUnderWay = declared.counts() != countsChange.before;
    bsp::orderStores();
    sFfbNumIO = declared;
    ucNeedTransfNVGStat = 1;
    takeIdentity(declared);
    if (!FB1131FfbNumIOValid()) {
        const auto n = declared.counts();
        UdpLogMsg("FB1131FfbNumIOValid:(DI=%d,DO=%d,AI=%d,AO=%d,DI64=%d,DO64=%d,AI16=%d,AO16=%d).",
                  n[0], n[1], n[2], n[3], n[4], n[5], n[6], n[7]);
    }
    if (FB1131Exist()) {
        Ladder::Run run{blockAt(LADDER_BLOCK_SLOT)};
        Ladder::takeProfile(run);
        markStaticChange(run);
        if (countsChange.isUnderWay)
            changeParameters(run, countsChange.before);
    }
    bsp::orderStores();
    countsChange.isUnderWay = false;
}

std::span<const Parameter> ladderParameterKinds() {
    return GROUPS;
}

bool FB1131Exist() {
    return sBlockInfoStatic[LADDER_BLOCK_SLOT].type == LADDER_BLOCK_TYPE;
}

std::optional<BlockTag> getFFBTag() {
    if (!FB1131Exist())
        return std::nullopt;
    return blockAt(LADDER_BLOCK_SLOT).staticArea.header.tag.characters;
}

bool setFFBTag(const BlockTag& tag) {
    if (!FB1131Exist())
        return false;
    const Block block = blockAt(LADDER_BLOCK_SLOT);
    block.staticArea.header.tag.characters = tag;
    markStaticChange(block);
    return true;
}

} // namespace blocks
