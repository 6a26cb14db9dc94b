// The command line of the tools: options, then a command from a table with its arguments.
//
// What a person may expect of every tool is here: help and version at once, one line for an error,
// and a failing exit code when something was not done, or its output was lost.
#pragma once

#include <bsp/StandardFiles.h>
#include <bsp/Text.h>
#include <bsp/Version.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <poll.h>
#include <span>
#include <string>
#include <string_view>
#include <thread>

namespace tools {

using Arguments = std::span<char* const>;

/// Why something cannot be done, for the person.
struct Failure : std::exception {
    explicit Failure(std::string reason) : text(std::move(reason)) {}
    const char* what() const noexcept override { return text.c_str(); }

    std::string text;
    int status = EXIT_FAILURE; ///< the tool's exit code
};

/// Fails with the system's reason for what the last call could not do.
[[noreturn]] inline void failBy(const std::string& what) {
    throw Failure(what + ": " + std::strerror(errno));
}

/// Does some work whose failure begins with what it was about.
template <typename Work>
auto about(const std::string& subject, Work work) {
    try {
        return work();
    } catch (Failure& failure) {
        failure.text.insert(0, subject + ": ");
        throw;
    }
}

inline std::string toolName() {
    return program_invocation_short_name;
}

/// Tells of something that the person may not have meant; the work goes on.
inline void warn(const std::string& text) {
    std::fprintf(stderr, "%s: warning: %s\n", toolName().c_str(), text.c_str());
}

/// Hands on what has been printed.
inline void flush() {
    if (std::fflush(stdout) != 0 || std::ferror(stdout))
        failBy("the output is lost");
}

inline volatile std::sig_atomic_t heldSignals = 0;
/// From now on Ctrl-C and a closed pipe no longer end the tool in the middle of its work.
inline void holdSignals() {
    for (const int signal : {SIGINT, SIGTERM, SIGHUP, SIGPIPE})
        std::signal(signal, [](int) { heldSignals = 1; });
}
/// Whether the person has asked for the end since.
inline bool isInterrupted() {
    return heldSignals != 0;
}

/// For commands that go on until Ctrl-C: shows what has been printed and waits. False once the
/// person has pressed it.
inline bool pause(std::chrono::milliseconds time) {
    flush();
    holdSignals();
    if (!isInterrupted())
        poll(nullptr, 0, static_cast<int>(time.count())); // a signal ends this wait
    return !isInterrupted();
}

/// Written as --name=VALUE before the command.
struct Option {
    std::string name;  ///< with its dashes
    const char* value; ///< what it stands for
    std::string given; ///< empty without the option
};

inline constexpr std::size_t ANY = 1000; ///< number of arguments

template <typename Action>
struct Command {
    std::string_view name;
    const char* arguments;
    std::size_t least, most; ///< number of arguments
    Action* run;
    const char* help; ///< a paragraph
};

template <typename Action, std::size_t Count>
void printCommands(const Command<Action> (&commands)[Count]) {
    for (const Command<Action>& command : commands)
        std::printf("  %s%s%s\n%s", command.name.data(), *command.arguments ? " " : "",
                    command.arguments, bsp::paragraph(command.help, 6).c_str());
}

/// Takes the options that come before the command, and refuses all others.
inline void takeOptions(std::span<Option> options, Arguments& arguments) {
    std::size_t taken = 0;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        const std::string argument = arguments[i];
        if (!argument.starts_with("--"))
            continue;
        const std::string name = argument.substr(0, argument.find('='));
        const auto option = std::ranges::find(options, name, &Option::name);
        if (option == options.end())
            throw Failure("there is no option " + name + "; \"" + toolName() +
                          " --help\" lists them");
        if (i != taken++ || argument.size() <= name.size() + 1)
            throw Failure("write it so: " + toolName() + " " + name + "=" + option->value +
                          " COMMAND ...");
        option->given = argument.substr(name.size() + 1);
    }
    arguments = arguments.subspan(taken);
}

/// The command that the first argument names, with the arguments behind it left.
template <typename Action, std::size_t Count>
const Command<Action>& takeCommand(const Command<Action> (&commands)[Count], Arguments& arguments) {
    const std::string name = arguments.empty() ? "" : arguments[0];
    const auto* command = std::ranges::find(commands, name, &Command<Action>::name);
    if (command == std::end(commands))
        throw Failure("there is no command \"" + name + "\"; \"" + toolName() +
                      " --help\" lists them");
    arguments = arguments.subspan(1);
    if (arguments.size() < command->least || arguments.size() > command->most)
        throw Failure("usage: " + name + " " + command->arguments);
    return *command;
}

/// The life of a tool: does what the arguments say, or tells why it cannot be done.
inline int run(void (*execute)(Arguments arguments), void (*printHelp)(), int count,
               char** values) {
    bsp::openMissingStandardFiles();
    const Arguments arguments(values + 1, static_cast<std::size_t>(count - 1));
    const auto has = [&](std::string_view word) {
        return std::ranges::find(arguments, word) != arguments.end();
    };
    try {
        if (arguments.empty() || arguments[0] == std::string_view("help") || has("--help") ||
            has("-h"))
            printHelp();
        else if (has("--version"))
            std::printf("%s, %s\n", toolName().c_str(), FIRMWARE_VERSION);
        else
            execute(arguments);
        flush();
        return EXIT_SUCCESS;
    } catch (const Failure& failure) {
        std::fprintf(stderr, "%s: %s\n", toolName().c_str(), failure.what());
        return failure.status;
    }
}

} // namespace tools
