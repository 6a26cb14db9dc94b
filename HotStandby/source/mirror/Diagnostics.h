// What the console can see of the mirror, and its switches for trying failures.
#pragma once

#include <cstdint>

namespace redund {

/// Of both transaction objects.
struct SegmentCounters {
    std::uint16_t uiCntS_False1;       ///< segments that others follow
    std::uint16_t uiCntS_False2;       ///< last segments of a series
    std::uint16_t uiCntGetDiLength_Er; ///< a later segment announced another length
    std::uint16_t uiCntGetDiCrc_Er;    ///< or another CRC
    std::uint16_t uiCntInvSize_2;      ///< an item too long for the buffer
    std::uint16_t uiCntInvSize;        ///< more segments than the buffer takes
    std::uint16_t uiCntInvPack;        ///< a series that does not begin with 0
    std::uint16_t uiCntPackOutOfOrder;
    std::uint16_t uiCntDiLength_Er; ///< the whole item has another length
    std::uint16_t uiCntDiCrc_Er;    ///< or another CRC
    std::uint32_t ulCntAllDSErrors; ///< segments of failed transactions
};

/// They wrap. RedResetDataSegStats clears them.
struct TransferCounters {
    SegmentCounters segments;
    // Segments of failed transactions, by database.
    std::uint16_t uiCntFBP_Tr_Er, uiCntHSEStk_Tr_Er, uiCntH1Stk_Tr_Er, uiCntMVC_LO_Tr_Er;
    std::uint16_t uiCntFB_SCH_Tr_Er, uiCntIO_S_Tr_Er;
    std::uint32_t ulCntFBP_TidRecFAIL, ulCnt1131_TidRecFAIL, ulCnt1131Dyn_TidRecFAIL;
    // Items received whole.
    std::uint32_t ulCntFBP_TidRecOK, ulCnt1131_TidRecOK, ulCnt1131Dyn_TidRecOK;
    std::uint32_t ulCntFblk_Treat; ///< block messages applied
    std::uint16_t uiCntFblk_Er;    ///< rounds without a block to send
};
extern TransferCounters transferCounters;

extern std::uint8_t ucBuildFbOdCnt; ///< rebuilds after a transfer of blocks or schedule
extern std::uint16_t uiCntRestore3; ///< schedules that were received
extern std::uint16_t uiCntRestore4; ///< and taken into use

/// No transaction begins. Battery-backed.
extern std::uint8_t ucDisableFBP;
/// The next update of the stack's databases is not taken, and clears this.
extern bool ucFakeUpdFail;

/// Logs the CRC of each piece that is compared of application 1, 2, 3, 4 or 5.
void UpdateLog_CRC(std::uint8_t application);
// Log the lengths of the stack's tables.
void TestStackRedundancy_1();
void TestHSEStackRedundancy_1();
/// The CRC of the tables of the H1 side.
std::uint32_t RedGetFFStackInfo();
/// Changes one of them, which the comparison then finds.
void RedMakeAFakeChangeInTrafficSchedule();
/// Logs the sizes of the 1131 block's image, and where a block message has its parts.
void LogRedFFB();

} // namespace redund
