// "Debug_Monitor" takes the connections and hands each to a client, one of three threads that wait
// for one. A client asks for the login, then reads a line, runs the command and reads the next.
//
// A connection is named by the number of its client.

#include <Platform/Console.h>

#include "ConsoleInput.h"
#include "ConsoleSession.h"
#include <Platform/Eeprom.h>
#include <Platform/Log.h>
#include <Platform/Rtos.h>
#include <Platform/Service.h>
#include <bsp/Clock.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <optional>
#include <string>

namespace {

constexpr std::uint32_t STACK = 10240;
constexpr std::uint32_t SLICE = 10;
constexpr std::uint32_t PRIORITY = 8;

constexpr int LOGIN_ATTEMPTS = 3;
constexpr std::uint32_t LOGIN_MS = 60'000; ///< for one attempt, however slowly its bytes come
constexpr std::uint32_t IDLE_MS = 600'000;
constexpr std::uint32_t ACCEPT_PAUSE_MS = 100; ///< after a connection that could not be taken

Service console({.name = "Maintenance console",
                 .type = Socket::Stream,
                 .port = 2323,
                 .setting = "telnet-port",
                 .how = "telnet"});

struct Client {
    const char* thread;
    Socket socket;
    ConsoleInput input;
    RtosSemaphore* connected = nullptr; ///< given when a connection waits for the thread
    bool busy = false;
    std::optional<std::chrono::nanoseconds> loginEnds; ///< while nobody has logged in
    std::array<std::uint8_t, 512> received;
    int next = 0; ///< the first byte that was not looked at yet
    int end = 0;
};
std::array<Client, 3> clients{{{"DBG_Client_0"}, {"DBG_Client_1"}, {"DBG_Client_2"}}};

struct Extension {
    DebugCallBack command;
    DebugHelpCallBack help;
    bool operator==(const Extension&) const = default;
};
std::array<Extension, 15> extensions;
std::size_t extensionCount = 0;

// --- the connection ------------------------------------------------------------------------------

/// Sends bytes as they are; a peer that does not take them loses the connection.
void sendBytes(Client& client, const void* data, std::size_t length) {
    if (client.socket.isopen() && !client.socket.sendall(data, length))
        client.socket.close();
}

/// Sends text as telnet wants it: lines end in carriage return and line feed, a byte that begins a
/// command is doubled, and control characters do not reach the user's terminal.
void sendText(Client& client, const char* text) {
    std::string bytes;
    for (; *text; ++text) {
        const auto character = static_cast<unsigned char>(*text);
        if (character == '\n')
            bytes += '\r';
        else if (character == 0xFF)
            bytes += *text;
        bytes += character >= ' ' || character == '\n' || character == '\t' ? *text : '?';
    }
    sendBytes(client, bytes.data(), bytes.size());
}

bool receive(Client& client) {
    using namespace std::chrono;
    client.next = client.end = 0;
    if (client.loginEnds) {
        const milliseconds left = ceil<milliseconds>(*client.loginEnds - bsp::now());
        if (left <= 0ms)
            return false;
        client.socket.setReceiveTimeout(static_cast<std::uint32_t>(left.count()));
    }
    client.end = client.socket.recv(client.received.data(), client.received.size());
    return client.end > 0;
}

/// The next line, or null when the connection has ended or nothing came for too long.
char* readLine(Client& client) {
    while (client.next < client.end || receive(client)) {
        switch (client.input.take(client.received[static_cast<std::size_t>(client.next++)])) {
        case ConsoleInput::Got::Nothing:
            break;
        case ConsoleInput::Got::Request:
            sendBytes(client, client.input.answer().data(), client.input.answer().size());
            break;
        case ConsoleInput::Got::TooLong:
            sendText(client, "The line is too long and was left out.\n");
            client.input.text()[0] = '\0';
            return client.input.text();
        case ConsoleInput::Got::Line:
            return client.input.text();
        }
    }
    return nullptr;
}

// --- the session ---------------------------------------------------------------------------------

/// People do not type faster when the module's time does.
std::uint32_t forPeople(std::uint32_t ms) {
    return static_cast<std::uint32_t>(ms * bsp::timeSpeed());
}

bool logIn(int connection) {
    Client& client = clients[static_cast<std::size_t>(connection)];
    for (int attempt = 0; attempt < LOGIN_ATTEMPTS; ++attempt) {
        client.loginEnds = bsp::now() + std::chrono::milliseconds(forPeople(LOGIN_MS));
        const char* answer = consoleAsk(connection, "User: ");
        if (!answer)
            return false;
        const std::string user = answer;
        char* password = consoleAskSecret(connection, "Password: ");
        if (!password)
            return false;
        const bool right = checkLogin(user.c_str(), password);
        explicit_bzero(password, std::strlen(password));
        if (right) {
            client.loginEnds.reset();
            return true;
        }
        DbgAddReply(connection, "User or password is wrong.");
    }
    return false;
}

void runExtensions(int connection, char* const* arguments) {
    bool handled = false;
    for (std::size_t i = 0; i < extensionCount; ++i)
        handled |= extensions[i].command(connection, arguments);
    if (!handled)
        DbgAddReply(connection, "There is no command \"%s\"; \"help\" lists them.", arguments[0]);
}

void help(int connection, char* const* arguments) {
    helpConsoleCommands(consoleCommands(), connection);
    DbgAddReply(connection, "%-24s%s", "help [all]", "these commands, or those of every subsystem");
    for (std::size_t i = 0; i < extensionCount; ++i)
        extensions[i].help(connection, arguments);
}

void execute(int connection, char* line) {
    static char none[] = "";
    std::array<char*, ConsoleInput::LONGEST_LINE / 2 + 2> arguments;
    arguments.fill(none);
    int count = 0;
    char* rest = nullptr;
    for (char* word = strtok_r(line, " ", &rest); word; word = strtok_r(nullptr, " ", &rest))
        arguments[static_cast<std::size_t>(count++)] = word;
    if (count == 0)
        return;
    if (std::strcmp(arguments[0], "help") == 0)
        help(connection, arguments.data());
    else if (!runConsoleCommand(consoleCommands(), connection, arguments.data()))
        runExtensions(connection, arguments.data());
}

void serve(int connection) {
    Client& client = clients[static_cast<std::size_t>(connection)];
    DbgAddReply(connection, "QKRM maintenance console");
    if (!logIn(connection))
        return;
    client.socket.setReceiveTimeout(forPeople(IDLE_MS));
    DbgAddReply(connection, "\"help\" lists the commands.");
    while (char* line = consoleAsk(connection, "> "))
        execute(connection, line);
}

void clientTask(std::uintptr_t connection) {
    Client& client = clients[connection];
    for (;;) {
        RTOS_GetSem(client.connected);
        serve(static_cast<int>(connection));
        client.socket.close();
        client.input.reset();
        client.received.fill(0);
        client.next = client.end = 0;
        client.busy = false;
    }
}

// --- taking connections --------------------------------------------------------------------------

/// Takes the next connection when there is one.
void takeConnection(Socket& listener) {
    const auto client = std::find_if(clients.begin(), clients.end(),
                                     [](const Client& candidate) { return !candidate.busy; });
    Socket refused;
    SocketAddress peer;
    if (!listener.accept(client != clients.end() ? client->socket : refused, peer)) {
        if (errno != EAGAIN)
            RTOS_Sleep(ACCEPT_PAUSE_MS);
    } else if (client != clients.end()) {
        client->busy = true;
        RTOS_PutSem(client->connected);
    } else {
        constexpr char REASON[] = "All connections of the console are in use.\r\n";
        refused.send(REASON, sizeof REASON - 1);
    }
}

void monitorTask(std::uintptr_t) {
    static std::array<Socket, 2> listeners;
    for (std::uint32_t interface = 0; interface < listeners.size(); ++interface)
        SoftAssertion(console.listen(listeners[interface], interface));
    for (;;) {
        awaitSockets(std::array<const Socket*, 2>{&listeners[0], &listeners[1]}, RTOS_FOREVER);
        for (Socket& listener : listeners)
            takeConnection(listener);
    }
}

} // namespace

char* consoleAsk(int connection, const char* question) {
    Client& client = clients[static_cast<std::size_t>(connection)];
    sendText(client, question);
    return readLine(client);
}

char* consoleAskSecret(int connection, const char* question) {
    Client& client = clients[static_cast<std::size_t>(connection)];
    const auto hide = client.input.hideTyping();
    sendBytes(client, hide.data(), hide.size());
    char* secret = consoleAsk(connection, question);
    const auto show = client.input.showTyping();
    sendBytes(client, show.data(), show.size());
    sendText(client, "\n");
    return secret;
}

void consoleClose(int connection) {
    clients[static_cast<std::size_t>(connection)].socket.close();
}

void RegisterDebugCallBack(DebugCallBack command, DebugHelpCallBack help) {
    const Extension extension{command, help};
    const auto end = extensions.begin() + extensionCount;
    if (std::find(extensions.begin(), end, extension) != end ||
        !SoftAssertion(extensionCount < extensions.size()))
        return;
    extensions[extensionCount++] = extension;
    static char none[] = "";
    command(INTRODUCTION, std::array{none, none}.data());
}

// Weak, because a test of commands takes the replies itself.
[[gnu::weak]] void DbgAddReply(int connection, const char* format, ...) {
    if (connection < 0 || static_cast<std::size_t>(connection) >= clients.size())
        return;
    char line[1024];
    va_list arguments;
    va_start(arguments, format);
    const int length = std::vsnprintf(line, sizeof line - 1, format, arguments);
    va_end(arguments);
    if (length < 0)
        return;
    // Whether or not the text brings its line end, there is one.
    const std::size_t end = std::strlen(line);
    if (end == 0 || line[end - 1] != '\n')
        std::strcpy(line + end, "\n");
    sendText(clients[static_cast<std::size_t>(connection)], line);
}

void startConsole() {
    introduceCommands(consoleCommands());
    for (std::uintptr_t i = 0; i < clients.size(); ++i) {
        clients[i].connected = RTOS_CreateSemaphore(clients[i].thread, 0);
        RTOS_CreateThread(clientTask, i, clients[i].thread, STACK, SLICE, PRIORITY);
    }
    RTOS_CreateThread(monitorTask, 0, "Debug_Monitor", STACK, SLICE, PRIORITY);
}
