// HTTP by libmicrohttpd, which has no threads here: one firmware thread waits for the library's
// descriptors and lets it work. The library never waits for a peer, so a slow one delays nobody,
// and it holds each connection's header to a fixed size.

#include <WebMonitor/WebMonitor.h>

#include "monitor/Restart.h"
#include "server/Login.h"
#include "site/Page.h"
#include "site/Site.h"
#include <Platform/Rtos.h>
#include <Platform/Service.h>
#include <bsp/Clock.h>
#include <bsp/Descriptor.h>
#include <bsp/Guard.h>
#include <bsp/Processor.h>

#include <algorithm>
#include <cstring>
#include <list>
#include <microhttpd.h>
#include <poll.h>
#include <sys/socket.h>
#include <utility>

namespace web {
namespace {

Service pages({.name = "Web pages",
               .type = Socket::Stream,
               .port = 8088,
               .setting = "web-port",
               .scheme = "http"});

constexpr char REALM[] = "WS Realm";
constexpr unsigned CONNECTIONS = 100;                ///< at each interface
constexpr unsigned OF_ONE_ADDRESS = CONNECTIONS / 2; ///< so that nobody keeps all the others out
constexpr unsigned IDLE_SECONDS = 30;
/// In which a connection brings its next request, however slowly its bytes come.
constexpr std::chrono::seconds REQUEST_TIME{60};

std::string_view header(MHD_Connection* connection, const char* name) {
    const char* value = MHD_lookup_connection_value(connection, MHD_HEADER_KIND, name);
    return value ? value : "";
}

MHD_Result send(MHD_Connection* connection, Response response) {
    MHD_Response* reply = MHD_create_response_from_buffer(
        response.body.size(), response.body.data(), MHD_RESPMEM_MUST_COPY);
    if (!reply)
        return MHD_NO;
    for (const auto& [name, value] : response.headers)
        MHD_add_response_header(reply, name, value.c_str());
    MHD_add_response_header(reply, "Set-Cookie", COOKIE_TEXT);
    const MHD_Result result =
        response.status == Status::Unauthorized
            ? MHD_queue_basic_auth_fail_response(connection, REALM, reply)
            : MHD_queue_response(connection, static_cast<unsigned>(response.status), reply);
    MHD_destroy_response(reply);
    return result;
}

class Server {
public:
    Server() {
        for (std::uint32_t interface = 0; interface < _daemons.size(); ++interface)
            listen(interface);
    }

    [[noreturn]] void run() {
        for (;;) {
            processor::awaitDescriptors(_descriptors, POLLIN, timeToWait());
            closeOverdue();
            for (MHD_Daemon* daemon : _daemons)
                work(daemon);
        }
    }

private:
    using Time = std::chrono::nanoseconds;
    struct Caller {
        int descriptor;
        Time requestDue; ///< never while it gets an answer
    };
    static Time dueFromNow() {
        return bsp::now() + duration_cast<Time>(REQUEST_TIME * bsp::timeSpeed());
    }

    static void follow(void* server, MHD_Connection* connection, void** caller,
                       MHD_ConnectionNotificationCode what) {
        std::list<Caller>& callers = static_cast<Server*>(server)->_callers;
        if (what == MHD_CONNECTION_NOTIFY_STARTED)
            *caller = &callers.emplace_back(
                MHD_get_connection_info(connection, MHD_CONNECTION_INFO_CONNECTION_FD)->connect_fd,
                dueFromNow());
        else
            callers.remove_if([&](const Caller& one) { return &one == *caller; });
    }
    static Caller& callerOf(MHD_Connection* connection) {
        return *static_cast<Caller*>(
            MHD_get_connection_info(connection, MHD_CONNECTION_INFO_SOCKET_CONTEXT)
                ->socket_context);
    }
    /// The library closes them when it sees the end.
    void closeOverdue() const {
        for (const Caller& caller : _callers)
            if (caller.requestDue < bsp::now())
                shutdown(caller.descriptor, SHUT_RDWR);
    }

    static unsigned connectionsOf(MHD_Daemon* daemon) {
        return MHD_get_daemon_info(daemon, MHD_DAEMON_INFO_CURRENT_CONNECTIONS)->num_connections;
    }

    /// A server that was full listens again only in the run after the one that makes room.
    static void work(MHD_Daemon* daemon) {
        const unsigned before = connectionsOf(daemon);
        MHD_run(daemon);
        if (connectionsOf(daemon) < before)
            MHD_run(daemon);
    }

    void listen(std::uint32_t interface) {
        pages.listen(_sockets[interface], interface);
        MHD_Daemon* daemon =
            MHD_start_daemon(MHD_USE_EPOLL, 0, nullptr, nullptr, receive, this,          //
                             MHD_OPTION_LISTEN_SOCKET, _sockets[interface].descriptor(), //
                             MHD_OPTION_CONNECTION_LIMIT, CONNECTIONS,                   //
                             MHD_OPTION_PER_IP_CONNECTION_LIMIT, OF_ONE_ADDRESS,         //
                             MHD_OPTION_CONNECTION_TIMEOUT, IDLE_SECONDS,                //
                             MHD_OPTION_NOTIFY_CONNECTION, follow, this,                 //
                             MHD_OPTION_NOTIFY_COMPLETED, forget, nullptr, MHD_OPTION_END);
        if (!daemon)
            bsp::endForMistake("The web server cannot start");
        _daemons[interface] = daemon;
        _descriptors[interface] = MHD_get_daemon_info(daemon, MHD_DAEMON_INFO_EPOLL_FD)->epoll_fd;
    }

    /// Milliseconds until the library has work that no descriptor announces.
    std::int32_t timeToWait() const {
        MHD_UNSIGNED_LONG_LONG shortest = IDLE_SECONDS * 1000;
        for (MHD_Daemon* daemon : _daemons)
            if (MHD_UNSIGNED_LONG_LONG ms; MHD_get_timeout(daemon, &ms) == MHD_YES)
                shortest = std::min(shortest, ms);
        return static_cast<std::int32_t>(shortest);
    }

    bool isLoggedIn(MHD_Connection* connection) {
        char* password = nullptr;
        char* name = MHD_basic_auth_get_username_password(connection, &password);
        const bool accepted = name && password && _login.accepts(name, password);
        if (password)
            explicit_bzero(password, std::strlen(password));
        MHD_free(password);
        MHD_free(name);
        return accepted;
    }

    /// Is called for the header of a request, for each piece of its body, and at its end. `kept`
    /// is the body so far: enough of it to tell that it is too long.
    static MHD_Result receive(void* server, MHD_Connection* connection, const char* path,
                              const char* method, const char*, const char* piece,
                              std::size_t* pieceSize, void** kept) {
        processor::poll();
        if (!*kept) {
            *kept = new std::string;
            return MHD_YES;
        }
        std::string& body = *static_cast<std::string*>(*kept);
        if (const std::size_t size = std::exchange(*pieceSize, 0); size > 0) {
            body.append(piece, std::min(size, LONGEST_FORM + 1 - body.size()));
            return MHD_YES;
        }
        callerOf(connection).requestDue = Time::max();
        return send(connection,
                    answer({.method = method,
                            .path = path,
                            .loggedIn = static_cast<Server*>(server)->isLoggedIn(connection),
                            .host = header(connection, "Host"),
                            .origin = header(connection, "Origin"),
                            .referer = header(connection, "Referer"),
                            .fetchSite = header(connection, "Sec-Fetch-Site"),
                            .userAgent = header(connection, "User-Agent"),
                            .contentType = header(connection, "Content-Type"),
                            .hasCookie = MHD_lookup_connection_value(connection, MHD_COOKIE_KIND,
                                                                     COOKIE) != nullptr,
                            .body = body}));
    }

    static void forget(void*, MHD_Connection* connection, void** kept, MHD_RequestTerminationCode) {
        callerOf(connection).requestDue = dueFromNow();
        delete static_cast<std::string*>(std::exchange(*kept, nullptr));
    }

    Login _login;
    std::array<Socket, 2> _sockets;
    std::array<MHD_Daemon*, 2> _daemons;
    std::array<int, 2> _descriptors;
    std::list<Caller> _callers;
};

Server* server; ///< lives as long as the program

} // namespace

void startWebServer() {
    // Below everything that serves the plant.
    constexpr std::uint32_t STACK = 16000, TIME_SLICE = 10, PRIORITY = 12;
    if (!GetWebServerState())
        return pages.stayClosed("disabled on the restart page; a factory start brings them back");
    requireKnownKeys();
    server = new Server;
    RTOS_CreateThread([](std::uintptr_t) { server->run(); }, 0, "Web Server", STACK, TIME_SLICE,
                      PRIORITY);
}

} // namespace web
