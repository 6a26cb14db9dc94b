#include "LoginNotice.h"

#include <Platform/Provisioning.h>
#include <bsp/Output.h>
#include <bsp/Settings.h>

#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

namespace {

/// The terminal that the module was started from, also when its output goes elsewhere; null when
/// there is none or it is stopped.
std::FILE* openTerminal() {
    bsp::finishOutput(); // which comes before
    const int output = bsp::outputFile();
    pollfd terminal{isatty(output) ? dup(output) : open("/dev/tty", O_WRONLY | O_CLOEXEC), POLLOUT,
                    0};
    if (poll(&terminal, 1, 0) > 0 && terminal.revents == POLLOUT)
        return fdopen(terminal.fd, "w");
    if (terminal.fd >= 0)
        close(terminal.fd);
    return nullptr;
}

} // namespace

void showLogin() {
    const bool isNew = needsNewLogin();
    std::FILE* terminal = isNew ? openTerminal() : nullptr;
    if (isNew && !terminal) {
        std::printf("%-20s none yet. Set %s, or start the module once at a terminal: it then makes "
                    "up a password and shows it there.\n",
                    "Login", passwordVariable().c_str());
        return;
    }
    NewLogin login;
    if (provideLogin(login))
        std::fprintf(terminal, "%-20s user %s, password %s at %s (shown only this once)\n", "Login",
                     login.user, login.password, settings::interfaceA.text().c_str());
    explicit_bzero(&login, sizeof login);
    if (terminal)
        std::fclose(terminal);
}
