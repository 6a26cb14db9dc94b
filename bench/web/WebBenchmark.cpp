// How long a browser waits for the pages that ask no supply and no FTP server, also beside requests
// that never end, and what pages in a row do to the periods of blocks and ladder.

#include <1131/LadderHW.h>
#include <bsp/Processor.h>

#include <Measure.h>
#include <RunningModule.h>
#include <arpa/inet.h>
#include <cstdio>
#include <cstdlib>
#include <thread>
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
    const sockaddr_in server{AF_INET, htons(PORT), {inet_addr(module.address.c_str())}};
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

void reportPeriods(const RunningModule& module, const char* what, const RunningModule::Load& load) {
    std::vector<double> scans;
    const auto noteScan = [&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        const processor::Visitor visitor("Benchmark", 16);
        scans.push_back(ladderGetActualMacrocyle());
    };
    module.reportLateness(what, {load, noteScan});
    std::printf("%-28s a scan of the ladder takes %.0f ms, the longest seen %.0f ms\n", "",
                median(scans), std::ranges::max(scans));
}

} // namespace

int main() {
    const RunningModule module;
    const std::string tool = QKRM_HOST " --module=" + module.address;
    const std::string program = "printf 'project WEB\\nLDM 0\\nSTM 1\\n_END\\n' | ";
    if (std::system((program + tool + " download - && " + tool + " run").c_str()) != 0)
        std::printf("The ladder program does not run: its period is not measured.\n");

    std::printf("%-28s %.0f us\n", "the first login",
                medianMicroseconds(1, [&] { fetch(module, "index"); }));
    reportPages(module, "after it");
    for (int i = 0; i < 16; ++i)
        sendTo(module, "GET /index.html HTTP/1.1\r\nHo");
    reportPages(module, "beside 16 half requests");

    reportPeriods(module, "no pages", [] { usleep(100'000); });
    reportPeriods(module, "pages in a row", [&] {
        for (const char* page : PAGES)
            fetch(module, page);
    });
    module.finish();
}
