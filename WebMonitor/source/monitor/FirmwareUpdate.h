// Where a boot monitor would fetch new firmware, and the check that the place can be reached.
#pragma once

namespace web {

/// Each text ends in NUL. The clock chip's RAM holds the record for the boot monitor.
struct FtpRecord {
    char server[16]; ///< its address
    char path[100];
    char file[30];
    char user[15];
    char password[30];
};
static_assert(sizeof(FtpRecord) == 191);

/// What the form changes. It reaches the chip only when an update begins.
extern FtpRecord fwftp;
/// The boot monitor is one that cannot run an update for the pages.
extern bool fwupOldVersion;

void storeFtpRecord();

enum FtpResult {
    FTP_GOOD = 0,
    FTP_NO_CONNECTION = -1, ///< or no login
    FTP_NO_PATH = -2,
    FTP_NO_FILE = -3, ///< is named; whether the server has it is not asked
};
/// Logs in at the server and enters the path. Takes at most 3 s.
FtpResult CheckFtpServer();

} // namespace web
