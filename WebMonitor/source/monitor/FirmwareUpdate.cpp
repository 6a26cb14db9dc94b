#include "monitor/FirmwareUpdate.h"

#include "monitor/FtpClient.h"
#include "monitor/Html.h"
#include "monitor/Parsing.h"
#include <Platform/RealTimeClock.h>
#include <WebMonitor/WebMonitor.h>
#include <bsp/Settings.h>
#include <labeling/Identity.h>
#include <rackio/MeasuringSupply.h>

namespace web {
namespace {

settings::Port ftpPort("ftp-port", "21", "port of the FTP server that the update page checks");

constexpr std::string_view MAGIC = "WLTQ"; ///< in the clock chip's RAM, before the record
constexpr std::uint32_t CHECK_TIME = 3000; ///< ms

void loadFtpRecord() {
    char magic[MAGIC.size()];
    Ds1501ExtRamReadBuffer(magic, 0, sizeof magic);
    if (textIn(magic) == MAGIC)
        return Ds1501ExtRamReadBuffer(&fwftp, MAGIC.size(), sizeof fwftp);
    fwftp = {};
    storeFtpRecord();
    Ds1501ExtRamWriteBuffer(0, MAGIC.data(), MAGIC.size());
}

} // namespace

FtpRecord fwftp;
bool fwupOldVersion;

void WebMonInitData(StartKind start) {
    loadFtpRecord();
    fwupOldVersion = monitorIdTable().version[0] == 'B';
    if (start == StartKind::Cold)
        ps_setup.fill(NO_SUPPLY);
}

void storeFtpRecord() {
    Ds1501ExtRamWriteBuffer(MAGIC.size(), &fwftp, sizeof fwftp);
}

FtpResult CheckFtpServer() {
    const std::optional<bsp::IpAddress> server = parseIp(textIn(fwftp.server));
    FtpClient client(CHECK_TIME);
    if (!server || !client.connect(*server, ftpPort.value()) ||
        !client.logIn(textIn(fwftp.user), textIn(fwftp.password)))
        return FTP_NO_CONNECTION;
    if (textIn(fwftp.path).empty() || !client.changeDirectory(textIn(fwftp.path)))
        return FTP_NO_PATH;
    return textIn(fwftp.file).empty() ? FTP_NO_FILE : FTP_GOOD;
}

} // namespace web
