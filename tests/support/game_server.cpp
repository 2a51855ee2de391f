/*
 * Plays the far end of the game's connections: a server that echoes messages over TCP, UDP and
 * KCP, and a relay that disturbs datagrams on the way. Each server thread collects bytes from its
 * own socket and hands them to `answersTo`, which cuts off whole frames, decodes them and encodes
 * the replies. The two directions differ: messages to the server use AES-128 in CFB mode, and
 * messages from it use RC4, with the same key. Tests steer the running threads through the atomic
 * fields.
 */
#include "tests/support/game_server.h"

#include "engine/core/settings.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <gtest/gtest.h>

using namespace engine;
using Steady = std::chrono::steady_clock;

// Both are 16 bytes long, the size of an AES-128 key and of its initial vector.
static const std::string key = "test-packet-key1", start = "test-packet-iv-1";
void setPacketKeys() {
    deployment().set("packetKey", key);
    deployment().set("packetStart", start);
}

// --- the wire format

std::optional<ServerMessage> readAsServer(ByteView message) {
    if (message.size() < 2) return std::nullopt;
    // A check value of zero marks a message that is not encrypted, so it skips the checksum and
    // the decryption.
    int check = message[0] << 8 | message[1];
    Bytes body(message.begin() + 2, message.end());
    if (check) {
        // The checksum covers the body as sent, so it is compared before decryption. The body must
        // also hold the four bytes used below.
        if (crc16(body) != check || body.size() < 4) return std::nullopt;
        Bytes from(start.begin(), start.end());
        // The first four bytes of the body replace the start of the initial vector, and the
        // encrypted text follows them.
        std::copy_n(body.begin(), 4, from.begin());
        body = decrypt(Cipher::Aes128Cfb, ByteView(body).subspan(4), viewOf(key), from);
    }
    if (body.size() < 2) return std::nullopt;
    // The id is stored with its high byte first: the bytes 1 and 44 give 300.
    return ServerMessage{body[0] << 8 | body[1], std::string(body.begin() + 2, body.end())};
}

Bytes writeAsServer(const ServerMessage& message, bool isSecret) {
    Bytes body{uint8_t(message.protoId >> 8), uint8_t(message.protoId)};
    body.insert(body.end(), message.payload.begin(), message.payload.end());
    if (isSecret) rc4(body, viewOf(key));
    int check = isSecret ? crc16(body) : 0;
    // The length counts the body without these four header bytes. A payload of 2 bytes makes a
    // body of 4, so the frame is 8 bytes long and starts with 0, 4.
    Bytes frame{uint8_t(body.size() >> 8), uint8_t(body.size()), uint8_t(check >> 8), uint8_t(check)};
    frame.insert(frame.end(), body.begin(), body.end());
    return frame;
}

// --- datagrams

static sockaddr_in local(int port) {
    sockaddr_in at{};
    at.sin_family = AF_INET;
    at.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    at.sin_port = htons(uint16_t(port));
    return at;
}
TestPort::TestPort(int wanted, int connectedTo)
    : number(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)), isConnected(connectedTo) {
    // Port 0 for `wanted` lets the system choose one. Port 0 for `connectedTo` leaves the socket
    // unconnected, so it can hear from different senders.
    sockaddr_in at = local(wanted), server = local(connectedTo);
    socklen_t size = sizeof at;
    EXPECT_EQ(::bind(number, reinterpret_cast<sockaddr*>(&at), size), 0);
    EXPECT_TRUE(!isConnected || ::connect(number, reinterpret_cast<sockaddr*>(&server), size) == 0);
    ::getsockname(number, reinterpret_cast<sockaddr*>(&at), &size);
    // Reads back the port that was really bound, which matters when the system chose it.
    port = ntohs(at.sin_port);
}
TestPort::~TestPort() { ::close(number); }

// Waits at most the given time, and 0 only looks. A timeout and a socket error both give an empty
// result, while an empty datagram gives an empty `Bytes`.
std::optional<Bytes> TestPort::receive(int milliseconds) {
    pollfd wanted{number, POLLIN, 0};
    if (::poll(&wanted, 1, milliseconds) <= 0) return std::nullopt;
    Bytes datagram(65536);
    sockaddr_in sender{};
    socklen_t size = sizeof sender;
    ssize_t got = ::recvfrom(number, datagram.data(), datagram.size(), 0, reinterpret_cast<sockaddr*>(&sender), &size);
    if (got < 0) return std::nullopt;
    senderAddress = sender.sin_addr.s_addr;
    senderPort = sender.sin_port;
    datagram.resize(size_t(got));
    return datagram;
}
void TestPort::answer(ByteView datagram) {
    sockaddr_in to = local(0);
    to.sin_addr.s_addr = senderAddress;
    to.sin_port = senderPort;
    // A connected socket sends to its fixed peer. Otherwise the datagram goes to the last sender,
    // or nowhere if none has been heard yet.
    if (isConnected) ::send(number, datagram.data(), datagram.size(), MSG_NOSIGNAL);
    else if (senderPort)
        ::sendto(number, datagram.data(), datagram.size(), MSG_NOSIGNAL, reinterpret_cast<sockaddr*>(&to), sizeof to);
}

// --- the server

GameServer::GameServer(Ports wanted)
    : ports(wanted), listener(wanted.tcp, "127.0.0.1"), udp(wanted.udp), kcp(wanted.kcp) {
    // Replaces the wanted ports with the bound ones before a thread starts, so callers can read
    // them right after construction.
    ports = {listener.port(), udp.port, kcp.port};
    threads[0] = std::jthread([this](std::stop_token stop) { serveTcp(stop); });
    threads[1] = std::jthread([this](std::stop_token stop) { serveUdp(stop); });
    threads[2] = std::jthread([this](std::stop_token stop) { serveKcp(stop); });
}
GameServer::~GameServer() {
    // Asks all threads to stop before the first join, so they finish side by side. `threads` is
    // the last member, so the joins come before the sockets are closed.
    for (auto& thread : threads) thread.request_stop();
}

// Removes complete messages from the front of `received` and returns the answers.
Bytes GameServer::answersTo(Bytes& received) {
    Bytes answers;
    for (;;) {
        // With 10 bytes that start with 0, 3, the frame takes 4 + 3 = 7 bytes. The other 3 stay in
        // `received` until more arrive.
        size_t length = received.size() < 4 ? 0 : size_t(received[0]) << 8 | received[1];
        if (received.size() < 4 + length || received.size() < 4) return answers;
        auto message = readAsServer(ByteView(received).subspan(2, 2 + length));
        received.erase(received.begin(), received.begin() + ptrdiff_t(4 + length));
        EXPECT_TRUE(message) << "the test server received a damaged message";
        // The damaged frame is already removed, so the loop goes on with the next one.
        if (!message) continue;
        ++receivedCount;
        // Messages with an odd id are answered encrypted and those with an even id in plain form,
        // so tests can reach both paths of the client.
        Bytes answer = writeAsServer(*message, message->protoId % 2);
        answers.insert(answers.end(), answer.begin(), answer.end());
    }
}

void GameServer::serveTcp(std::stop_token stop) {
    struct Client {
        TcpSocket socket;
        Bytes received;
    };
    std::list<Client> clients;
    Bytes buffer(65536);
    // Returns whether to keep the client. Having nothing to read keeps it, and any other state
    // without data drops it.
    auto serve = [&](Client& client) {
        auto got = client.socket.receive(buffer);
        if (got.state != Socket::State::Got) return got.state == Socket::State::Nothing;
        client.received.insert(client.received.end(), buffer.begin(), buffer.begin() + ptrdiff_t(got.count));
        Bytes answers = answersTo(client.received);
        if (answers.empty()) return true;
        // This holds up the whole thread, so other TCP clients wait too.
        std::this_thread::sleep_for(std::chrono::milliseconds(delay));
        // An answer of 10 bytes with a piece size of 4 goes out as 4, 4 and 2 bytes.
        size_t piece = pieceSize ? size_t(pieceSize) : answers.size();
        for (size_t i = 0; i < answers.size() && !stop.stop_requested(); i += piece) {
            client.socket.send(ByteView(answers).subspan(i, std::min(piece, answers.size() - i)));
            if (pieceSize) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return !closesAfterAnswer;
    };
    while (!stop.stop_requested()) {
        if (auto socket = listener.accept()) clients.push_back({std::move(*socket), {}});
        clients.remove_if([&](Client& client) {
            // An exception that left the thread's function would end the whole test program, so a
            // failing connection only loses its client.
            try {
                return !serve(client);
            } catch (const Error&) {
                return true;
            }
        });
        std::this_thread::sleep_for(std::chrono::microseconds(500));
    }
}

void GameServer::serveUdp(std::stop_token stop) {
    Bytes received;
    while (!stop.stop_requested()) {
        auto datagram = udp.receive(10);
        if (!datagram) continue;
        // Each datagram starts afresh: an incomplete message at its end is not joined to the next
        // datagram.
        received = *datagram;
        Bytes answers = answersTo(received);
        if (!answers.empty()) udp.answer(answers);
    }
}

void GameServer::serveKcp(std::stop_token stop) {
    std::unique_ptr<Kcp> connection;
    uint32_t conversation = 0;
    while (!stop.stop_requested()) {
        auto datagram = kcp.receive(5);
        // A packet is the byte 0x55, two checksum bytes and the encrypted KCP data. More than 7
        // bytes ensures that the four bytes of the conversation id are there.
        if (datagram && datagram->size() > 7 && (*datagram)[0] == 0x55) {
            auto rest = std::span(*datagram).subspan(3);
            // The checksum is over the encrypted bytes, so it must be taken before `rc4` changes
            // them in place.
            EXPECT_EQ(crc16(rest), (*datagram)[1] << 8 | (*datagram)[2]);
            rc4(rest, viewOf(key));
            uint32_t id =
                uint32_t(rest[0]) | uint32_t(rest[1]) << 8 | uint32_t(rest[2]) << 16 | uint32_t(rest[3]) << 24;
            // There is one connection at a time: a packet with another conversation id replaces
            // the current one and its state.
            if (!connection || id != conversation) { // a new client
                conversation = id;
                // Packs in the reverse order of reading: encrypts behind the three header bytes,
                // then fills in the checksum. The packet goes to whoever sent the last datagram.
                connection = std::make_unique<Kcp>(id, [this](ByteView output) {
                    Bytes sent{0x55, 0, 0};
                    sent.insert(sent.end(), output.begin(), output.end());
                    rc4(std::span(sent).subspan(3), viewOf(key));
                    int check = crc16(ByteView(sent).subspan(3));
                    sent[1] = uint8_t(check >> 8);
                    sent[2] = uint8_t(check);
                    kcp.answer(sent);
                });
                connection->setNoDelay(true, 10, 2, true);
                connection->setWindows(128, 128);
            }
            connection->input(rest, false);
        }
        if (!connection) continue;
        for (Bytes message; connection->receive(message);) connection->send(answersTo(message));
        // KCP resends and acknowledges by its clock, so this must also run when no datagram came.
        // The 5 ms limit of `receive` sees to that.
        connection->update();
    }
}

// --- the relay

Relay::Relay(int serverPort, Conditions conditions)
    : conditions(conditions), back(0, serverPort), thread([this](std::stop_token stop) { run(stop); }) {}

void Relay::run(std::stop_token stop) {
    // The fixed seed gives the same sequence of random numbers in each run.
    Random random(7);
    // Sorted by the time of delivery, so a datagram with a shorter wait overtakes earlier ones.
    std::multimap<Steady::time_point, std::pair<TestPort*, Bytes>> inTransit;
    auto take = [&](TestPort& from, TestPort& to) {
        while (auto datagram = from.receive(0)) {
            // Cutting the relay affects datagrams as they arrive; those already in transit are
            // still delivered.
            if (isCut || random.fraction() < conditions.loss) continue;
            // Only datagrams from the server are damaged, since the test server reports a damaged
            // message as a test failure.
            if (&from == &back && !datagram->empty() && random.fraction() < conditions.damage) datagram->back() ^= 1;
            for (int copies = random.fraction() < conditions.repeat ? 2 : 1; copies > 0; --copies) {
                // Each copy draws its own wait, so a repeated datagram can arrive at two different
                // times.
                int wait = conditions.delay + (conditions.jitter ? random.range(0, conditions.jitter) : 0);
                inTransit.emplace(Steady::now() + std::chrono::milliseconds(wait), std::pair(&to, *datagram));
            }
        }
    };
    while (!stop.stop_requested()) {
        take(front, back);
        take(back, front);
        while (!inTransit.empty() && inTransit.begin()->first <= Steady::now()) {
            // These refer to the map's entry, so it is erased only after sending.
            auto& [to, datagram] = inTransit.begin()->second;
            to->answer(datagram);
            inTransit.erase(inTransit.begin());
        }
        std::this_thread::sleep_for(std::chrono::microseconds(500));
    }
}
