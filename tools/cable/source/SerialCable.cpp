#include "SerialCable.h"

#include <tools/CommandLine.h>

#include <fcntl.h>
#include <sys/file.h>
#include <termios.h>
#include <unistd.h>

namespace {

using namespace std::chrono;

constexpr duration<double> BYTE_TIME = 11.0s / 115200;
constexpr std::size_t BURST = 256; ///< bytes that are carried together
/// Nothing tells when a module opens its end.
constexpr milliseconds LOOK_AGAIN = 10ms;

/// Answers the master of a new terminal, to which the link leads. When this program is gone, the
/// system gives the terminal's own name to others, and modules that still look for their cable
/// would speak on a stranger's line. So the link leads through this process, and without it to
/// nothing.
int makeTerminal(const std::filesystem::path& link) {
    const int master = posix_openpt(O_RDWR | O_NOCTTY | O_NONBLOCK);
    termios raw;
    if (master < 0 || unlockpt(master) != 0 || tcgetattr(master, &raw) != 0)
        tools::failBy("no pseudo-terminal is to be had");
    cfmakeraw(&raw); // or it would echo
    tcsetattr(master, TCSANOW, &raw);
    close(open(ptsname(master), O_RDWR | O_NOCTTY)); // only then it tells that it is closed
    const int place = open(ptsname(master), O_PATH); // which does not open it
    const std::string way = "/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(place);
    unlink(link.c_str());
    if (symlink(way.c_str(), link.c_str()) != 0)
        tools::failBy(link);
    return master;
}

short eventsOf(int master) {
    pollfd state{master, POLLIN, 0};
    poll(&state, 1, 0);
    return state.revents;
}

} // namespace

SerialCable::SerialCable(const std::filesystem::path& directory, double factor)
    : _directory(directory), _byteTime(duration_cast<Clock::duration>(BYTE_TIME / factor)) {
    std::error_code ignored;
    create_directories(directory, ignored);
    _lock = open(directory.c_str(), O_RDONLY | O_DIRECTORY);
    if (_lock < 0)
        tools::failBy(directory);
    if (flock(_lock, LOCK_EX | LOCK_NB) != 0)
        throw tools::Failure(directory.string() + ": a cable lies there already");
    for (const char* name : ENDS)
        if (const auto found = symlink_status(directory / name);
            exists(found) && !is_symlink(found))
            throw tools::Failure((directory / name).string() + " is in the way");
    unlink((directory / CUT).c_str());
    for (std::size_t end = 0; end < _ends.size(); ++end)
        _ends[end].master = makeTerminal(directory / ENDS[end]);
}

SerialCable::~SerialCable() {
    // A later process can have this one's number.
    for (std::size_t end = 0; end < _ends.size(); ++end) {
        unlink((_directory / ENDS[end]).c_str());
        close(_ends[end].master);
    }
    close(_lock);
}

void SerialCable::carry() {
    const Clock::time_point now = Clock::now();
    nanoseconds wait = LOOK_AGAIN;
    std::array<pollfd, 2> awaited;
    for (std::size_t end = 0; end < _ends.size(); ++end) {
        const bool busy = _ends[end].freeAt > now;
        if (busy)
            wait = std::min(wait, _ends[end].freeAt - now);
        const bool closedAndEmpty = eventsOf(_ends[end].master) == POLLHUP;
        awaited[end] = {busy || closedAndEmpty ? -1 : _ends[end].master, POLLIN, 0};
    }
    const timespec limit{0, wait.count()};
    ppoll(awaited.data(), awaited.size(), &limit, nullptr);
    for (std::size_t end = 0; end < _ends.size(); ++end)
        if (awaited[end].revents & POLLIN)
            pass(_ends[end], _ends[1 - end]);
}

/// What nobody receives is lost, as on a wire.
void SerialCable::pass(End& from, const End& to) {
    std::array<char, BURST> bytes;
    const ssize_t count = read(from.master, bytes.data(), bytes.size());
    if (count <= 0)
        return;
    // Time that this program has lost is made up for, or the sender's bytes would pile up.
    from.freeAt = std::max(from.freeAt, Clock::now() - LOOK_AGAIN) + count * _byteTime;
    const bool cut = access((_directory / CUT).c_str(), F_OK) == 0;
    if (!cut && !(eventsOf(to.master) & POLLHUP))
        std::ignore = write(to.master, bytes.data(), static_cast<std::size_t>(count));
}
