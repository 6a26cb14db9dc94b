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
    report(what, *slowest / 1000, "ms", under(5),
           worded("%s; the median page %.2f ms", PAGES[slowest - times.begin()],
                  median(times) / 1000));
}

} // namespace

int main() {
    const RunningModule module;
    scans::start();
    manager::deselectSupplies();

    report("the first login", medianMicroseconds(1, [&] { fetch(module, "index"); }) / 1000, "ms",
           {});
    reportPages(module, "the slowest page");
    for (int i = 0; i < 16; ++i)
        sendTo(module, "GET /index.html HTTP/1.1\r\nHo");
    reportPages(module, "  beside 16 half-sent requests");

    std::size_t pages = 0, walks = 0;
    const auto browse = [&] { fetch(module, PAGES[pages++ % std::size(PAGES)]); };
    const auto walk = [&] {
        manager::walk(manager::placeOf(module.address, manager::MODULE_PORT));
        ++walks;
    };
    scans::reportPeriods(module, "nobody asks", {});
    scans::reportPeriods(module, "pages and walks", {browse, walk});
    report("  pages meanwhile", static_cast<double>(pages), "", {}, worded("and %zu walks", walks));
    module.finish();
}
