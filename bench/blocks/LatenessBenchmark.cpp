// How late blocks start in the whole module: alone, and beside logins, a ladder program of 60,000
// words and a host that asks as fast as it can.

#include <RunningModule.h>
#include <tools/ladder/source/Link.h>

#include <arpa/inet.h>
#include <bit>
#include <cstdlib>
#include <fstream>

namespace {

constexpr int RUNGS = 9990; ///< of six words
constexpr int BOOLS = 5000;

void runLongProgram(const RunningModule& module) {
    const std::string path = module.directory + "/long.ladder";
    std::ofstream file(path);
    file << "project LONG\n";
    for (int rung = 0; rung < RUNGS; ++rung)
        file << "LDM " << rung * 7 % BOOLS << "\nANDNM " << rung * 11 % BOOLS << "\nSTM "
             << rung % BOOLS << '\n';
    file << "_END" << std::endl;
    const std::string tool = QKRM_LADDER " --module=" + module.address;
    const std::string line = tool + " download " + path + " && " + tool + " run";
    if (std::system(("(" + line + ") >/dev/null").c_str()) != 0)
        std::_Exit(EXIT_FAILURE);
}

} // namespace

int main() {
    const RunningModule module;
    module.reportLateness("alone", {});
    module.reportLateness("two logins a second", {module.logins()});
    runLongProgram(module);
    module.reportLateness("60,000 words of ladder", {});

    host::Link link(std::bit_cast<HostAddress>(inet_addr(module.address.c_str())));
    const auto request = [&] { link.ask(ladder::SERVICE_CHECK_FUNCTIONALITY); };
    module.reportLateness("ladder, requests and logins", {request, module.logins()});
    module.finish();
}
