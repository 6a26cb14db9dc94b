// The redundancy's records and counters as lines of the log stream.
#pragma once

namespace redund {

void logSeparator();
/// A separator, who this module is, and the heading unless it is null.
void logHeading(const char* heading);

void UpdateLog_RedProtocol();
void UpdateLog_RedServices();
void UpdateLog_RedTransaction();
void UpdateLog_RedTidCyclic();
void UpdateLog_RedModbus();
void UpdateLog_RDSM();
void UpdateLog_ConfigAnalysis();
void UpdateLog_RedQueues();
void UpdateLog_FBSch();
void UpdateLog_SBlock();
void UpdateLog_BadCond();

void logLadderServices();
void logLiveLists();
void logRestores();
void logScanners();
/// No slot has a lock, so no entry into one has failed.
void logDatabaseLocks();
void logLadderLocks();

void RedPrintMediaChangeStats();
void logEssentialStatistics();
void RedResetMediaChangeStats();
void resetEssentialStatistics();

} // namespace redund
