// The transducer block that shows hosts the state of the redundant pair. The shell runs it once a
// second, whatever the schedule.
//
// Serial numbers and addresses are static parameters. They follow a change only after it has lasted
// for some executions, so that a switch-over raises no flood of update events.

#include <Redund/Redundancy.h>
#include <blocks/Types.h>
#include <blocks/names/Device.h>
#include <bsp/IpAddress.h>
#include <labeling/Identity.h>

namespace blocks {

namespace {

using namespace names;

constexpr std::uint8_t LASTING_CHANGE = 5; ///< executions

using AddressText = Text<16>;

struct IdshStatic : BlockStatic {
    be16 transducerDirectory = 0;
    be16 transducerType = 0;
    std::uint8_t xdError = 0;
    be32 collectionDirectory = 0;
    be16 primarySn = 0;
    be16 secondarySn = 0;
    AddressText primaryIp = AddressText::of("0.0.0.0");
    AddressText secondaryIp = AddressText::of("0.0.0.0");
    be32 reserved1 = 0;
    be32 reserved2 = 0;
};

struct IdshDynamic : BlockDynamic {
    Text<32> softwareName{};
    std::uint8_t syncStatus = 0;
    be16 primaryBadConditions = 0;
    be16 secondaryBadConditions = 0;
    std::uint8_t primaryWdg = 0;
    std::uint8_t secondaryWdg = 0;

    std::array<std::uint8_t, 4> differing{}; ///< executions, for each number and address
};

Text<32>& softwareName(const Block& block, std::uint16_t) {
    Text<32>& name = parameters::memberOf<&IdshDynamic::softwareName>(block);
    IDSHTrdGetSoftwareName(name.characters.data());
    return name;
}

FBWriteResult ignored(BlockWrite&) {
    return WRITE_DONE;
}

AddressText textOf(const bsp::IpAddress& address) {
    return AddressText::of(bsp::dotted(address));
}

/// Lets a parameter take a value that has lasted; answers whether it did.
template <typename T>
bool follow(T& shown, const T& actual, std::uint8_t& differing) {
    const bool differs = std::memcmp(&shown, &actual, sizeof shown) != 0;
    differing = differs ? differing + 1 : 0;
    if (differing < LASTING_CHANGE)
        return false;
    differing = 0;
    shown = actual;
    return true;
}

struct Idsh {
    using Static = IdshStatic;
    using Dynamic = IdshDynamic;
    using Run = blocks::Run<Idsh>;

    static constexpr auto common =
        commonWith(parameter<&BlockDynamic::blockErr>(BLOCK_ERR, ignored, VIEW_1 | VIEW_3));
    static constexpr Parameter parameters[] = {
        parameter<&BlockDynamic::updateEvt>(UPDATE_EVT, rules::readOnly, VIEW_3)
            .reports(Alert::Update),
        parameter<&BlockDynamic::blockAlm>(BLOCK_ALM, rules::readOnly).reports(Alert::Block),
        parameter<&IdshStatic::transducerDirectory>(TRANSDUCER_DIRECTORY, rules::readOnly),
        parameter<&IdshStatic::transducerType>(TRANSDUCER_TYPE, rules::readOnly),
        parameter<&IdshStatic::xdError>(XD_ERROR, rules::readOnly),
        parameter<&IdshStatic::collectionDirectory>(COLLECTION_DIRECTORY, rules::readOnly),
        elsewhere<Text<32>, softwareName>(SOFTWARE_NAME, true, ignored),
        parameter<&IdshStatic::primarySn>(RED_PRIMARY_SN, rules::readOnly, VIEW_2),
        parameter<&IdshStatic::secondarySn>(RED_SECONDARY_SN, rules::readOnly, VIEW_2),
        parameter<&IdshStatic::primaryIp>(RED_PRIMARY_IP, rules::readOnly, VIEW_2),
        parameter<&IdshStatic::secondaryIp>(RED_SECONDARY_IP, rules::readOnly, VIEW_2),
        parameter<&IdshDynamic::syncStatus>(RED_SYNC_STATUS, rules::readOnly, VIEW_1)
            .means<redund::RedSyncStatus>(),
        parameter<&IdshDynamic::primaryBadConditions>(RED_PRIMARY_BAD_CONDITIONS, rules::readOnly,
                                                      VIEW_1),
        parameter<&IdshDynamic::secondaryBadConditions>(RED_SECONDARY_BAD_CONDITIONS,
                                                        rules::readOnly, VIEW_1),
        parameter<&IdshDynamic::primaryWdg>(RED_PRIMARY_WDG, rules::readOnly, VIEW_1),
        parameter<&IdshDynamic::secondaryWdg>(RED_SECONDARY_WDG, rules::readOnly, VIEW_1),
        parameter<&IdshStatic::reserved1>(RED_RESERVED1, rules::any, VIEW_2),
        parameter<&IdshStatic::reserved2>(RED_RESERVED2, rules::any, VIEW_2),
    };
    static constexpr std::uint8_t view4[] = {1, 3, 4, 9, 10, 11, 12, 13, 2};
    static constexpr std::array<ViewList, 4> ownViews{ViewList{}, {}, {}, view4};

    static std::uint8_t mode(Run& run) { return run.s.mode.target & OOS ? OOS : AUTO; }

    static void initialised(Run& run, FBInitKind kind) {
        if (kind == FBInitKind::PowerUp) {
            run.d = {};
        } else if (kind != FBInitKind::Delete) {
            run.s.tagDesc = Text<32>::of("REDUNDANCY TRANSDUCER");
            run.s.mode = {AUTO, AUTO, run.type.modes, AUTO};
        }
    }

    static void run(Run& run) {
        const auto [syncStatus, primary, secondary] = redundancy().pairStatus();
        run.d.syncStatus = static_cast<std::uint8_t>(syncStatus);
        run.d.primaryBadConditions = std::bit_cast<be16>(primary.badConditions);
        run.d.secondaryBadConditions = std::bit_cast<be16>(secondary.badConditions);
        run.d.primaryWdg = primary.watchdog;
        run.d.secondaryWdg = secondary.watchdog;

        auto& differing = run.d.differing;
        const int changes = follow<be16>(run.s.primarySn, primary.serialNumber, differing[0]) +
                            follow<be16>(run.s.secondarySn, secondary.serialNumber, differing[1]) +
                            follow(run.s.primaryIp, textOf(primary.address), differing[2]) +
                            follow(run.s.secondaryIp, textOf(secondary.address), differing[3]);
        if (changes == 0)
            return;
        run.s.stRev += static_cast<std::uint16_t>(changes);
        reportUpdate(run, 0);
    }

    /// It has no errors, not even that of being out of service.
    static void after(Run& run) { run.errors = 0; }

    static void written(Run& run, std::uint16_t) { run.s.mode.actual = mode(run); }
};

} // namespace

constinit const BlockType kIdshBlock = blockType<Idsh>({
    .mnemonic = "IDSH",
    .purpose = "state of the redundant pair",
    .ddItem = 0x0002090B,
    .profile = 0x8083,
    .ddRevision = 2,
    .maximum = 1,
    .atFirstStart = 1,
    .blockClass = BlockClass::Trd,
    .executesOnStandby = true,
});
static_assert(7 + std::size(Idsh::parameters) == 25);

} // namespace blocks
