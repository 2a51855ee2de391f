/*
 * Offers TCP and UDP over non-blocking system sockets and leaves the waiting to `poll`. A `Socket`
 * holds one descriptor, or -1 for none, and moving hands it over. Sending and receiving return at
 * once if the system can't take or give data; callers then use `waitToSend` or `waitToReceive`,
 * which a `WakeUp` can interrupt from another thread. Connecting resolves the host, prefers IPv4
 * and tries one address after the other. Failures to connect or send throw, while `receive`
 * reports them in its result.
 */
#include "engine/net/socket.h"

#include "engine/core/error.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <net/if_arp.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstring>
#include <fstream>
#include <future>
#include <memory>
#include <thread>
#include <utility>

namespace engine {

using Steady = std::chrono::steady_clock;
// Converts to the clock's unit before adding, because a float can't hold the time since the machine's start precisely.
static Steady::time_point after(float seconds) {
    return Steady::now() + std::chrono::duration_cast<Steady::duration>(std::chrono::duration<float>(seconds));
}
// Returns 0 once the time has passed, because sockets wait indefinitely for a negative time.
static float until(Steady::time_point end) {
    return std::max(0.0f, std::chrono::duration<float>(end - Steady::now()).count());
}

// Leaves -1 behind, so that the other object no longer closes the descriptor.
Socket::Socket(Socket&& other) noexcept : number(std::exchange(other.number, -1)) {}
Socket& Socket::operator=(Socket&& other) noexcept {
    // Without this check, assigning a socket to itself would close it.
    if (this != &other) {
        close();
        number = std::exchange(other.number, -1);
    }
    return *this;
}
void Socket::close() {
    // Forgets the number before closing. A second call does nothing, instead of closing a
    // descriptor that the system may have given to something else since.
    if (number >= 0) ::close(std::exchange(number, -1));
}
// Ends the traffic but keeps the descriptor, so a thread that waits for this connection wakes up
// and the number can't be reused under it.
void Socket::shutDown() const {
    if (number >= 0) ::shutdown(number, SHUT_RDWR);
}

// Asks the system, so it also finds the port chosen for a socket that was bound to port 0. Returns
// 0 on failure.
int Socket::port() const {
    sockaddr_storage address{};
    socklen_t size = sizeof address;
    if (::getsockname(number, reinterpret_cast<sockaddr*>(&address), &size) != 0) return 0;
    return ntohs(address.ss_family == AF_INET6 ? reinterpret_cast<sockaddr_in6&>(address).sin6_port
                                               : reinterpret_cast<sockaddr_in&>(address).sin_port);
}

// The numeric flags avoid a name lookup, which could block. Empty if there is no other end.
std::string Socket::peer() const {
    sockaddr_storage address{};
    socklen_t size = sizeof address;
    char host[NI_MAXHOST], service[NI_MAXSERV];
    if (::getpeername(number, reinterpret_cast<sockaddr*>(&address), &size) != 0 ||
        ::getnameinfo(reinterpret_cast<sockaddr*>(&address), size, host, sizeof host, service, sizeof service,
                      NI_NUMERICHOST | NI_NUMERICSERV) != 0)
        return {};
    return std::string(host) + ":" + service;
}

// A counter in the kernel that is readable while it isn't 0. A ring before the wait begins is
// therefore not lost, and several rings before `clear` count as one. Non-blocking, so that `clear`
// returns even if nothing has rung.
WakeUp::WakeUp() : number(::eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC)) {
    if (number < 0) throw SocketError("no more sockets: {0}", std::strerror(errno));
}
WakeUp::~WakeUp() { ::close(number); }
void WakeUp::ring() const { ::eventfd_write(number, 1); }
void WakeUp::clear() const {
    eventfd_t rung;
    ::eventfd_read(number, &rung);
}

// Returns true if the socket is ready, false when the time is over or the wake-up rang, even if
// the socket is ready as well. An error or hang-up also counts as ready; the following call on the
// socket then reports it.
static bool waitFor(int number, short what, float seconds, int wakeUp = -1) {
    auto end = after(seconds);
    for (;;) {
        // Rounds up: 0.4 ms left become 1 ms, while rounding down would end the wait early.
        auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Steady::now()).count();
        // `poll` ignores an entry with a negative descriptor and sets its `revents` to 0, so no
        // special case is needed without a wake-up.
        pollfd wanted[] = {{number, what, 0}, {wakeUp, POLLIN, 0}};
        int ready = ::poll(wanted, 2, seconds < 0 ? -1 : int(std::max<int64_t>(0, left)));
        // After a signal it waits again, but only for the time left until `end`.
        if (ready >= 0 || errno != EINTR) return ready > 0 && !wanted[1].revents;
    }
}
bool Socket::waitToReceive(float seconds) const { return waitFor(number, POLLIN, seconds); }
bool Socket::waitToSend(float seconds) const { return waitFor(number, POLLOUT, seconds); }
bool Socket::waitToReceive(const WakeUp& unless, float seconds) const {
    return waitFor(number, POLLIN, seconds, unless.number);
}
bool Socket::waitToSend(const WakeUp& unless) const { return waitFor(number, POLLOUT, forever, unless.number); }

Socket::Received Socket::receive(std::span<uint8_t> into) const {
    for (;;) {
        ssize_t got = ::recv(number, into.data(), into.size(), 0);
        // The default holds if the type can't be read; an empty read then counts as the end.
        int kind = SOCK_STREAM;
        if (got > 0) return {State::Got, size_t(got), {}};
        if (got == 0) {
            socklen_t size = sizeof kind;
            ::getsockopt(number, SOL_SOCKET, SO_TYPE, &kind, &size);
            // A datagram may be empty, but an empty read from a stream is its end.
            return {kind == SOCK_DGRAM ? State::Got : State::Ended, 0, {}};
        }
        if (errno == EINTR) continue;
        if (errno == EAGAIN || errno == EWOULDBLOCK) return {State::Nothing, 0, {}};
        // The text distinguishes a failure from a regular end, which has none.
        return {State::Ended, 0, std::strerror(errno)};
    }
}

// Moves IPv4 addresses to the front, because a host with both kinds may answer over IPv4 only.
static addrinfo* preferIpv4(addrinfo* all) {
    // Builds two lists by relinking the entries and then joins them, keeping the order within each
    // kind: v6a, v4a, v6b, v4b become v4a, v4b, v6a, v6b. Each entry stays linked, so freeing from
    // the new head reaches them all.
    addrinfo *first = nullptr, *others = nullptr, **endOfFirst = &first, **endOfOthers = &others;
    for (; all; all = all->ai_next) {
        // A reference, so that the assignment below moves the end of the chosen list.
        auto& end = all->ai_family == AF_INET ? endOfFirst : endOfOthers;
        *end = all;
        end = &all->ai_next;
    }
    *endOfOthers = nullptr;
    *endOfFirst = others;
    return first;
}

using Addresses = std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)>;
static Addresses resolve(const std::string& host, int port, int kind, int flags = 0) {
    if (port < 0 || port > 65535) throw Error("there is no port {0}", port);
    addrinfo wanted{};
    wanted.ai_socktype = kind;
    // The port is passed as digits, so no service name has to be looked up.
    wanted.ai_flags = flags | AI_NUMERICSERV;
    addrinfo* found = nullptr;
    int fault = ::getaddrinfo(host.c_str(), std::to_string(port).c_str(), &wanted, &found);
    if (fault) throw SocketError("{0} cannot be found: {1}", host, ::gai_strerror(fault));
    return {preferIpv4(found), ::freeaddrinfo};
}
bool isAddress(const std::string& host) {
    // Large enough for both kinds, since an IPv6 address has 16 bytes and an IPv4 address 4.
    uint8_t parts[sizeof(in6_addr)];
    return ::inet_pton(AF_INET, host.c_str(), parts) == 1 || ::inet_pton(AF_INET6, host.c_str(), parts) == 1;
}
// Looks up a name on a thread of its own, because a lookup can't be cancelled and may take half a minute.
static Addresses resolveInTime(const std::string& host, int port, Steady::time_point end, const std::stop_token& stop) {
    if (isAddress(host)) return resolve(host, port, SOCK_STREAM);
    // Copies the host and the port, because the thread may outlive this call and the caller's
    // string.
    std::packaged_task<Addresses()> lookup([host, port] { return resolve(host, port, SOCK_STREAM); });
    auto found = lookup.get_future();
    // After a timeout the thread finishes alone and its result is freed with the shared state. The
    // future of a `packaged_task` doesn't wait in its destructor, as one from `std::async` would.
    std::thread(std::move(lookup)).detach();
    while (found.wait_for(std::chrono::milliseconds(10)) != std::future_status::ready)
        if (stop.stop_requested() || Steady::now() >= end) throw SocketError("{0} cannot be found in time", host);
    // Also rethrows the error if the lookup failed.
    return found.get();
}
static int open(const addrinfo& at) {
    // Sets both flags on creation, so that a process started by another thread in between can't
    // inherit the descriptor. Returns -1 on failure.
    return ::socket(at.ai_family, at.ai_socktype | SOCK_NONBLOCK | SOCK_CLOEXEC, at.ai_protocol);
}

static int bindTo(const std::string& host, int port, int kind) {
    Addresses at = resolve(host, port, kind, AI_PASSIVE);
    int number = open(*at), on = 1;
    // Lets a restarted program listen again while old connections to the port are still expiring.
    if (kind == SOCK_STREAM) ::setsockopt(number, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    if (::bind(number, at->ai_addr, at->ai_addrlen) == 0 && (kind != SOCK_STREAM || ::listen(number, 16) == 0))
        return number;
    // Read before `close`, which may change `errno`.
    std::string why = std::strerror(errno);
    if (number >= 0) ::close(number);
    throw Error("cannot listen on port {0}: {1}", port, why);
}

static void disableDelay(int number) { // small messages are sent immediately
    int on = 1;
    ::setsockopt(number, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
}

// Ends a connection whose other end hasn't answered for a minute, for example because this device has moved to another
// network. By default the system waits 15 minutes, and indefinitely while nothing is sent.
static void detectLoss(int number) {
    // After 30 s of silence the system sends a probe every 10 s. The user timeout also covers sent
    // data that isn't acknowledged, and it decides when to give up in place of the number of
    // probes.
    int on = 1, idle = 30, interval = 10; // seconds
    unsigned timeout = 60000;             // ms
    ::setsockopt(number, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
    ::setsockopt(number, IPPROTO_TCP, TCP_KEEPIDLE, &idle, sizeof idle);
    ::setsockopt(number, IPPROTO_TCP, TCP_KEEPINTVL, &interval, sizeof interval);
    ::setsockopt(number, IPPROTO_TCP, TCP_USER_TIMEOUT, &timeout, sizeof timeout);
}

// Waits in short steps if `stop` can be requested meanwhile.
static bool waitForConnection(const Socket& socket, Steady::time_point end, const std::stop_token& stop) {
    constexpr float step = 0.05f;
    for (;;) {
        float left = until(end);
        if (socket.waitToSend(stop.stop_possible() ? std::min(left, step) : left)) return true;
        if (left <= 0 || stop.stop_requested()) return false;
    }
}

// One deadline covers the lookup and the attempts at all addresses, so a slow lookup leaves less
// time for connecting.
TcpSocket TcpSocket::connect(const std::string& host, int port, float seconds, std::stop_token stop) {
    auto end = after(seconds);
    Addresses all = resolveInTime(host, port, end, stop);
    // Reported if the loop ends without trying an address, for example after a stop.
    int why = ETIMEDOUT;
    for (addrinfo* at = all.get(); at && !stop.stop_requested(); at = at->ai_next) {
        TcpSocket socket(open(*at));
        if (!socket.isOpen()) continue;
        if (::connect(socket.number, at->ai_addr, at->ai_addrlen) != 0) {
            why = errno;
            if (why != EINPROGRESS) continue;
            // A non-blocking connect normally ends up here. Unless the wait brings another result,
            // the reason is the timeout and not "in progress".
            why = ETIMEDOUT;
            if (!waitForConnection(socket, end, stop)) continue;
            // The socket becomes writable after a failure too; only SO_ERROR tells the outcome,
            // with 0 for a connection.
            socklen_t size = sizeof why;
            ::getsockopt(socket.number, SOL_SOCKET, SO_ERROR, &why, &size);
            if (why) continue;
        }
        disableDelay(socket.number);
        detectLoss(socket.number);
        return socket;
    }
    throw SocketError("no connection to {0}, port {1}: {2}", host, port, std::strerror(why));
}

// May accept only part of the bytes; 0 means that the system's buffer is full. MSG_NOSIGNAL turns
// a closed connection into an error, where otherwise a signal would end the process.
size_t TcpSocket::sendSome(ByteView bytes) const {
    for (;;) {
        ssize_t sent = ::send(number, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (sent >= 0) return size_t(sent);
        if (errno == EINTR) continue;
        if (errno == EAGAIN || errno == EWOULDBLOCK) return 0;
        throw SocketError("the connection has ended: {0}", std::strerror(errno));
    }
}

// The limit applies to the whole data, not to each step. If it throws, a part may already have
// been sent.
void TcpSocket::send(ByteView bytes, float seconds) const {
    auto end = after(seconds);
    while (!bytes.empty()) {
        size_t sent = sendSome(bytes);
        bytes = bytes.subspan(sent);
        // Waits only if nothing was accepted; after a partial success it tries the rest
        // immediately.
        if (!sent && !waitToSend(until(end)))
            throw SocketError("the other side has not accepted all data within {0} s", seconds);
    }
}

TcpListener::TcpListener(int port, const std::string& host) : Socket(bindTo(host, port, SOCK_STREAM)) {}
std::optional<TcpSocket> TcpListener::accept() const {
    // On Linux an accepted socket doesn't inherit these flags from the listener, so they are
    // requested here. No waiting connection and a failure both give `nullopt`.
    int accepted = ::accept4(number, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
    if (accepted < 0) return std::nullopt;
    disableDelay(accepted);
    return std::optional<TcpSocket>(std::in_place, accepted);
}

UdpSocket::UdpSocket(int port, const std::string& host) : Socket(bindTo(host, port, SOCK_DGRAM)) {}
// Sends nothing: it only fixes the destination and lets in datagrams from there alone. Success
// doesn't show that anyone is listening. The lookup blocks without a time limit.
UdpSocket UdpSocket::connect(const std::string& host, int port) {
    Addresses all = resolve(host, port, SOCK_DGRAM);
    for (addrinfo* at = all.get(); at; at = at->ai_next) {
        UdpSocket socket{Socket(open(*at))};
        // Routers may split long datagrams. By default they reject those, and the socket then reports an error.
        int discovery = IP_PMTUDISC_DONT;
        ::setsockopt(socket.number, IPPROTO_IP, IP_MTU_DISCOVER, &discovery, sizeof discovery);
        if (socket.isOpen() && ::connect(socket.number, at->ai_addr, at->ai_addrlen) == 0) return socket;
    }
    throw SocketError("cannot reach {0}: {1}", host, std::strerror(errno));
}

// False means that the system has no room now and the datagram wasn't sent. An error may stem from
// an earlier datagram, such as one that the other device refused.
bool UdpSocket::send(ByteView datagram) const {
    while (::send(number, datagram.data(), datagram.size(), MSG_NOSIGNAL) < 0) {
        if (errno == EAGAIN || errno == EWOULDBLOCK || errno == ENOBUFS) return false;
        if (errno != EINTR) throw SocketError("cannot send a datagram: {0}", std::strerror(errno));
    }
    return true;
}

// Returns the first IPv4 address of an active interface of the Ethernet type, which Wi-Fi also
// reports; empty if there is none.
std::string localAddress() {
    ifaddrs* first = nullptr;
    if (::getifaddrs(&first) != 0) return "";
    std::string found;
    for (ifaddrs* each = first; each && found.empty(); each = each->ifa_next) {
        // An interface may have no address at all, so the pointer is checked before the family.
        if (!each->ifa_addr || each->ifa_addr->sa_family != AF_INET || !(each->ifa_flags & IFF_UP)) continue;
        // Stays 0 if the file can't be read, and the interface is then skipped.
        int kind = 0;
        std::ifstream("/sys/class/net/" + std::string(each->ifa_name) + "/type") >> kind;
        if (kind != ARPHRD_ETHER) continue; // a mobile or a loopback interface
        char text[INET_ADDRSTRLEN] = "";
        inet_ntop(AF_INET, &reinterpret_cast<sockaddr_in*>(each->ifa_addr)->sin_addr, text, sizeof text);
        found = text;
    }
    ::freeifaddrs(first);
    return found;
}

}
