#pragma once

#include "engine/core/maths.h"
#include "engine/net/kcp.h"
#include "engine/net/socket.h"

#include <atomic>
#include <map>
#include <thread>

// The other end of the game's sockets: a server that speaks the wire format from its description, not with the game's
// own code. It answers each message with the same one, enciphered its own way.
struct ServerMessage {
    int protoId = 0;
    std::string payload;
    bool operator==(const ServerMessage&) const = default;
};
std::optional<ServerMessage> readAsServer(engine::ByteView checkAndBody); // none when it is damaged
engine::Bytes writeAsServer(const ServerMessage& message, bool isSecret = true);
void setPacketKeys(); // the same for both ends

// A datagram socket that remembers who spoke last.
class TestPort {
public:
    explicit TestPort(int port = 0, int connectedTo = 0);
    ~TestPort();
    TestPort(const TestPort&) = delete;
    std::optional<engine::Bytes> receive(int milliseconds);
    void answer(engine::ByteView datagram);
    int port = 0;

private:
    int number;
    bool isConnected;
    uint32_t address = 0; // of who spoke last, as the system has it
    uint16_t from = 0;
};

class GameServer {
public:
    struct Ports {
        int tcp = 0, udp = 0, kcp = 0; // 0: a free one
    };
    explicit GameServer(Ports ports);
    GameServer() : GameServer(Ports{}) {}
    ~GameServer();

    Ports ports;
    std::atomic<int> heard{0};     // messages, over all lines
    std::atomic<int> delay{0};     // ms before each answer over TCP
    std::atomic<int> pieceSize{0}; // bytes of an answer over TCP that go out together; 0: all
    std::atomic<bool> closesAfterAnswer{false};

private:
    void serveTcp(std::stop_token stop);
    void serveUdp(std::stop_token stop);
    void serveKcp(std::stop_token stop);
    engine::Bytes answersTo(engine::Bytes& received);

    engine::TcpListener listener;
    TestPort udp, kcp;
    std::jthread threads[3];
};

// Stands between a client and a server's datagram port, and does to datagrams what the open network does.
class Relay {
public:
    struct Weather {
        int delay = 0, jitter = 0;  // ms each way; jitter lets them overtake one another
        float loss = 0, repeat = 0; // of all, 0 to 1
    };
    Relay(int serverPort, Weather weather);
    int port() const { return front.port; }
    std::atomic<bool> isCut{false}; // nothing comes through

private:
    void run(std::stop_token stop);
    Weather weather;
    TestPort front, back;
    std::jthread thread;
};
