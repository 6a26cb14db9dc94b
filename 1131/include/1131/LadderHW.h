// The engine object: one instance, `pLadder`, that runs the ladder program against the rack and
// takes new programs and configurations.
//
// Thread "Ladder" runs the scans and activates downloads; thread "Fcpi" calls the download entries,
// general commands and mode operations, one at a time.
//
// Locks: "CYCLE_1131" is held for a whole pass, and "DW_1131" guards the I/O configuration against
// the module scan. Who needs both takes "CYCLE_1131" first. The 1131 flexible block takes neither.
#pragma once

#include <1131/Ladder.h>
#include <1131/ModbusAccess.h>
#include <1131/Staging.h>
#include <Platform/NvRam.h>
#include <Platform/Rtos.h>
#include <rackio/Clients.h>

#include <array>
#include <cstdint>
#include <span>

/// A tag as the tool sends it.
struct SWireTag {
    char name[16];
    le16 index;
    std::uint8_t type;
};
static_assert(sizeof(SWireTag) == 19);

namespace ladder {

/// What becomes of the program.
enum class RunMode { Stop, Run };

/// What a host is told of the program.
enum class RunState : std::uint8_t { Stopped = 0, Running = 1, NotActive = 2 };

} // namespace ladder

class CLadderHW : public CLadder {
public:
    CLadderHW();

    /// Starts the engine and its thread.
    void InitLadder(StartKind start);

    // --- scan ------------------------------------------------------------------------------------

    void Run_Ladder();
    /// Before the first scan after a start, and on a STANDBY up to its first one as ACTIVE: the
    /// part in the module scan follows from the program's modes. The blocks may scan before the
    /// program.
    void followModes();
    /// Alternately the averaged scan time and, from 1000000 on, the time to synchronise the
    /// partner.
    std::uint32_t Get_ScanTime();

    // --- run modes -------------------------------------------------------------------------------

    void ChooseMode(ladder::RunMode mode);
    ladder::RunState CheckRun() const;
    void FreezeIn(bool on);
    void FreezeOut(bool on);
    void SaveMode(bool on);
    void ForceMode(bool on);
    void OnlineEdition(bool on);
    void SetBackForeGroundTimes(std::uint32_t backgroundMs, std::uint32_t foregroundMs);

    // --- downloads: they fill `staged` -----------------------------------------------------------

    /// Whether the staging record can be filled: not on a STANDBY, whose configuration is its
    /// partner's, and not while a committed download waits in it.
    bool takesDownloads();

    HostResult DownloadConf(const HostLink& link, std::span<const std::uint8_t> identity,
                            std::span<const le16> inputGroups, std::span<const le16> outputGroups);
    HostResult DownloadProg(const HostLink& link, std::uint8_t block, std::span<const le16> words);
    HostResult DownloadParam(const HostLink& link, std::uint8_t block,
                             std::span<const le16> indexes, std::span<const le32> values);
    HostResult DownloadTag(const HostLink& link, std::uint8_t block,
                           std::span<const SWireTag> tags);
    /// Does what the command in `data` asks for and sends its reply to the client.
    HostResult GeneralCommand(const HostLink& link, std::uint32_t client, std::uint8_t block,
                              std::span<const std::uint8_t> data);

    ladder::StagedDownload& staged = ladder::stagedDownload;

    /// One group of variables as a tool reads it back: what it has sent since its download began,
    /// otherwise what is in force.
    template <typename Group>
    const Group& shown(const HostLink& link) const {
        return staged.isShownTo(link) ? static_cast<const Group&>(staged)
                                      : static_cast<const Group&>(nvol1131.sVar1131);
    }

    /// Ends the host's download: the next scan takes it over. Refused while its program, or without
    /// one the program in force, cannot run. Without a download only the tool's stamp is kept.
    HostResult commitDownload(const HostLink& link, std::uint32_t hostStamp);
    /// The same for a staged table that needs no commit.
    void commitAtOnce();
    /// Waits for a scan to take a committed download over; false when it has not. It can take long
    /// while blocks are being downloaded. All hosts together wait for the time of two scans, so
    /// that nobody is held up for long.
    bool awaitActivation();
    /// Whether a scan may take over what is staged. The rack has one new configuration at a time.
    bool mayTakeOverDownload() const;
    /// Takes a committed download over. Only thread "Ladder" does that, and the start.
    void CheckNewDownload();

    // --- the data through the Modbus maps (ModbusAccess.h) ---------------------------------------

    /// What is not mapped, and every other function, writes nothing and reads 0. A bit is 1 when it
    /// is on.
    void Set_1131(std::uint16_t address, ladder::ModbusFunction function, std::uint16_t value);
    std::uint16_t Get_1131(std::uint16_t address, ladder::ModbusFunction function) const;

    // --- rack I/O --------------------------------------------------------------------------------

    /// The two halves of the module scan, as far as the ladder drives it.
    void MioScanIn(ScanType type);
    void MioScanOut(ScanType type);
    /// Sets and reads a point of the digital groups by its channel number.
    void WriteIO(std::uint16_t channel, std::uint8_t value);
    std::uint8_t ReadIO(std::uint16_t channel) const;

    ScanType ucLadInScanType = InScan; ///< how the ladder took part in the last module scan
    ScanType ucLadOutScanType = OutScanMirror;

    RtosCriticalSection* cycleLock;   ///< "CYCLE_1131"
    RtosSemaphore* configurationLock; ///< "DW_1131"

private:
    void coldStart();
    void warmStart();

    void startScan();
    void runningScan();
    void lastScan();
    void mirrorDynamicData();

    void activate();
    void writeValues();
    void takeProgram();
    void followModuleRecords();
    void BuildIOSConfigTable();

    std::uint32_t _scanStart = 0; ///< tick
    std::uint32_t _previousScanStart = 0;
    std::uint32_t _patience = 0; ///< ms that hosts still wait for the activation
};

/// The engine, or null before it exists.
extern CLadderHW* pLadder;

// --- what other subsystems ask the engine --------------------------------------------------------

std::uint32_t ladderGetActualMacrocyle(); ///< measured ms of the last complete scan
std::int32_t Get1131CurrentDif();         ///< scan delta of the current scan, ms
/// The 1131 flexible block has copied its inputs: scans may go on after a take-over.
void FfbCallLadderExecution();

ScanType getLadInScanType();
ScanType getLadOutScanType();

/// Takes the pulses that a channel has counted since the last call; their time in `delta`, in ms.
std::uint16_t getPulseVal(std::uint16_t module, std::uint8_t group, std::uint8_t channel,
                          std::uint32_t* delta);

// --- maintenance console -------------------------------------------------------------------------

bool LadCallback(int connection, char* const* arguments);
void LadHelpCallback(int connection, char* const* arguments);

enum LadderLogLevel : std::uint8_t {
    LADDER_LOG_OFF = 0,
    LADDER_LOG_EXCEPTION = 1,
    LADDER_LOG_WARNING = 2,
    LADDER_LOG_DEBUG = 3,
    LADDER_LOG_DEEP_DEBUG = 4,
};
extern std::uint8_t ucLadLogLevel;
extern bool DBGLOG_SCAN_LADDER; ///< log lines of the pulse accumulator instructions
extern bool DBG_LAD_MIOCFG;     ///< log lines of the I/O registration
