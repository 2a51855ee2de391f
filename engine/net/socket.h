#pragma once

#include "engine/core/cipher.h"
#include "engine/core/error.h"

#include <optional>
#include <stop_token>
#include <string>

namespace engine {

// What the system says of a socket: refused, reset, no way there.
class SocketError : public Error {
public:
    using Error::Error;
};
// A socket that one of the two ends has closed.
class ClosedSocketError : public Error {
public:
    using Error::Error;
};

// Ends the waits of other threads, in every socket that they wait in with it.
class WakeUp {
public:
    WakeUp();
    ~WakeUp();
    WakeUp(const WakeUp&) = delete;
    void ring() const;  // whoever waits goes on, and nobody waits from now on
    void clear() const; // one may wait again

private:
    friend class Socket;
    int number;
};

// A socket of the system that nobody blocks on: calls answer at once, or after the time they are given. One thread may
// wait in it while another one shuts it down.
class Socket {
public:
    Socket() = default;
    explicit Socket(int number) : number(number) {}
    Socket(Socket&& other) noexcept;
    Socket& operator=(Socket&& other) noexcept;
    ~Socket() { close(); }

    static constexpr float forever = -1;
    bool isOpen() const { return number >= 0; }
    int port() const;         // its own
    std::string peer() const; // who is at the other end, "127.0.0.1:10240"
    bool waitToReceive(float seconds) const;
    bool waitToSend(float seconds) const;
    bool waitToReceive(const WakeUp& unless, float seconds = forever) const; // false when woken too
    bool waitToSend(const WakeUp& unless) const;
    void shutDown() const; // whoever waits in it goes on and finds it ended
    void close();

    enum class State { Got, Nothing, Ended };
    struct Received {
        State state;
        size_t count = 0;
        std::string why; // when it ended by a failure, empty when the other side closed it
    };
    Received receive(std::span<uint8_t> into) const;

protected:
    int number = -1;
};

class TcpSocket : public Socket {
public:
    using Socket::Socket;
    // Blocks for so long at most, or until it is told to stop; throws a SocketError that says why there is no
    // connection.
    static TcpSocket connect(const std::string& host, int port, float seconds = 10, std::stop_token stop = {});
    size_t
    sendSome(ByteView bytes) const; // what the system takes now; throws a SocketError when the connection has ended
    void send(ByteView bytes, float seconds = 10) const; // all of it; throws when it takes longer or ends
};

class TcpListener : public Socket {
public:
    explicit TcpListener(int port, const std::string& host = "0.0.0.0"); // port 0: a free one
    std::optional<TcpSocket> accept() const;                             // none when nobody waits
};

// Datagrams: each `receive` gives one, cut to the space that it is given.
class UdpSocket : public Socket {
public:
    explicit UdpSocket(int port = 0, const std::string& host = "0.0.0.0");
    static UdpSocket connect(const std::string& host, int port); // sends to, and hears, only this one
    bool send(ByteView datagram) const; // false when the system has no room now; throws a SocketError for all else

private:
    explicit UdpSocket(Socket&& socket) : Socket(std::move(socket)) {}
};

bool isAddress(const std::string& host); // in numbers: nobody has to look it up

// The first IPv4 address of a network card, with or without a cable, that is up; empty when there is none.
std::string localAddress();

}
