// How long a browser waits for the pages that ask no supply and no FTP server, also beside requests
// that never end, and what pages and SNMP walks at once do to the periods of blocks and ladder.

#include <LadderScans.h>
#include <Measure.h>
#include <RunningModule.h>
#include <snmp/Manager.h>

#include <arpa/inet.h>
#include <cstdio>
#include <cstdlib>
#include <unistd.h>

namespace {

constexpr std::uint16_t PORT = 8088;
constexpr char LOGIN[] = "YWRtaW46bWVhc3VyZWQ="; ///< "admin:measured"
constexpr const char* PAGES[] = {
    "index", "header",   "contents", "devinfo", "login",     "setupnetwork", "rtc",
    "redun", "pwrsetup", "restart",  "tasks",   "traceback", "heap",         "blk_list",
};

/// Answers the connection.
int sendTo(const RunningModule& module, const std::string& text) {
    const sockaddr_in server = manager::placeOf(module.address, PORT);
    const int connection = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (connect(connection, reinterpret_cast<const sockaddr*>(&server), sizeof server) != 0 ||
        write(connection, text.data(), text.size()) < 0)
        std::perror("No request");
    return connection;
}

/// On a connection of its own.
void fetch(const RunningModule& module, const std::string& page) {
    const int connection = sendTo(
        module, "GET /" + page + ".html HTTP/1.0\r\nAuthorization: Basic " + LOGIN + "\r\n\r\n");
    std::string answer;
    char piece[4096];
    for (ssize_t size; (size = read(connection, piece, sizeof piece)) > 0;)
        answer.append(piece, static_cast<std::size_t>(size));
    close(connection);
    if (!answer.ends_with("</html>\n")) {
        std::printf("The page %s did not come.\n", page.c_str());
        std::_Exit(EXIT_FAILURE);
    }
}

void reportPages(const RunningModule& module, const char* what) {
    std::vector<double> times;
    for (const char* page : PAGES)
        times.push_back(medianMicroseconds(51, [&] { fetch(module, page); }));
    const auto slowest = std::ranges::max_element(times);
    std::printf("%-28s a page takes %.0f us; the slowest, %s, %.0f us (at most 5000)\n", what,
                median(times), PAGES[slowest - times.begin()], *slowest);
}

/// The ladder is held to the bound of the blocks.
void reportPeriods(const RunningModule& module, const char* what,
                   std::initializer_list<RunningModule::Load> loads) {
    scans::takeLateness();
    module.reportLateness(what, loads);
    const std::vector<long> late = scans::takeLateness();
    std::printf("%-28s %4zu ladder scans, %u ms apart, late by %4ld us, 99 %%: %5ld us (the same "
                "bound), at worst %ld us\n",
                "", late.size(), scans::BACKGROUND_MS, late.at(late.size() / 2),
                late.at(late.size() * 99 / 100), late.back());
}

} // namespace

int main() {
    const RunningModule module;
    scans::start();
    manager::deselectSupplies();

    std::printf("%-28s %.0f us\n", "the first login",
                medianMicroseconds(1, [&] { fetch(module, "index"); }));
    reportPages(module, "after it");
    for (int i = 0; i < 16; ++i)
        sendTo(module, "GET /index.html HTTP/1.1\r\nHo");
    reportPages(module, "beside 16 half requests");

    std::size_t pages = 0, walks = 0;
    const auto browse = [&] { fetch(module, PAGES[pages++ % std::size(PAGES)]); };
    const auto walk = [&] {
        manager::walk(manager::placeOf(module.address, manager::MODULE_PORT));
        ++walks;
    };
    reportPeriods(module, "nobody asks", {});
    reportPeriods(module, "pages and walks at once", {browse, walk});
    std::printf("%-28s meanwhile %zu pages and %zu walks\n", "", pages, walks);
    module.finish();
}
