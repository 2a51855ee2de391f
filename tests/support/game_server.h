#pragma once

#include "engine/core/maths.h"
#include "engine/net/kcp.h"
#include "engine/net/socket.h"

#include <atomic>
#include <map>
#include <thread>

// One message in the server's wire format, which these functions implement independently of the game's code.
struct ServerMessage {
    int protoId = 0;
    std::string payload;
    bool operator==(const ServerMessage&) const = default;
};
std::optional<ServerMessage> readAsServer(engine::ByteView checkAndBody); // empty if the message is damaged
engine::Bytes writeAsServer(const ServerMessage& message, bool isSecret = true);
void setPacketKeys(); // configures the game to use the test server's keys

// A UDP socket that answers the sender of the last datagram.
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
    uint32_t senderAddress = 0; // of the last datagram, in network byte order
    uint16_t senderPort = 0;
};

// Answers each message with the same message, over TCP, UDP and KCP.
class GameServer {
public:
    struct Ports {
        int tcp = 0, udp = 0, kcp = 0; // 0: any free port
    };
    explicit GameServer(Ports ports);
    GameServer() : GameServer(Ports{}) {}
    ~GameServer();

    Ports ports;
    std::atomic<int> receivedCount{0}; // number of messages received over all protocols
    std::atomic<int> delay{0};         // ms before each answer over TCP
    std::atomic<int> pieceSize{0};     // bytes of a TCP answer that are sent at once; 0: all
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

// Relays datagrams between a client and a server, and delays, loses, repeats and damages some of them like a real
// network.
class Relay {
public:
    struct Conditions {
        int delay = 0, jitter = 0;  // ms each way; jitter changes the order of datagrams
        float loss = 0, repeat = 0; // fraction of all datagrams, 0 to 1
        float damage = 0;           // fraction of the server's datagrams
    };
    Relay(int serverPort, Conditions conditions);
    int port() const { return front.port; }
    std::atomic<bool> isCut{false}; // drops all datagrams

private:
    void run(std::stop_token stop);
    Conditions conditions;
    TestPort front, back;
    std::jthread thread;
};
