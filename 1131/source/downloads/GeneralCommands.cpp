// The general commands of the configuration tool: one row a code.
//
// Commands that download something fill the staging record. The others act at once or answer what
// the tool asks for. The codes up to 170 that have no row are acknowledged and do nothing.

#include "downloads/Commands.h"

#include <Platform/Log.h>
#include <Redund/Redundancy.h>
#include <rackio/Downloads.h>
#include <rackio/ModuleAreas.h>
#include <rackio/ModuleBus.h>
#include <rackio/RemoteIo.h>

#include <algorithm>

namespace ladder {
namespace {

// --- what the modules say ------------------------------------------------------------------------

HostResult readRackKind(Command& command) {
    return command.answer<le32>(IMBRackType() == RACK_REMOTE_IO ? REMOTE_RACK : LOCAL_RACK);
}

HostResult readModuleIds(Command& command) {
    std::array<std::uint8_t, 64> ids{};
    if (nvol1131.ulTypeOfRack == LOCAL_RACK)
        ids = nvol1131.ucModuleIdHW;
    else
        std::ranges::copy(nvol1131.ucIORModuleIdHW, ids.begin());
    return command.answer(ids);
}

HostResult readModuleErrors(Command& command) {
    struct {
        std::uint8_t count;
        struct {
            std::uint8_t rack, slot;
            SlotError error;
        } entry[IO_RACKS * IO_LOCAL_SLOTS];
    } list{};
    static_assert(sizeof list == 321);
    for (std::uint8_t rack = 0; rack < IO_RACKS; ++rack)
        for (std::uint8_t slot = 0; slot < IO_LOCAL_SLOTS; ++slot)
            if (const SlotError error = IOSgetModuleErr(rack, slot); error.code != NoErr)
                list.entry[list.count++] = {rack, slot, error};
    return command.answer(memoryOf(list));
}

std::uint8_t identificationOf(std::uint8_t rack, std::uint8_t slot) {
    if (IMBRackType() != RACK_REMOTE_IO)
        return IMBGetByte(rack, slot, IO_WINDOW_SIZE - 1);
    const std::size_t card = rack * IO_SLOTS + 2 * slot; // the first of two
    const auto& cards = nvol1131.ucIORModuleIdHW;
    return card < cards.size() ? std::max(cards[card], cards[card + 1]) : 0;
}

/// Only the ACTIVE sees the rack.
HostResult readSlots(Command& command) {
    if (!redundancy().RedDeviceRoleIsPrimary())
        return LADDER_DONE;
    for (std::uint8_t rack = 0; rack < IO_RACKS; ++rack)
        for (std::uint8_t slot = 0; slot < IO_LOCAL_SLOTS; ++slot)
            command.reply.put(SlotRecord{identificationOf(rack, slot),
                                         IOSgetMIOAreaRS(MioArea::Active, rack, slot)->blocksType});
    return LADDER_DONE;
}

/// Makes the other card of a remote pair take over.
HostResult ForceFail(Command& command) {
    constexpr std::uint32_t TAKE_OVER_MS = 1000;
    const std::uint8_t rack = command.data.byte(), slot = command.data.byte();
    UdpLogMsg("forcefail= %d, s2= %d", rack, slot);
    const SuspendedInputs unread(rack, slot);
    if (IORResponse response;
        IOR_DoSendcmd(IOR_FORCE_FAIL, rack, slot, {}, response) != IOR_CMD_RESP_OK)
        return LADDER_FAILED;
    Ladder_Sleep(TAKE_OVER_MS);
    return LADDER_DONE;
}

// --- what the tool keeps in the module -----------------------------------------------------------

/// While there is no flexible block the project's identity stands in the place of its tag too.
HostResult readIdentity(Command& command) {
    const auto identity = std::to_array(pLadder->shown<SExtent>(command.link).aucIdentity);
    command.reply.put(identity).put(blocks::getFFBTag().value_or(identity));
    return LADDER_DONE;
}

HostResult writeBlockTag(Command& command) {
    const auto tag = command.data.take<blocks::BlockTag>();
    if (blocks::setFFBTag(tag)) // tools send it with every project
        UdpLogMsg("FFB tag1 = %.32s", tag.data());
    return LADDER_DONE;
}

HostResult writeHostWords(Command& command) {
    for (be32& word : nvol1131.sVar1131.aulHostWords)
        word = command.data.take<le32>().get();
    return LADDER_DONE;
}

HostResult readHostWords(Command& command) {
    for (const std::uint32_t word : nvol1131.sVar1131.aulHostWords)
        command.answer<le32>(word);
    return LADDER_DONE;
}

HostResult readDownload(Command& command) {
    const bool soon = getFlagLadderNewDownload() && pLadder->CheckRun() == RunState::Running;
    command.reply.put(DownloadUnderWay{command.staged.state(), command.staged.host()})
        .put(soon ? ModuleUse::Soon : ModuleUse::Now);
    return LADDER_DONE;
}

HostResult separateLink(Command& command) {
    command.staged.separate(command.link);
    return LADDER_DONE;
}

HostResult readPair(Command& command) {
    const auto status = static_cast<std::uint8_t>(redundancy().pairStatus().syncStatus);
    command.reply.put(PairState{RedGetRole(), status});
    return LADDER_DONE;
}

// --- modes ---------------------------------------------------------------------------------------

template <void (CLadderHW::*mode)(bool)>
HostResult switchMode(Command& command) {
    (pLadder->*mode)(command.data.byte() != 0);
    return LADDER_DONE;
}

HostResult readModes(Command& command) {
    const SVar1131up& modes = nvol1131.sVar1131up;
    for (const std::uint32_t flag :
         {modes.ulFreezeIn, modes.ulFreezeOut, modes.ulSaveMode, modes.ulForceMode,
          nvol1131.sVar1131.ulRun, modes.ulOnlineEdition})
        command.reply.put(static_cast<std::uint8_t>(flag ? FLAG_ON : FLAG_OFF));
    return LADDER_DONE;
}

HostResult setTimes(Command& command) {
    const std::uint32_t background = command.data.take<le32>();
    pLadder->SetBackForeGroundTimes(background, command.data.take<le32>());
    return LADDER_DONE;
}

HostResult setTypeOfRack(Command& command) {
    const std::uint32_t type = command.data.take<le32>();
    if (!command.data.good())
        return LADDER_FAILED;
    command.staged.ulTypeOfRack = type;
    UdpLogMsg("ulTypeOfRack = %d", static_cast<int>(type));
    return LADDER_DONE;
}

HostResult DwMBSettings(Command& command) {
    for (const char* text : {"add = %d", "br = %d", "par = %d", "st = %d", "num = %d", "app = %d"})
        UdpLogMsg(text, command.data.byte());
    return LADDER_DONE;
}

// --- the table -----------------------------------------------------------------------------------

enum class Use {
    AtOnce,     ///< leaves the staging record alone
    Change,     ///< the same, but what it changes is the ACTIVE's
    EveryBlock, ///< stages its data
    Numbered,   ///< stages its data; a block with the number of the one before is a repetition
};

struct Row {
    LadderCommandCode code;
    Use use;
    std::uint16_t bytes; ///< that it needs behind the code
    FcpiReplyKind reply;
    HostResult (*execute)(Command&);
};

constexpr Row download(LadderCommandCode code, HostResult (*execute)(Command&),
                       Use use = Use::Numbered) {
    return {code, use, 0, REPLY_ACKNOWLEDGE, execute};
}
constexpr Row act(LadderCommandCode code, std::uint16_t bytes, HostResult (*execute)(Command&)) {
    return {code, Use::AtOnce, bytes, REPLY_ACKNOWLEDGE, execute};
}
constexpr Row change(LadderCommandCode code, std::uint16_t bytes, HostResult (*execute)(Command&)) {
    return {code, Use::Change, bytes, REPLY_ACKNOWLEDGE, execute};
}
constexpr Row read(LadderCommandCode code, FcpiReplyKind reply, HostResult (*execute)(Command&)) {
    return {code, Use::AtOnce, 0, reply, execute};
}

constexpr Row ROWS[] = {
    read(COMMAND_SCAN_TIME, REPLY_SCAN_TIME, // and the time to synchronise the partner, in turn
         [](Command& c) { return c.answer<le32>(pLadder->Get_ScanTime()); }),
    download(COMMAND_ANALOG_MODULES, DownloadModules, Use::EveryBlock),
    download(COMMAND_FLOAT_VALUES, DownloadFloat),
    download(COMMAND_PROJECT_IMAGE, DownloadCfg),
    read(
        COMMAND_PROJECT_IMAGE_SIZE, REPLY_PROJECT_IMAGE,
        [](Command& c) { return c.answer<le32>(pLadder->shown<SProjectStamp>(c.link).ulPgxSize); }),
    read(COMMAND_PROJECT_IMAGE_READ, REPLY_PROJECT_IMAGE, uploadImage),
    download(COMMAND_IO_COUNTS, DownloadNumIO),
    download(COMMAND_DIGITAL_LOCATORS, E_IOAddrress),
    download(COMMAND_KEEP_LD, DwLong),
    download(COMMAND_KEEP_FD, DwFloat),
    download(COMMAND_ANALOG_LOCATORS, E_IOAddrressAna),
    download(COMMAND_KEEP_B, DwBool),
    download(COMMAND_KEEP_POINTS, DwReal),
    download(COMMAND_SAVE_MODES, DwSaveMode, Use::EveryBlock),
    act(COMMAND_COMMIT, 4,
        [](Command& c) { return pLadder->commitDownload(c.link, c.data.take<le32>()); }),
    read(COMMAND_READ_STAMP, REPLY_STAMP,
         [](Command& c) {
             return c.answer<le32>(pLadder->shown<SProjectStamp>(c.link).ulHostStamp);
         }),
    download(COMMAND_TEMPERATURE_MODULES, DownloadModules, Use::EveryBlock),
    download(COMMAND_PULSE_MODULES, DownloadModules, Use::EveryBlock),
    download(COMMAND_MODULE_IDS, DownloadIDModules, Use::EveryBlock),
    read(COMMAND_READ_IDENTITY, REPLY_IDENTITY, readIdentity),
    download(COMMAND_INTERNAL_BOOLS, DownloadDownloadInternalBool),
    download(COMMAND_MODBUS_DI, DWModbusDI),
    download(COMMAND_MODBUS_DO, DWModbusDO),
    download(COMMAND_MODBUS_AI, DWModbusAI),
    download(COMMAND_MODBUS_AO, DWModbusAO),
    read(COMMAND_COUNT_LS, REPLY_LS,
         [](Command& c) { return c.answer<le32>(pLadder->shown<SExtent>(c.link).ulNumLS); }),
    read(COMMAND_READ_LS, REPLY_LS, uploadLS),
    read(COMMAND_COUNT_FS, REPLY_FS,
         [](Command& c) { return c.answer<le32>(pLadder->shown<SExtent>(c.link).ulNumFS); }),
    read(COMMAND_READ_FS, REPLY_FS, uploadFS),
    change(COMMAND_WRITE_HOST_WORDS, 12, writeHostWords),
    read(COMMAND_READ_HOST_WORDS, REPLY_HOST_WORDS, readHostWords),
    change(COMMAND_TIMES, 8, setTimes),
    change(COMMAND_FREEZE_INPUTS, 1, switchMode<&CLadderHW::FreezeIn>),
    change(COMMAND_FREEZE_OUTPUTS, 1, switchMode<&CLadderHW::FreezeOut>),
    change(COMMAND_SAVE_MODE, 1, switchMode<&CLadderHW::SaveMode>),
    change(COMMAND_FORCE_MODE, 1, switchMode<&CLadderHW::ForceMode>),
    act(COMMAND_RESET_MODULES, 1, ResetAnaCfg),
    read(COMMAND_READ_MODES, REPLY_MODES, readModes),
    change(COMMAND_ONLINE_EDITION, 1, switchMode<&CLadderHW::OnlineEdition>),
    read(COMMAND_COUNT_FUNCTION_BOOLS, REPLY_FUNCTION_BOOLS,
         [](Command& c) {
             return c.answer<le32>(pLadder->shown<SExtent>(c.link).uiRangeBoolFunction);
         }),
    read(COMMAND_READ_FUNCTION_BOOLS, REPLY_FUNCTION_BOOLS, uploadFunctionBools),
    read(COMMAND_READ_MODULE_IDS, REPLY_MODULE_IDS, readModuleIds),
    download(COMMAND_RETENTIVE_BOOLS, DwBoolRet, Use::EveryBlock),
    change(COMMAND_BLOCK_TAG, sizeof(blocks::BlockTag), writeBlockTag),
    act(COMMAND_MODBUS_SETTINGS, 6, DwMBSettings),
    read(COMMAND_READ_48, REPLY_48, [](Command& c) { return c.answer<le32>(2); }),
    read(COMMAND_MODULE_ERRORS, REPLY_MODULE_ERRORS, readModuleErrors),
    download(COMMAND_REMOTE_ANALOG_OUT, DownloadModules, Use::EveryBlock),
    download(COMMAND_REMOTE_ANALOG_IN, DownloadModules, Use::EveryBlock),
    read(COMMAND_READ_RACK_KIND, REPLY_RACK_KIND, readRackKind),
    download(COMMAND_TYPE_OF_RACK, setTypeOfRack, Use::EveryBlock),
    download(COMMAND_HART_OUT, DownloadModules, Use::EveryBlock),
    download(COMMAND_HART_IN, DownloadModules, Use::EveryBlock),
    download(COMMAND_REMOTE_SAVE_MODES, DwSaveIORMode, Use::EveryBlock),
    read(COMMAND_READ_59, REPLY_59, [](Command& c) { return c.answer<le32>(4); }),
    act(COMMAND_FORCE_FAIL, 2, ForceFail),
    read(COMMAND_READ_SLOTS, REPLY_ACKNOWLEDGE, readSlots),
    act(COMMAND_SEPARATE_LINK, 0, separateLink),
    read(COMMAND_READ_PAIR, REPLY_ACKNOWLEDGE, readPair),
    download(COMMAND_USED_VALUES, takeUsedValues),
    read(COMMAND_READ_DOWNLOAD, REPLY_ACKNOWLEDGE, readDownload),
};

constexpr bool hasOneRow(const Row& row) {
    return std::ranges::count(ROWS, row.code, &Row::code) == 1;
}
static_assert(std::ranges::all_of(ROWS, hasOneRow), "a general command has two rows");

HostResult stageData(const Row& row, Command& command) {
    if (row.use == Use::Numbered)
        return takeBlock(command.link, command.kind, command.number, [&](Block block) {
            command.block = block;
            return row.execute(command);
        });
    return stage(command.link, {command.kind, command.number}, [&] {
        BlockList& list = command.staged.lists[command.kind];
        const HostResult result = row.execute(command);
        if (result == LADDER_DONE)
            list.note(command.number, list.taken);
        return result;
    });
}

/// Whether the host repeats the last part of an image, or of modules, that needed no commit.
bool isInForceAlready(const Command& command) {
    const ModuleBlocks& modules = command.staged.modules;
    const bool isImage = LadderCommandCode{command.kind} == COMMAND_PROJECT_IMAGE;
    const bool isOfModules = command.kind == modules.code && command.data.left() > 1;
    if (!(isImage || isOfModules) || !pLadder->awaitActivation() ||
        !command.staged.isRepeatedAlone(command.link, {command.kind, command.number}))
        return false;
    ByteReader data = command.data;
    data.skip(isImage ? sizeof(le16) : 0);
    const auto part = data.rest();
    const auto known =
        isImage ? std::span(std::as_const(nvol1131.ucPgx)).first(nvol1131.sVar1131.ulPgxSize)
                : std::span(modules.bytes).first(modules.size);
    return part.size() <= known.size() && std::ranges::equal(part, known.last(part.size()));
}

HostResult execute(const Row& row, Command& command) {
    if (command.data.left() < row.bytes)
        return LADDER_FAILED;
    if (row.use == Use::Change && redundancy().RedDeviceRoleIsSecondary())
        return LADDER_FAILED;
    if (row.use == Use::AtOnce || row.use == Use::Change)
        return row.execute(command);
    if (isInForceAlready(command))
        return row.code == COMMAND_PROJECT_IMAGE ? LADDER_DONE : LADDER_FAILED;
    return stageData(row, command);
}

} // namespace

std::uint8_t RedGetRole() {
    const redund::RedundancyRole role = redundancy().role();
    return role == redund::ACTIVE_RED ? 2 : role == redund::STANDBY_RED ? 1 : 0;
}

} // namespace ladder

HostResult CLadderHW::GeneralCommand(const HostLink& link, std::uint32_t client, std::uint8_t block,
                                     std::span<const std::uint8_t> data) {
    if (data.empty())
        return LADDER_FAILED;
    std::array<std::uint8_t, 950> room;
    ladder::Command command{.link = link,
                            .kind = ladder::DownloadKind{data[0]},
                            .number = block,
                            .data = ByteReader(data.subspan(1)),
                            .staged = staged,
                            .reply = ByteWriter(room),
                            .count = 1};
    SVRHEADER head{.kind = ladder::REPLY_ACKNOWLEDGE, .client = client, .result = LADDER_DONE};
    const auto* row = std::ranges::find(ladder::ROWS, data[0], &ladder::Row::code);
    if (row != std::end(ladder::ROWS)) {
        head.result = ladder::execute(*row, command);
        if (head.result == LADDER_DONE && row->reply != ladder::REPLY_ACKNOWLEDGE) {
            head.kind = row->reply;
            head.count = command.count;
        }
    }
    OnDataChangeKT(head, command.reply.written());
    return LADDER_DONE;
}
