// The command line of the tools: options, then a command from a table with its arguments.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>

namespace tools {

using Arguments = std::span<char* const>;

/// Why something cannot be done, for the person.
struct Failure : std::runtime_error {
    using std::runtime_error::runtime_error;
};

template <typename Action>
struct Command {
    std::string_view name;
    const char* arguments;
    std::size_t least, most; ///< number of arguments
    Action* run;
    const char* help; ///< may have several lines
};

template <typename Action, std::size_t Count>
void printCommands(const Command<Action> (&commands)[Count]) {
    for (const Command<Action>& command : commands) {
        std::printf("  %s%s%s\n      ", command.name.data(), *command.arguments ? " " : "",
                    command.arguments);
        for (const char* letter = command.help; *letter; ++letter)
            std::printf(*letter == '\n' ? "\n      " : "%c", *letter);
        std::printf("\n");
    }
}

/// The command that the first argument names, with the arguments behind it left. Null when the
/// person asks for help.
template <typename Action, std::size_t Count>
const Command<Action>* takeCommand(const Command<Action> (&commands)[Count], Arguments& arguments,
                                   const std::string& tool) {
    const std::string name = arguments.empty() ? "help" : arguments[0];
    if (name == "help" || name == "--help" || name == "-h")
        return nullptr;
    for (const Command<Action>& command : commands) {
        if (name != command.name)
            continue;
        arguments = arguments.subspan(1);
        if (arguments.size() < command.least || arguments.size() > command.most)
            throw Failure("usage: " + name + " " + command.arguments);
        return &command;
    }
    throw Failure("there is no command \"" + name + "\"; \"" + tool + " help\" lists them");
}

/// The life of a tool: does what the arguments say, or tells why it cannot be done.
inline int run(const char* tool, void (*execute)(Arguments arguments), int count, char** values) {
    try {
        execute({values + 1, static_cast<std::size_t>(count - 1)});
        return EXIT_SUCCESS;
    } catch (const Failure& failure) {
        std::fprintf(stderr, "%s: %s\n", tool, failure.what());
        return EXIT_FAILURE;
    }
}

} // namespace tools
