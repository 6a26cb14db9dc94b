// The 1131 flexible block: carries values between the function blocks and the ladder.
//
// Its inputs and outputs are eight groups whose sizes the ladder's download gives. In Auto an
// execution hands the inputs to the ladder's next scan and takes the outputs of its last one.

#include "logic/LadderImage.h"
#include <Platform/Log.h>
#include <blocks/ChannelServices.h>
#include <blocks/FBAccess.h>
#include <blocks/ModeCalc.h>
#include <blocks/ResourceBlock.h>
#include <blocks/Shell.h>
#include <blocks/names/Device.h>
#include <blocks/names/Logic.h>
#include <bsp/Processor.h>
#include <rackio/Clients.h>
#include <rackio/ScanOwner.h>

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

struct LadderDynamic : BlockDynamic {
    LadderImage sFfbIOMem{};
};

template <auto Part>
auto& entryAt(const Block& block, std::uint16_t relativeIndex) {
    LadderImage& image = parameters::memberOf<&LadderDynamic::sFfbIOMem>(block);
    return (image.*Part)[positionOf(relativeIndex)->entry];
}

// --- writes --------------------------------------------------------------------------------------

/// The 64-bit and 16-value records have their status behind the leading bytes.
FBWriteResult multipleInput(BlockWrite& write) {
    if (write.subindex != SUB_INTERNAL || write.data.empty())
        return rules::input(write);
    write.place()[offsetof(Discrete64, status)] = write.data[0];
    return WRITE_DONE;
}

/// A subindex without an element is accepted, unless a link feeds the input.
template <WriteRule Rule>
FBWriteResult lenientInput(BlockWrite& write) {
    return write.namesNoElement() && !write.isLinked() ? WRITE_DONE : Rule(write);
}

/// Accepted without effect while the ladder sets the output.
FBWriteResult multipleAnalogOutput(BlockWrite& write) {
    const bool byHand = write.block.staticArea.mode.target & (OOS | MAN);
    return write.namesNoElement() || !byHand ? WRITE_DONE : write.store();
}

template <auto Part>
constexpr Parameter group(ParameterName name, Role role, WriteRule rule) {
    using Entry = std::remove_reference_t<decltype(entryAt<Part>(std::declval<Block>(), 0))>;
    return elsewhere<Entry, entryAt<Part>>(name, false, rule).as(role);
}

constexpr WriteRule byElement = rules::noSuchElement<WRITE_READ_ONLY, rules::any>;

constexpr Parameter GROUPS[] = {
    group<&LadderImage::discrete>(FFB_DI, Role::Input, lenientInput<rules::input>),
    group<&LadderImage::discrete>(FFB_DO, Role::Output, byElement),
    group<&LadderImage::analog>(FFB_AI, Role::Input, lenientInput<rules::input>),
    group<&LadderImage::analog>(FFB_AO, Role::Output, rules::floatValue<MAN>),
    group<&LadderImage::multipleDiscrete>(FFB_MDI, Role::Input, lenientInput<multipleInput>),
    group<&LadderImage::multipleDiscrete>(FFB_MDO, Role::Output, byElement),
    group<&LadderImage::multipleAnalog>(FFB_MAI, Role::Input, lenientInput<multipleInput>),
    group<&LadderImage::multipleAnalog>(FFB_MAO, Role::Output, multipleAnalogOutput),
};

// --- the image -----------------------------------------------------------------------------------

void setOutputStatuses(LadderImage& image, std::uint8_t status, const SNumIO& io = sFfbNumIO) {
    if (!fitsBlock(io))
        return;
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

void exchange(LadderImage& image, SMirrorVars& mirror) {
    const processor::Undivided undivided("the 1131 block's exchange");
    const SNumIO& io = sFfbNumIO;
    exchange(image.discrete, mirror.discrete, io.DI, io.DO);
    exchange(image.analog, mirror.analog, io.AI, io.AO);
    exchange(image.multipleDiscrete, mirror.multipleDiscrete, io.MDI, io.MDO);
    exchange(image.multipleAnalog, mirror.multipleAnalog, io.MAI, io.MAO);
}

void returnOutputs(const auto& own, auto& mirror, std::size_t inputs, std::size_t outputs) {
    for (std::size_t i = inputs; i < inputs + outputs; ++i)
        copy(mirror[i], own[i]);
}

/// Of the outputs, without their statuses.
void copyDiscreteValues(const auto& from, auto& to) {
    const SNumIO& io = sFfbNumIO;
    for (std::size_t i = io.DI; i < io.DI + io.DO; ++i)
        to.discrete[i].value = from.discrete[i].value;
    for (std::size_t i = io.MDI; i < io.MDI + io.MDO; ++i)
        std::ranges::copy(from.multipleDiscrete[i].bits, to.multipleDiscrete[i].bits);
}

/// Between the two forms of the image, all of it.
void copyImage(const auto& from, auto& to) {
    const auto copyPart = [](const auto& fromPart, auto& toPart) {
        for (std::size_t i = 0; i < fromPart.size(); ++i)
            copy(toPart[i], fromPart[i]);
    };
    copyPart(from.discrete, to.discrete);
    copyPart(from.analog, to.analog);
    copyPart(from.multipleDiscrete, to.multipleDiscrete);
    copyPart(from.multipleAnalog, to.multipleAnalog);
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
        const std::optional<LadderPosition> position = positionOf(relativeIndex);
        return position ? &GROUPS[position->group] : nullptr;
    }

    /// A project that does not declare the block has other counts, and so another image.
    static bool mayRun(Run&) { return hasImage(); }
    static bool hasImage() {
        return ladderEngine.sNumIO && ladderEngine.sNumIO->counts() == sFfbNumIO.counts() &&
               FB1131FfbNumIOValid();
    }
    static void run(Run& run) {
        if (run.s.mode.actual == MAN)
            setOutputStatuses(run.d.sFfbIOMem, manualStatus());
        if (run.s.mode.actual != AUTO)
            return;
        if (run.d.lastMode != AUTO) // what a person has switched stays so until the next scan
            copyDiscreteValues(run.d.sFfbIOMem, *ladderEngine.sMirrorVars);
        exchange(run.d.sFfbIOMem, *ladderEngine.sMirrorVars);
        ladderEngine.FfbCallLadderExecution();
    }
    /// In a STANDBY the image does not have them. The next execution must not take others before
    /// the ladder has given some.
    static void putBack(Run& run) {
        if (run.s.mode.actual != AUTO || !hasImage() || ladderEngine.givesBlockOutputs())
            return;
        const LadderImage& image = run.d.sFfbIOMem;
        SMirrorVars& mirror = *ladderEngine.sMirrorVars;
        const SNumIO& io = sFfbNumIO;
        returnOutputs(image.discrete, mirror.discrete, io.DI, io.DO);
        returnOutputs(image.analog, mirror.analog, io.AI, io.AO);
        returnOutputs(image.multipleDiscrete, mirror.multipleDiscrete, io.MDI, io.MDO);
        returnOutputs(image.multipleAnalog, mirror.multipleAnalog, io.MAI, io.MAO);
    }
    static void outOfService(Run& run) { setOutputStatuses(run.d.sFfbIOMem, BAD_OUT_OF_SERVICE); }
    static void after(Run& run) {
        if (ladderEngine.sMirrorVars)
            ladderEngine.sMirrorVars->mode = run.s.mode.actual;
    }

    static void takeHeader(Run& run) {
        run.s.header.numberOfParameters =
            static_cast<std::uint16_t>(FIRST_LADDER_PARAMETER + ownParameters());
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
        run.d.sFfbIOMem = newImage(sFfbNumIO);
        if (hasImage()) // nobody has switched them off
            copyDiscreteValues(*ladderEngine.sMirrorVars, run.d.sFfbIOMem);
        takeHeader(run);
        after(run);
        log("FFBInit --> iFirstTime mioclients=%d");
    }
    static void log(const char* format) {
        if (DBG_BLOCKS_MIOCFG)
            UdpLogMsg(format, ucMIOClients);
    }
};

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

LadderImage& imageOf(const Block& block) {
    return parameters::memberOf<&LadderDynamic::sFfbIOMem>(block);
}
LadderImage newImage(const SNumIO& io) {
    LadderImage image{};
    setOutputStatuses(image, manualStatus(), io);
    return image;
}
void takeHeader(const Block& block) {
    Ladder::Run run{block};
    Ladder::takeHeader(run);
}
void putAside(const LadderImage& image) {
    copyImage(image, *ladderEngine.sMirrorVars);
}
void takeBack(LadderImage& image) {
    copyImage(*ladderEngine.sMirrorVars, image);
}

std::span<const Parameter> ladderParameterKinds() {
    return GROUPS;
}

void FB1131ReturnOutputs() {
    if (!FB1131Exist())
        return;
    Ladder::Run run{blockAt(LADDER_BLOCK_SLOT)};
    Ladder::putBack(run);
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
    blockAt(LADDER_BLOCK_SLOT).staticArea.header.tag.characters = tag;
    return true;
}

} // namespace blocks
