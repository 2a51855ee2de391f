/*
 * Runs the TCP, UDP and KCP clients against a local server and against bare sockets that misbehave
 * on purpose. A Player wraps a client and writes down its results and messages in one list, so
 * that the tests can compare their order. Nothing reaches that list by itself: until() calls
 * UpdateNetwork() again and again, which runs the handlers, while the client's threads send and
 * receive. The first tests are repeated for the three kinds of client, the next ones deal with
 * lost, slow, damaged or flooded connections, and the last ones use the clients from scripts. The
 * packet keys must be set before the first message is encrypted, so a Network is created at the
 * start of a test.
 */
#include "engine/script/vm.h"
#include "game/net/pelm_aes.h"
#include "game/net/trusk_kcp_network.h"
#include "game/net/trusk_tcp_network.h"
#include "game/net/trusk_udp_network.h"
#include "tests/support/allocations.h"
#include "tests/support/game_server.h"
#include "tests/support/test_world.h"

using namespace engine;
using namespace Varnholt::Framework;
using Steady = std::chrono::steady_clock;

namespace {
constexpr const char* here = "127.0.0.1";

struct Network : TestWorld {
    Network() { setPacketKeys(); }
};

// The number goes in front of the payload, where the receiver reads it back. With isSecret set to
// false the packet takes the plain form.
ByteArray toServer(int protoId, const std::string& payload, bool isSecret = true) {
    return PelmAES::AESCFBEncrypt(protoId, ByteArray(viewOf(payload)), isSecret);
}

// A client with the results and messages that it received, in order.
template <class Client> struct Player {
    Keep<Client> client;
    std::vector<std::string> heard; // results like "0" or "-5", messages like "1 hello"
    double longestFrame = 0;        // s

    template <class... Arguments> explicit Player(int port, Arguments... arguments)
        : client(make<Client>(1024, arguments...)) {
        client->SetHostPort(here, port);
        // One handler serves both events, so connects and losses appear in the list in the order
        // in which they were reported.
        auto listen = [this](TruskNetworkBase* sender, int result, const std::string&) {
            EXPECT_EQ(sender, client.get());
            heard.push_back(std::to_string(result));
        };
        client->setOnConnect(listen);
        client->setOnClosed(listen);
        client->ReceivePkgHandle = [this](const ByteArray& message) { heard.push_back(read(message)); };
    }
    static std::string read(const ByteArray& message) {
        // The first two bytes are the message number, high byte first: 0x12 and 0x67 give 4711. A
        // packet that can't be decrypted or is too short for a number is written down as damaged,
        // so that a comparison fails visibly.
        auto body = PelmAES::AESCFBDecrypt(message);
        if (!body || body->size() < 2) return "damaged";
        return std::to_string((*body)[0] << 8 | (*body)[1]) + " " + std::string(body->begin() + 2, body->end());
    }
    // Works in real time, since the threads and the sockets don't follow the world's clock. The
    // condition is tested after an update, so what has just arrived counts. With a condition that
    // is never met, this simply keeps the client running for the given time.
    template <class Condition> bool until(Condition condition, double seconds = 20) {
        for (auto end = Steady::now() + std::chrono::duration<double>(seconds); Steady::now() < end;) {
            frame([&] { client->UpdateNetwork(); });
            if (condition()) return true;
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return false;
    }
    // Measures just the work and not the sleep in until(), so longestFrame shows whether a call
    // into the client blocked.
    template <class Work> void frame(Work work) {
        auto begin = Steady::now();
        work();
        longestFrame = std::max(longestFrame, std::chrono::duration<double>(Steady::now() - begin).count());
    }
    // Searches the whole list, so a result that was heard earlier is found at once. Tests that
    // wait for a second "0" or "-4" compare count() instead.
    bool hears(const std::string& what) {
        return until([&] { return std::find(heard.begin(), heard.end(), what) != heard.end(); });
    }
    size_t count(const std::string& what) const { return size_t(std::count(heard.begin(), heard.end(), what)); }
};

using Tcp = TruskTcpNetwork;
using Udp = TruskUdpNetwork;
struct KcpClient : TruskKcpNetwork { // with the KCP protocol, configured as scripts do
    KcpClient(int sent, int received) : TruskKcpNetwork(sent, received, false, true) {
        bUDP = false;
        setDropPackage(false);
    }
    // The connection is ended while the object is still complete, before the base class is
    // destroyed.
    ~KcpClient() override { end(); }
};
// The pointer serves to choose the overload by type and isn't followed, so port() can pass a null
// pointer.
int portOf(const GameServer& server, const Tcp*) { return server.ports.tcp; }
int portOf(const GameServer& server, const Udp*) { return server.ports.udp; }
int portOf(const GameServer& server, const TruskKcpNetwork*) { return server.ports.kcp; }
}

template <class Client> struct AnyClient : testing::Test {
    // Declared before the server, so that the keys are set when the server starts and the world
    // outlives it.
    Network world;
    GameServer server;
    int port() const { return portOf(server, static_cast<Client*>(nullptr)); }
};
using Clients = testing::Types<Tcp, Udp, KcpClient>;
TYPED_TEST_SUITE(AnyClient, Clients);

TYPED_TEST(AnyClient, CarriesMessagesBothWays) {
    Player<TypeParam> player(this->port(), 70000);
    player.client->Close();                           // not connected yet, so there is no event
    player.client->SendMessage(toServer(1, "early")); // sent once the client is connected
    player.client->Connect();
    // Far longer than one network packet, so the message has to be split and joined again on its
    // way.
    std::string longOne(20000, 'x');
    player.client->SendMessage(toServer(3, longOne));
    player.client->SendMessage(toServer(2, "plain", false));
    // The list is complete with the connect result and three answers. The early message must come
    // first although it was sent before there was a connection.
    ASSERT_TRUE(player.until([&] { return player.heard.size() == 4; }));
    EXPECT_EQ(player.heard, (std::vector<std::string>{"0", "1 early", "3 " + longOne, "2 plain"}));
    EXPECT_TRUE(player.client->IsConnect());
    player.client->Close();
    // The state changes at once, while the result -5 arrives with an update.
    EXPECT_FALSE(player.client->IsConnect());
    EXPECT_TRUE(player.hears("-5"));
    // One more than before: the Close() at the beginning left no trace, and the later one is
    // reported once.
    EXPECT_EQ(player.heard.size(), 5u);
}

// Each connection sends its own number; the messages of earlier connections must not arrive any more.
TYPED_TEST(AnyClient, CanCloseAndReconnectInEveryCallback) {
    // Enough rounds to go through the different ways of closing many times, while messages of the
    // last connection may still be under way.
    constexpr int rounds = 200;
    Player<TypeParam> player(this->port(), 4096);
    Keep<TypeParam> client = player.client;
    std::vector<int> results;
    int round = 0, wrong = 0;
    bool isDown = false;
    // The round is raised before Connect(), so an old message that is delivered from now on counts
    // as wrong. isDown is cleared first, too: the close that Connect() itself causes must not
    // start yet another connection in the handler below.
    auto reconnect = [&] { // closes an open connection first
        ++round;
        isDown = false;
        client->Connect();
        // Three copies, because the first answer already ends the connection and the other two
        // must then be dropped.
        for (int copy = 0; copy < 3; ++copy) client->SendMessage(toServer(round, "round"));
    };
    auto disconnect = [&] {
        isDown = true;
        client->Close();
    };
    client->setOnConnect([&](TruskNetworkBase*, int result, const std::string&) {
        results.push_back(result);
        // Round 5 closes in the connect handler, round 1 reconnects straight from the message
        // handler, and round 2 closes there and reconnects from the close handler. So all three
        // callbacks change the connection that is calling them.
        if (round % 5 == 0) disconnect();
    });
    client->ReceivePkgHandle = [&](const ByteArray& message) {
        wrong += Player<TypeParam>::read(message) != std::to_string(round) + " round";
        if (round % 2) reconnect();
        else disconnect();
    };
    client->setOnClosed([&](TruskNetworkBase*, int result, const std::string&) {
        results.push_back(result);
        if (isDown) reconnect();
    });
    reconnect();
    ASSERT_TRUE(player.until([&] { return round >= rounds; }, 60)) << round;
    EXPECT_EQ(wrong, 0);
    // A success must be followed by exactly one close, so 0 stands at the even places and -5 at
    // the odd ones.
    for (size_t i = 0; i < results.size(); ++i) EXPECT_EQ(results[i], i % 2 ? -5 : 0) << i;
    EXPECT_LT(player.longestFrame, 5); // seconds; a blocking call would take longer
}

TYPED_TEST(AnyClient, AFailingHandlerDoesNotStopTheNextMessages) {
    Player<TypeParam> player(this->port(), 4096);
    int heard = 0;
    player.client->ReceivePkgHandle = [&](const ByteArray&) {
        // Counted before it throws, so that the failing call is one of the three expected below.
        if (++heard == 1) throw Error("the first is too much");
    };
    // The connect handler fails as well, and the connection has to work all the same.
    player.client->setOnConnect([&](auto...) { throw Error("no line for me"); });
    player.client->Connect();
    for (int i = 0; i < 3; ++i) player.client->SendMessage(toServer(1, "x"));
    EXPECT_TRUE(player.until([&] { return heard == 3; }));
    EXPECT_EQ(this->world.logged("the first is too much"), 1u);
    EXPECT_EQ(this->world.logged("Network event handler failed: no line for me"), 1u);
}

// Counts allocations. While fewer than 500 messages wait, the pool, the queues and the threads reuse their memory.
template <class Client> struct Measured : Client {
    using Client::Client;
    // The threads call the overrides below and write to the counters. They must be finished while
    // this part of the object still exists, which is too late to achieve in the base class's
    // destructor.
    ~Measured() override { this->end(); }
    // Written by the client's threads and read by the test, hence atomic.
    std::atomic<size_t> received{0}, sent{0};
    void DoReceive(CustomDataStruct::StreamBuffer& stream, int& length) override {
        // The count is taken after the real work, so it includes what that work allocated.
        Client::DoReceive(stream, length);
        received = allocations();
    }
    void sendOne(const ByteArray& message) override {
        Client::sendOne(message);
        sent = allocations();
    }
};
TYPED_TEST(AnyClient, AllocatesNothingOnceItRuns) {
    Player<Measured<TypeParam>> player(this->port(), 70000);
    auto& client = *player.client;
    int heard = 0;
    client.ReceivePkgHandle = [&](const ByteArray&) { ++heard; };
    Bytes message = toServer(1, std::string(180, 'm'), false);
    client.Connect();
    // Waits by itself instead of using until(), which would add its own work to the measured
    // frames. It gives up after 20000 waits of 200 µs, at least 4 s, and the total below then
    // shows the missing answers.
    auto round = [&] { // sends 20 messages and waits for the answers
        int before = heard;
        for (int i = 0; i < 20; ++i) client.SendMessage(CustomDataStruct::StreamBufferPool::copyOf(message));
        for (int i = 0; i < 20000 && heard < before + 20; ++i) {
            client.UpdateNetwork();
            std::this_thread::sleep_for(std::chrono::microseconds(200));
        }
    };
    ASSERT_TRUE(player.until([&] { return client.IsConnect(); }));
    std::vector<ByteArray> atOnce; // fills the pool with as many messages as can wait in both directions
    for (int i = 0; i < 100; ++i) atOnce.push_back(CustomDataStruct::StreamBufferPool::copyOf(message));
    recycle(atOnce);
    // Lets the queues and buffers grow to their working size before the counts are taken.
    for (int i = 0; i < 10; ++i) round();
    // This variable hides the host address of the same name for the rest of the test.
    size_t here = allocations(), received = client.received, sent = client.sent;
    for (int i = 0; i < 10; ++i) round();
    // Twice 10 rounds of 20 messages. Without this check, a client that has stopped working would
    // pass, as it allocates nothing either.
    EXPECT_EQ(heard, 400);
    EXPECT_EQ(allocations() - here, 0u);
    EXPECT_EQ(client.received - received, 0u);
    EXPECT_EQ(client.sent - sent, 0u);
}

// --- unreliable servers and networks

TEST(TruskTcpNetwork, ReportsALostConnectionOnceAndReconnects) {
    Network world;
    // Held by pointer so that it can be destroyed in the middle of the test and started again on
    // the same ports.
    auto server = std::make_unique<GameServer>();
    GameServer::Ports ports = server->ports;
    Player<Tcp> player(ports.tcp, 4096);
    player.client->Connect();
    player.client->SendMessage(toServer(1, "before"));
    ASSERT_TRUE(player.hears("1 before"));
    server.reset();
    ASSERT_TRUE(player.hears("-3"));
    // The sending thread notices the lost connection, too.
    for (int i = 0; i < 20; ++i) player.client->SendMessage(toServer(1, "nobody hears this"));
    // Leaves time for a second report of the same loss, which the comparison below would reveal.
    player.until([] { return false; }, 0.1);
    EXPECT_EQ(player.heard, (std::vector<std::string>{"0", "1 before", "-3"}));
    EXPECT_FALSE(player.client->IsConnect());

    player.client->Connect();
    ASSERT_TRUE(player.hears("-4")); // refused
    player.client->Connect();        // closes nothing, because the first attempt has failed
    ASSERT_TRUE(player.until([&] { return player.count("-4") == 2; }));
    // The one -5 comes from the first Connect() after the loss, which still had the lost
    // connection to close. The attempts after a refusal had nothing to close.
    EXPECT_EQ(player.count("-5"), 1u);
    server = std::make_unique<GameServer>(ports);
    player.client->Connect();
    player.client->SendMessage(toServer(1, "after"));
    ASSERT_TRUE(player.hears("1 after"));
    // What was queued for the lost connection must not be handed to the new server.
    EXPECT_EQ(player.count("1 nobody hears this"), 0u);
    EXPECT_LT(player.longestFrame, 5); // seconds; a blocking call would take longer
}

TEST(TruskTcpNetwork, MessagesStayInOrderWhenAHandlerUpdatesTheNetwork) {
    Network world;
    TcpListener listener(0, here);
    Player<Tcp> player(listener.port(), 4096);
    player.client->Connect();
    ASSERT_TRUE(player.hears("0"));
    // The system completes a connection before accept() is called, so the client already reports
    // success while the listener still has it waiting.
    ASSERT_TRUE(listener.waitToReceive(5));
    auto line = listener.accept();
    int calls = 0;
    player.client->ReceivePkgHandle = [&](const ByteArray& message) {
        // The second message is sent while the first is being handled, and 50 ms are enough for it
        // to arrive. The update inside the handler must then not deliver it, since "1 first" is
        // written down only after that update. The limit on calls keeps a wrong client from
        // nesting without end.
        if (++calls == 1) line->send(writeAsServer({2, "next"}));
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        if (calls < 5) player.client->UpdateNetwork();
        player.heard.push_back(player.read(message));
    };
    line->send(writeAsServer({1, "first"}));
    EXPECT_TRUE(player.hears("2 next"));
    EXPECT_EQ(player.heard, (std::vector<std::string>{"0", "1 first", "2 next"}));
}

TEST(TruskTcpNetwork, FramesNeverWaitForASlowServer) {
    Network world;
    TcpListener listener(0, here); // accepts no connection at first
    Player<Tcp> player(listener.port(), 4096);
    player.client->Connect();
    ASSERT_TRUE(player.hears("0"));
    // The server never reads, so messages wait once the system's buffers are full.
    ByteArray big = toServer(1, std::string(65000, 'b'), false);
    // 400 messages of 65000 bytes are 26 MB, far more than the sockets take while nobody reads, so
    // the sending thread gets stuck.
    for (int i = 0; i < 400; ++i) player.frame([&] { player.client->SendMessage(big); });
    player.until([] { return false; }, 0.1);
    // Connecting anew has to end the stuck connection without making the frame wait for its
    // thread.
    player.frame([&] { player.client->Connect(); });
    ASSERT_TRUE(player.until([&] { return player.count("0") == 2; }));
    // The server sends single bytes and disconnects in the middle of a message.
    std::optional<TcpSocket> line;
    // The listener still holds the abandoned connection in front of the new one. The second
    // accept() replaces the first socket, so line ends up as the connection in use.
    for (int i = 0; i < 2; ++i) {
        ASSERT_TRUE(listener.waitToReceive(5));
        line = listener.accept();
    }
    Bytes frame = writeAsServer({5, "slow"});
    for (uint8_t byte : frame) {
        // Checked before the next byte goes out, so the message must not appear until its last
        // byte has been sent.
        EXPECT_EQ(player.count("5 slow"), 0u);
        line->send({&byte, 1});
        player.until([] { return false; }, 0.003);
    }
    ASSERT_TRUE(player.hears("5 slow"));
    // Seven bytes of a message and then the end of the connection: the loss is reported, but the
    // fragment must not turn up as a message.
    line->send(ByteView(frame).first(7));
    line.reset();
    ASSERT_TRUE(player.hears("-3"));
    // A message that is longer than the client's buffer.
    player.client->Connect();
    ASSERT_TRUE(listener.waitToReceive(5));
    line = listener.accept();
    // With 5000 characters in a buffer of 4096 bytes the message can't ever be completed, so the
    // client has to give up the connection instead of waiting for the rest.
    line->send(writeAsServer({5, std::string(5000, 'l')}));
    ASSERT_TRUE(player.hears("-4"));
    // The first -5 belongs to the Connect() over the stuck connection, the second to the one after
    // the loss.
    EXPECT_EQ(player.heard, (std::vector<std::string>{"0", "-5", "0", "5 slow", "-3", "-5", "0", "-4"}));
    EXPECT_LT(player.longestFrame, 5); // seconds; a blocking call would take longer
}

TEST(TruskTcpNetwork, StopsReadingWhenTooManyMessagesWait) {
    Network world;
    TcpListener listener(0, here);
    Player<Tcp> player(listener.port(), 70000);
    size_t heard = 0;
    player.client->ReceivePkgHandle = [&](const ByteArray&) { ++heard; };
    player.client->Connect();
    ASSERT_TRUE(player.hears("0"));
    ASSERT_TRUE(listener.waitToReceive(5));
    std::optional<TcpSocket> line = listener.accept();
    Bytes frame = writeAsServer({1, std::string(1000, 'f')});
    // 200 MiB, more than the system's buffers hold. If the server could send all of it, the client
    // would be piling up messages without a limit.
    constexpr size_t flood = 200 << 20;
    // Counts bytes over the whole stream. A send may end inside a message, so the next one
    // continues at sent % frame.size(), which keeps the stream intact.
    size_t sent = 0;
    // No frame runs while the server sends.
    while (sent < flood && line->waitToSend(0.5f)) sent += line->sendSome(ByteView(frame).subspan(sent % frame.size()));
    EXPECT_LT(sent, flood);
    // The division leaves out a last message that was cut off. The client must start reading again
    // by itself once its queue is emptied.
    EXPECT_TRUE(player.until([&] { return heard == sent / frame.size(); })) << heard; // no message is lost
}

TEST(TruskTcpNetwork, SendsOnlySoManyMessagesThatWaitedForTheConnection) {
    Network world;
    GameServer server;
    Player<Tcp> player(server.ports.tcp, 65536);
    // The number of a message is its place in the row; up to 59999 it fits into the two bytes.
    for (int i = 0; i < 60000; ++i) player.client->SendMessage(toServer(i, "here I am", false));
    player.client->Connect();
    EXPECT_TRUE(player.hears("3999 here I am"));
    player.client->SendMessage(toServer(1, "now"));
    EXPECT_TRUE(player.hears("1 now"));
    // Of the 60000 messages the oldest 4000, with the numbers 0 to 3999, were kept and the later
    // ones dropped. The one sent after the connection makes 4001.
    EXPECT_EQ(server.receivedCount, 4001);
    // The sending thread can't send them as fast.
    std::vector<ByteArray> many(20000, toServer(1, "connected", false));
    for (ByteArray& message : many) player.client->SendMessage(std::move(message));
    // 4001 + 20000 = 24001, so none may be missing this time. A timeout shows in the next check,
    // which also gives the number that arrived.
    player.until([&] { return server.receivedCount == 24001; });
    EXPECT_EQ(server.receivedCount, 24001) << "only messages that wait for a connection are dropped";
}

// The handler connects again, which drops everything that belongs to the lost connection.
TEST(TruskTcpNetwork, DeliversTheLastMessagesBeforeItReportsTheLoss) {
    Network world;
    TcpListener listener(0, here);
    Player<Tcp> player(listener.port(), 4096);
    player.client->Connect();
    ASSERT_TRUE(player.hears("0"));
    player.client->setOnClosed([&](TruskNetworkBase*, int result, const std::string&) {
        player.heard.push_back(std::to_string(result));
        // Connect() reports -5 for the connection that it closes, and that must not lead to
        // another attempt from here.
        if (result != -5) player.client->Connect();
    });
    ASSERT_TRUE(listener.waitToReceive(5));
    listener.accept()->send(writeAsServer({5, "you have won"})); // and closes the connection
    // IsConnect() turns false as soon as the loss is noticed, without an update. So the message
    // and the loss are both waiting when the first update comes, and their order is decided there.
    for (int i = 0; i < 5000 && player.client->IsConnect(); ++i) // without an update, as during a long frame
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    ASSERT_TRUE(player.until([&] { return player.heard.size() >= 4; }));
    // The new connection may already have added results of its own, which are of no interest here.
    player.heard.resize(4);
    EXPECT_EQ(player.heard, (std::vector<std::string>{"0", "5 you have won", "-3", "-5"}));
}

TEST(TruskUdpNetwork, JoinsSplitMessagesAndSurvivesALostPiece) {
    Network world;
    TestPort server;
    Player<Udp> player(server.port, 2000);
    player.client->Connect();
    player.client->SendMessage(toServer(1, "I am here"));
    // The server learns from this datagram where to send its answers.
    ASSERT_TRUE(server.receive(5000));
    Bytes one = writeAsServer({1, "one"}), two = writeAsServer({2, "two"}), both = one;
    both.insert(both.end(), two.begin(), two.end());
    // Two messages in one datagram, then an empty datagram, then the same two cut at a place that
    // isn't their border. The client must join and split them as a stream.
    server.answer(both);
    server.answer({});
    server.answer(ByteView(both).first(10));
    server.answer(ByteView(both).subspan(10));
    ASSERT_TRUE(player.until([&] { return player.heard.size() == 5; }));
    EXPECT_EQ(player.heard, (std::vector<std::string>{"0", "1 one", "2 two", "1 one", "2 two"}));
    server.answer(ByteView(both).first(one.size() + 3)); // the rest is lost
    server.answer(two);
    server.answer(ByteView(both).subspan(one.size() + 3)); // arrives too late
    server.answer(both);
    ASSERT_TRUE(player.until([&] { return player.heard.size() == 9; }));
    // "1 one" comes from the incomplete datagram and "2 two" from the next one, for which the
    // waiting fragment must be given up. The late piece is no message and disappears, and the last
    // datagram gives both once more.
    EXPECT_EQ(player.heard[5] + player.heard[6] + player.heard[7] + player.heard[8], "1 one2 two1 one2 two");
    server.answer(ByteView(both).first(one.size() + 3)); // the rest is lost
    server.answer(writeAsServer({3, "plain"}, false));   // has no checksum
    EXPECT_TRUE(player.hears("3 plain"));
    server.answer(Bytes{0xff, 0xff, 0, 0});
    // 300 pieces of 8 bytes are 2400 bytes, more than the buffer of 2000, and none of them
    // completes a message.
    for (int i = 0; i < 300; ++i) server.answer(ByteView(one).first(8));
    ASSERT_TRUE(player.hears("-2")); // the error is reported
    // Nine entries so far, then "1 one", "3 plain" and a single "-2".
    EXPECT_EQ(player.heard.size(), 12u);

    player.client->SetHostPort("localhost", server.port); // host names are not resolved
    player.client->Connect();
    EXPECT_TRUE(player.hears("-4"));
}

TEST(TruskKcpNetwork, DeliversMessagesOnceAndInOrderOverABadNetwork) {
    Network world;
    GameServer server;
    // Packets arrive late, out of order, twice, damaged or not at all, so the client has to sort,
    // repeat and discard them before it hands anything on.
    Relay relay(server.ports.kcp, {.delay = 15, .jitter = 15, .loss = 0.2f, .repeat = 0.2f, .damage = 0.1f});
    Player<KcpClient> player(relay.port(), 4096);
    player.client->Connect();
    player.client->AdjustWindowSize(256, 256);
    constexpr int count = 120; // the server's window holds 128
    for (int i = 0; i < count; ++i) {
        player.client->SendMessage(toServer(i, std::string(200, 'k')));
        // Waits in the first round only, as i is not 0 later on.
        ASSERT_TRUE(
            i ||
            player.hears("0 " + std::string(200, 'k'))); // the server's first answer tells the client the window size
        // Spreads the messages over about half a second, so that the cut after message 70 falls
        // into the middle of the traffic.
        player.until([] { return false; }, 0.004);
        if (i == 70) { // the network fails for a moment, as in a tunnel
            relay.isCut = true;
            player.until([] { return false; }, 0.3);
            relay.isCut = false;
        }
    }
    ASSERT_TRUE(player.until([&] { return player.heard.size() > count; }));
    EXPECT_EQ(player.heard[0], "0");
    // The results are shifted by one because the list begins with the connect result. Comparing
    // place by place finds missing, doubled and swapped messages alike.
    for (int i = 0; i < count; ++i)
        EXPECT_EQ(player.heard[size_t(i) + 1], std::to_string(i) + " " + std::string(200, 'k'));
}

TEST(TruskKcpNetwork, DeliversMessagesThatFillTheWindow) {
    Network world;
    GameServer server;
    Player<KcpClient> player(server.ports.kcp, 65536);
    player.client->setDropPackage(true); // the default for scripts
    player.client->Connect();
    // KCP puts up to 1376 bytes into a segment with its usual packet size of 1400, so 43000 bytes
    // need 32 of them, which is exactly the window set further down.
    std::string progress(43000, 'p'); // 32 segments
    player.client->SendMessage(toServer(1, progress, false));
    EXPECT_TRUE(player.hears("1 " + progress));
    player.client->AdjustWindowSize(32, 32);
    std::string longest(65533, 'l'); // the format allows no longer message
    // At 1376 bytes per segment this takes 48 segments, more than the window of 32, so it can't be
    // sent in one go. It must neither be dropped as too much nor wait for ever.
    player.client->SendMessage(toServer(2, longest, false));
    EXPECT_TRUE(player.hears("2 " + longest));

    Player<KcpClient> hasty(server.ports.kcp, 65536); // sends it before the server has told its window
    hasty.client->Connect();
    hasty.client->SendMessage(toServer(3, longest, false));
    EXPECT_TRUE(hasty.hears("3 " + longest));
}

// Two messages that together exceed the window. The second one is newer, so that it matters more.
TEST(TruskKcpNetwork, DropsTheOldestMessageOfAFullWindowIfWanted) {
    Network world;
    GameServer server;
    std::string first(27000, '1'), second(27000, '2'); // 20 segments each
    // Both messages are queued before the connection exists, so that they wait together: 20 + 20
    // segments against a window of 32.
    auto isFirstDropped = [&](bool dropPackage) {
        Player<TruskKcpNetwork> player(server.ports.kcp, 65536, true, true);
        player.client->bUDP = false;
        player.client->setDropPackage(dropPackage);
        player.client->SendMessage(toServer(1, first));
        player.client->SendMessage(toServer(2, second));
        player.client->Connect();
        EXPECT_TRUE(player.hears("2 " + second));
        // Messages arrive in order, so when the second one is there, the first has either come
        // already or won't come any more.
        return player.count("1 " + first) == 0;
    };
    // Without dropping, both must arrive although they don't fit into the window together.
    EXPECT_FALSE(isFirstDropped(false));
    // The first message may leave before the second one is queued if the machine is very busy.
    bool wasDropped = false;
    for (int attempt = 0; attempt < 5 && !wasDropped; ++attempt) wasDropped = isFirstDropped(true);
    EXPECT_TRUE(wasDropped);
}

TEST(TruskKcpNetwork, ReceivesRawDatagramsAndIgnoresDamagedOnes) {
    Network world;
    TestPort server;
    Player<TruskKcpNetwork> raw(server.port, 4096, false, false);
    std::vector<ByteArray> got;
    // Raw datagrams aren't encrypted, so the bytes are kept as they are instead of going through
    // read().
    raw.client->ReceivePkgHandle = [&](const ByteArray& message) { got.push_back(message); };
    raw.client->AdjustWindowSize(1, 1); // has no effect on raw datagrams
    raw.client->Connect();
    raw.client->SendMessage(ByteArray(10, 7));
    EXPECT_EQ(server.receive(5000), Bytes(10, 7));
    server.answer(Bytes(37, 3));
    // Longer than the 4096 bytes given to the client, and yet it must arrive whole.
    server.answer(Bytes(30000, 4));
    EXPECT_TRUE(raw.until([&] { return got.size() == 2; }));
    EXPECT_EQ(got, (std::vector{ByteArray(37, 3), ByteArray(30000, 4)}));

    Player<KcpClient> player(server.port, 4096);
    player.client->Connect();
    player.client->SendMessage(toServer(1, "x"));
    auto first = server.receive(5000);
    ASSERT_TRUE(first && first->size() > 20);
    // A fixed seed, so that a failure can be repeated.
    Random random(9);
    for (int i = 0; i < 2000; ++i) {
        Bytes wild(size_t(random.range(0, 60)));
        for (uint8_t& byte : wild) byte = uint8_t(random.bits());
        if (wild.size() >= 3 && i % 2) { // random content with a valid checksum
            // The checksum covers everything from the fourth byte on and stands in the second and
            // third, high byte first. With it, half of the longer datagrams get past the first
            // check and reach the protocol itself.
            uint16_t check = crc16(ByteView(wild).subspan(3));
            wild[1] = uint8_t(check >> 8), wild[2] = uint8_t(check);
        }
        server.answer(wild);
        // Lets the client work through the datagrams in portions, so that they aren't lost in a
        // full socket buffer.
        if (i % 50 == 0) player.until([] { return false; }, 0.002);
    }
    player.until([] { return false; }, 0.05);
    // None of this may produce a message, an error, a disconnect or a line in the log.
    EXPECT_EQ(player.heard, std::vector<std::string>{"0"});
    EXPECT_TRUE(player.client->IsConnect());
    EXPECT_EQ(world.lines.size(), 0u);
}

// --- scripts

TEST(TruskNetwork, ScriptsExchangeMessagesWithTheServer) {
    Network world;
    GameServer server;
    // The server hands out its answers in pieces of 500, so a text of 9000 characters has to be
    // put together by the clients.
    server.pieceSize = 500;
    // Created after the world and the server, so it is destroyed before them.
    Vm vm;
    vm.setGlobal("ports", Value(server.ports.tcp));
    vm.setGlobal("udp", Value(server.ports.udp));
    vm.setGlobal("kcp", Value(server.ports.kcp));
    // The three clients send the same text, and their handlers write the latest result or message
    // into heard under the client's name. The hotfix then replaces SendMessage of the TCP class:
    // the call with "never sent" reaches the script's function, which stores the length 10, while
    // the UDP client still sends. Setting it to nil brings back the real method.
    vm.run(R"(
        local Framework = Varnholt.Framework
        heard = {}
        lines = {tcp = Framework.TruskTcpNetwork(1024, 65536), udp = Framework.TruskUdpNetwork(1024, 65536),
                 kcp = Framework.TruskKcpNetwork(1024, 65536, false, true)}
        lines.kcp.bUDP = false
        lines.kcp.dropPackage = false
        for name, line in pairs(lines) do
            line:SetHostPort("127.0.0.1", name == "tcp" and ports or name == "udp" and udp or kcp)
            line.OnConnect = function(sender, result, text) assert(sender == line) heard[name] = result .. " " .. text end
            line.OnClosed = function(sender, result, text) heard[name] = result .. " " .. text end
            line.ReceivePkgHandle = function(message)
                local id, text = string.unpack(">I2s2", PelmAES.AESCFBDecrypt(message))
                heard[name] = id .. " " .. #text
            end
            line:Connect()
            line:SendMessage(PelmAES.AESCFBEncrypt(4711, string.pack(">s2", ("a"):rep(9000)), true))
        end
        hotfix(Framework.TruskTcpNetwork, "SendMessage", function(self, message) fixed = #message end)
        lines.tcp:SendMessage("never sent")
        lines.udp:SendMessage(PelmAES.AESCFBEncrypt(4711, string.pack(">s2", ("a"):rep(9000)), true))
        hotfix(Framework.TruskTcpNetwork, "SendMessage", nil)
    )");
    EXPECT_EQ(vm.global("fixed").whole(), 10);
    bool all = false;
    for (auto end = Steady::now() + std::chrono::seconds(20); !all && Steady::now() < end;) {
        vm.run("for _, line in pairs(lines) do line:UpdateNetwork() end");
        // An answer overwrites the connect result of its client, so the three entries become equal
        // only after the whole way there and back.
        all =
            vm.run("return heard.tcp == '4711 9000' and heard.udp == '4711 9000' and heard.kcp == '4711 9000'").flag();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    EXPECT_TRUE(all)
        << vm.run("return tostring(heard.tcp) .. '; ' .. tostring(heard.udp) .. '; ' .. tostring(heard.kcp)").text();
    // The closing result is delivered by an update, so one is needed before the check. The nil
    // message must raise an error that a script can catch.
    vm.run(
        "lines.tcp:Close() lines.tcp:UpdateNetwork() assert(heard.tcp == '-5 Disconnected!') assert(not pcall(lines.tcp.SendMessage, lines.tcp, nil))");
} // the VM is destroyed while its connections are open

TEST(TruskNetwork, TheVmCanEndWhileClientsConnect) {
    Network world;
    TcpListener busy(0, here); // accepts nobody, so only the first few clients connect
    auto vm = std::make_unique<Vm>();
    vm->setGlobal("port", Value(busy.port()));
    vm->run(R"(
        lines = {}
        for i = 1, 60 do
            lines[i] = Varnholt.Framework.TruskTcpNetwork(1024, 4096)
            lines[i]:SetHostPort("127.0.0.1", port)
            lines[i].OnConnect = function() up = (up or 0) + 1 end
            lines[i]:Connect()
        end
    )");
    // Runs until at least one client is connected, for about 5 s at most. The others are then
    // still in the middle of their attempts.
    for (int i = 0; i < 500 && !vm->run("return up ~= nil").flag(); ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        vm->run("for _, line in ipairs(lines) do line:UpdateNetwork() end");
    }
    // If all of them had connected, the end of the VM would meet no open attempt and the test
    // would show nothing.
    vm->run("assert(up < #lines)");
    auto begin = Steady::now();
    // Destroys the clients together with the VM. It must not wait until the system gives up on the
    // pending connections.
    vm = nullptr;
    EXPECT_LT(Steady::now() - begin, std::chrono::seconds(2));
}

TEST(TruskKcpNetwork, ASecondDoConnectCancelsTheFirst) {
    Network world;
    auto line = make<TruskKcpNetwork>(4096, 4096, false, true);
    // A host name for the first attempt and an address for the second, so that the first may still
    // be busy when the second has its socket.
    line->SetHostPort("localhost", 45991);
    line->DoConnect();
    line->SetHostPort("127.0.0.1", 45991);
    line->DoConnect();
    Socket* used = line->ClientSocket();
    // Time for the first attempt to finish late. The pointer is just compared afterwards: a
    // different socket would mean that the outdated attempt has won.
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    line->UpdateNetwork();
    EXPECT_EQ(line->ClientSocket(), used) << "the first attempt replaced the socket";
    line->Close();
}
