#pragma once

#include "engine/core/cipher.h"
#include "engine/core/error.h"

#include <optional>
#include <stop_token>
#include <string>

namespace engine {

// An error that the system reports for a socket: connection refused, connection reset, host unreachable.
class SocketError : public Error {
public:
    using Error::Error;
};
// Thrown when a closed socket is used, whichever end has closed it.
class ClosedSocketError : public Error {
public:
    using Error::Error;
};

// Interrupts waits for sockets. Pass it to `waitToReceive` or `waitToSend`.
class WakeUp {
public:
    WakeUp();
    ~WakeUp();
    WakeUp(const WakeUp&) = delete;
    void ring() const;  // ends all waits, also later ones until `clear`
    void clear() const; // allows waits again

private:
    friend class Socket;
    int number;
};

// A non-blocking socket: calls return immediately or after the given time. One thread may wait for it while another one
// shuts it down.
class Socket {
public:
    Socket() = default;
    explicit Socket(int number) : number(number) {}
    Socket(Socket&& other) noexcept;
    Socket& operator=(Socket&& other) noexcept;
    ~Socket() { close(); }

    static constexpr float forever = -1;
    bool isOpen() const { return number >= 0; }
    int port() const;         // of this end
    std::string peer() const; // address of the other end, "127.0.0.1:10240"
    bool waitToReceive(float seconds) const;
    bool waitToSend(float seconds) const;
    bool waitToReceive(const WakeUp& unless, float seconds = forever) const; // also false when woken up
    bool waitToSend(const WakeUp& unless) const;
    void shutDown() const; // ends the waits of other threads, which then find it closed
    void close();

    enum class State { Got, Nothing, Ended };
    struct Received {
        State state;
        size_t count = 0;
        std::string why; // message after an error; empty when the other side closed it
    };
    Received receive(std::span<uint8_t> into) const;

protected:
    int number = -1;
};

class TcpSocket : public Socket {
public:
    using Socket::Socket;
    // Blocks until there is a connection. Throws a SocketError if that fails, takes longer than `seconds` or is
    // stopped.
    static TcpSocket connect(const std::string& host, int port, float seconds = 10, std::stop_token stop = {});
    // Returns how many bytes the system accepts now. Throws a SocketError when the connection has ended.
    size_t sendSome(ByteView bytes) const;
    // Sends everything; throws if that takes longer or the connection ends.
    void send(ByteView bytes, float seconds = 10) const;
};

class TcpListener : public Socket {
public:
    explicit TcpListener(int port, const std::string& host = "0.0.0.0"); // port 0: any free one
    std::optional<TcpSocket> accept() const;                             // nullopt when no client is waiting
};

// Each `receive` returns one datagram, truncated to the size of the buffer.
class UdpSocket : public Socket {
public:
    explicit UdpSocket(int port = 0, const std::string& host = "0.0.0.0");
    static UdpSocket connect(const std::string& host, int port); // sends to and receives from this address only
    // False while the system's buffer is full; throws a SocketError after other errors.
    bool send(ByteView datagram) const;

private:
    explicit UdpSocket(Socket&& socket) : Socket(std::move(socket)) {}
};

bool isAddress(const std::string& host); // a numeric IP address, which needs no lookup

// The first IPv4 address of an active network card, wired or wireless; empty if there is none.
std::string localAddress();

}
