/*
 * Drives Kcp endpoints without a real network or real waiting: what an endpoint sends goes to a
 * callback, and its time comes from a variable that the test moves on. Hand-written hex segments
 * check the wire format, and a single endpoint that nobody answers shows how its repeats thin out.
 * For the other tests, Connection joins two endpoints: `carry` queues what one sends by arrival
 * time, and `pass` advances the clock, delivers what is due and updates both ends. Since it runs
 * on simulated time and seeded random numbers, a run doesn't depend on the machine's speed.
 */
#include "engine/core/maths.h"
#include "engine/net/kcp.h"

#include <gtest/gtest.h>

#include <cstring>
#include <map>

using namespace engine;

namespace {
// Two endpoints and a simulated network with its own clock, so that a simulated minute takes only a moment.
struct Connection {
    struct Conditions {
        uint32_t delay = 50; // ms each way
        float loss = 0, repeat = 0;
        int jitter = 0; // ms
    } conditions;
    // 0x100 = 256 ms before the 32-bit limit, so the ends have to cope with a wrapped clock early
    // on. The order of arrival depends on `passed`, which has 64 bits and doesn't wrap.
    uint32_t time = 0xffffff00; // wraps around soon
    Random random{11};
    // Sorted by arrival time. Datagrams with equal times keep the order in which they were
    // inserted, so without jitter nothing overtakes.
    std::multimap<uint64_t, std::pair<Kcp*, Bytes>> inTransit;
    uint64_t passed = 0; // ms
    size_t sent = 0;     // datagrams
    // The callbacks hold `this` and name the other endpoint, which for `game` is constructed
    // later. So nothing may be sent during construction, and a Connection must stay where it is in
    // memory.
    Kcp game{77, [this](ByteView d) { carry(server, d); }, [this] { return time; }};
    Kcp server{77, [this](ByteView d) { carry(game, d); }, [this] { return time; }};

    explicit Connection(Conditions conditions) : conditions(conditions) {
        for (Kcp* end : {&game, &server}) end->setNoDelay(true, 20, 2, true);
    }
    // Counts a datagram before deciding whether it is lost, so `sent` also measures the attempts
    // made while the network drops everything. A repeated datagram counts once, but its two copies
    // draw their jitter separately and may arrive far apart.
    void carry(Kcp& to, ByteView datagram) {
        ++sent;
        if (random.fraction() < conditions.loss) return;
        for (int copies = random.fraction() < conditions.repeat ? 2 : 1; copies > 0; --copies)
            inTransit.emplace(passed + conditions.delay + uint64_t(random.range(0, conditions.jitter + 1)),
                              std::pair(&to, Bytes(datagram.begin(), datagram.end())));
    }
    void pass() { // advances by one millisecond
        ++time, ++passed;
        while (!inTransit.empty() && inTransit.begin()->first <= passed) {
            // Copies the entry, because it is erased before `input` runs; `input` may send an
            // answer, which inserts into the same map.
            auto [to, datagram] = inTransit.begin()->second;
            inTransit.erase(inTransit.begin());
            to->input(datagram, false);
        }
        if (passed % 10 == 0) game.update(), server.update();
    }
};

// The number fills the first four bytes, so `size` must be at least 4. The other bytes hold number
// * 7, cut to 8 bits (21 for message 3), so a message put together from parts of two neighbours
// doesn't compare equal.
Bytes numbered(uint32_t number, size_t size) {
    Bytes message(size, uint8_t(number * 7));
    std::memcpy(message.data(), &number, sizeof number);
    return message;
}
}

TEST(Kcp, EncodesAndDecodesSegments) {
    // Four different bytes, so that a wrong byte order would show: the segment must contain
    // 04030201.
    uint32_t time = 0x01020304;
    std::vector<std::string> out;
    Kcp end(
        0x11223344, [&](ByteView datagram) { out.push_back(hexText(datagram)); }, [&] { return time; });
    end.setNoDelay(true, 20, 2, true);
    end.send(viewOf("hi"));
    end.flush();
    // Fields: conversation, command (push), fragments left, window, time, sequence number, next expected number, size.
    ASSERT_EQ(out.size(), 1u);
    // The header takes 4 + 1 + 1 + 2 + 4 + 4 + 4 + 4 = 24 bytes with the lowest byte first, then
    // come the two bytes of "hi". The window 2000 therefore means 0x0020 = 32 segments.
    EXPECT_EQ(out[0], "44332211"
                      "51"
                      "00"
                      "2000"
                      "04030201"
                      "00000000"
                      "00000000"
                      "02000000"
                      "6869");

    auto input = [&](std::string hex) {
        Bytes bytes;
        for (size_t i = 0; i < hex.size(); i += 2) bytes.push_back(uint8_t(std::stoi(hex.substr(i, 2), nullptr, 16)));
        return end.input(bytes, true);
    };
    // The other end acknowledges "hi" and sends "yo", which is acknowledged immediately, with the time of its segment.
    out.clear();
    // One datagram with two segments: command 52 confirms number 0 and repeats its time, and
    // command 51 carries "yo" with the time 0x0a, which the answer must return.
    EXPECT_TRUE(input("44332211"
                      "52"
                      "00"
                      "8000"
                      "04030201"
                      "00000000"
                      "01000000"
                      "00000000"
                      "44332211"
                      "51"
                      "00"
                      "8000"
                      "0a000000"
                      "00000000"
                      "01000000"
                      "02000000"
                      "796f"));
    ASSERT_EQ(out.size(), 1u);
    // The window is 0x1f = 31 here, not 32, because "yo" occupies a place until `receive` takes
    // it.
    EXPECT_EQ(out[0], "44332211"
                      "52"
                      "00"
                      "1f00"
                      "0a000000"
                      "00000000"
                      "01000000"
                      "00000000");
    EXPECT_EQ(end.load().waiting, 0u);
    EXPECT_EQ(end.load().remoteWindow, 128u);
    Bytes message;
    ASSERT_TRUE(end.receive(message));
    EXPECT_EQ(textOf(message), "yo");
    // A window probe is answered with the window size.
    out.clear();
    // The answer to command 53 leaves with the next flush. Its window is 32 again, since "yo" has
    // been read by now.
    EXPECT_TRUE(input("44332211"
                      "53"
                      "00"
                      "8000"
                      "00000000"
                      "00000000"
                      "01000000"
                      "00000000"));
    end.flush();
    ASSERT_EQ(out.size(), 1u);
    EXPECT_EQ(out[0].substr(0, 16), "44332211"
                                    "54"
                                    "00"
                                    "2000");

    // A segment that was never sent can't be confirmed.
    end.send(viewOf("ho"));
    end.flush();
    // The next expected number is 9, although only the numbers 0 and 1 were sent. The segment is
    // accepted as well-formed, but "ho" must go on waiting for its confirmation.
    EXPECT_TRUE(input("44332211"
                      "54"
                      "00"
                      "8000"
                      "00000000"
                      "00000000"
                      "09000000"
                      "00000000"));
    EXPECT_EQ(end.load().waiting, 1u);

    // The longer inputs carry sequence number 1, the one expected next, so data accepted by
    // mistake would become readable and `nextSize` would not return -1. The stated size ffffffff
    // also catches a length check that overflows in 32 bits.
    for (const char* wrong : {"", "443322",
                              "45332211"
                              "51"
                              "00"
                              "8000"
                              "00000000"
                              "01000000"
                              "01000000"
                              "00000000", // of another conversation
                              "44332211"
                              "50"
                              "00"
                              "8000"
                              "00000000"
                              "01000000"
                              "01000000"
                              "00000000", // unknown command
                              "44332211"
                              "51"
                              "00"
                              "8000"
                              "00000000"
                              "01000000"
                              "01000000"
                              "ffffffff"
                              "00"}) // data shorter than its stated length
        EXPECT_FALSE(input(wrong)) << wrong;
    EXPECT_EQ(end.nextSize(), -1);
}

TEST(Kcp, RepeatsLessAndLessOftenWhileTheOtherEndIsSilent) {
    const struct {
        bool noDelay;
        int fewest, most; // datagrams in a minute
    } cases[] = {{false, 6, 12}, {true, 50, 75}};
    for (auto& c : cases) {
        // Not reset between the two loops below: the first one runs to about 60 s, and the second
        // continues from there.
        uint32_t time = 1;
        int sent = 0;
        Kcp end(
            7, [&](ByteView) { ++sent; }, [&] { return time; });
        end.setNoDelay(c.noDelay, 10, 0, true);
        end.send(viewOf("hi"));
        for (; time < 60000; time += 10) end.update();
        EXPECT_TRUE(sent >= c.fewest && sent <= c.most) << sent;

        // A bare header: conversation 7, command 0x54, and 1 as the next expected number. That
        // confirms "hi", so its repeats stop and don't mix with the questions counted below. The
        // window in bytes 6 and 7 stays 0.
        Bytes full(24); // a segment that says there is no room for more
        full[0] = 7, full[4] = 0x54, full[16] = 1;
        ASSERT_TRUE(end.input(full, true));
        sent = 0;
        // The 65 seconds hold four questions, as 7 + 10.5 + 15.75 + 23.6 = 56.85; a fifth would
        // follow about 35 seconds after the fourth.
        for (; time < 125000; time += 10) end.update();
        EXPECT_EQ(sent, 4) << "questions whether there is room, after 7, 10.5, 15.75 and 23.6 more seconds";
    }
}

TEST(Kcp, MessagesArriveOnceAndInOrderDespiteLoss) {
    for (float loss : {0.0f, 0.05f, 0.2f, 0.4f}) {
        Connection connection({.delay = 50, .loss = loss, .repeat = loss / 2, .jitter = loss > 0 ? 30 : 0});
        if (loss > 0.2f) connection.game.setWindows(128, 128), connection.server.setWindows(128, 128);
        constexpr uint32_t count = 1000;
        std::vector<uint64_t> took, left(count);
        uint32_t next = 0, full = 0;
        // One message every 20 ms makes 20 seconds for 1000 messages. The limit of 120 seconds
        // ends the loop if some never arrive.
        for (Bytes message; took.size() < count && connection.passed < 120000; connection.pass()) {
            if (connection.passed % 20 == 0 && next < count) {
                full += connection.game.load().isFull();
                left[next] = connection.passed;
                ASSERT_TRUE(connection.game.send(numbered(next++, 200)));
                connection.game.flush();
            }
            while (connection.server.receive(message)) {
                // The count of messages received so far is also the number expected next, so a
                // lost, repeated or swapped message fails here.
                ASSERT_EQ(message, numbered(uint32_t(took.size()), 200)) << loss;
                took.push_back(connection.passed - left[took.size()]);
            }
        }
        ASSERT_EQ(took.size(), count) << loss;
        EXPECT_EQ(full, 0u) << "the send window was full, so a game would lose messages";
        std::sort(took.begin(), took.end());
        // With the sorted times, the middle one is the median. A round trip takes 2 * 50 ms plus
        // jitter; at 40 % loss no limit is set for the time.
        if (loss <= 0.2f) {
            EXPECT_LE(took[count / 2], 250u) << "more than 2.5 round trips";
        }
    }
}

TEST(Kcp, LongMessagesArriveWholeAndTheOldestCanBeDropped) {
    Connection connection({.loss = 0.2f});
    Bytes message, got;
    // 1376 bytes still fit into one segment, 1377 need two, and 40000 need 30, which is just below
    // the 32 that the other end has room for.
    for (uint32_t size : {4u, 1376u, 1377u, 40000u}) {
        ASSERT_TRUE(connection.game.send(numbered(size, size)));
        for (int i = 0; i < 20000 && !connection.server.receive(got); ++i) connection.pass();
        EXPECT_EQ(got, numbered(size, size));
    }
    EXPECT_FALSE(connection.game.send(Bytes(33 * 1376))); // the other end has room for 32 segments
    EXPECT_FALSE(connection.game.dropOldest());

    // Gives the last confirmations time to arrive, so that the count of waiting segments below
    // starts from zero.
    for (int i = 0; i < 5000; ++i) connection.pass();

    // A message whose transmission has begun is completed; `dropOldest` removes the next one entirely.
    connection.game.setWindows(1, 0);
    // 3000 bytes take three segments, so four messages make 12. The window of one segment lets the
    // first message begin; dropping the second leaves 9.
    for (uint32_t i = 1; i <= 4; ++i) connection.game.send(numbered(i, 3000));
    connection.game.flush();
    EXPECT_TRUE(connection.game.dropOldest());
    EXPECT_EQ(connection.game.load().waiting, 9u);
    std::vector<Bytes> all;
    for (int i = 0; i < 60000 && all.size() < 3; ++i, connection.pass())
        if (connection.server.receive(got)) all.push_back(got);
    EXPECT_EQ(all, (std::vector{numbered(1, 3000), numbered(3, 3000), numbered(4, 3000)}));
}

TEST(Kcp, ContinuesAfterAnInterruption) {
    Connection connection({.delay = 30});
    Bytes got;
    connection.conditions.loss = 1;
    connection.game.send(numbered(1, 100));
    for (int i = 0; i < 60000; ++i) connection.pass();
    EXPECT_LT(connection.sent, 100u); // few attempts during the interruption
    connection.conditions.loss = 0;
    int waited = 0;
    for (; waited < 5000 && !connection.server.receive(got); ++waited) connection.pass();
    EXPECT_LT(waited, 1200);

    // When the receiver stops reading, the sender asks for the window size from time to time, and continues later.
    for (uint32_t i = 0; i < 200; ++i) connection.game.send(numbered(i, 100));
    for (int i = 0; i < 30000; ++i) connection.pass();
    EXPECT_EQ(connection.game.load().remoteWindow, 0u);
    uint32_t next = 0;
    for (int i = 0; i < 30000 && next < 200; ++i, connection.pass())
        while (connection.server.receive(got)) ASSERT_EQ(got, numbered(next++, 100));
    EXPECT_EQ(next, 200u);
}

TEST(Kcp, DamagedDatagramsDoNoHarm) {
    Connection connection({});
    Random random(3);
    Bytes got, datagram;
    std::vector<Bytes> real;
    // Produces real datagrams of the same conversation as `game`, so that many damaged ones get
    // past the first check of the header.
    Kcp source(77, [&](ByteView d) { real.emplace_back(d.begin(), d.end()); });
    for (int i = 0; i < 30; ++i) source.send(numbered(uint32_t(i), size_t(random.range(4, 4000)))), source.flush();
    for (int i = 0; i < 20000; ++i) {
        datagram = real[size_t(random.range(0, int(real.size())))];
        // Changes up to five bytes from index 4 on, which leaves the conversation number intact
        // and hits mostly the other header fields. Afterwards the datagram is cut to a random
        // length, possibly to nothing.
        for (int changes = random.range(0, 6); changes > 0; --changes)
            datagram[size_t(random.range(4, int(std::min<size_t>(datagram.size(), 40))))] = uint8_t(random.bits());
        datagram.resize(size_t(random.range(0, int(datagram.size()) + 1)));
        connection.game.input(datagram, i % 2);
        while (connection.game.receive(got)) EXPECT_LE(got.size(), 32 * Kcp::datagramSize);
        if (i % 16 == 0) connection.pass();
    }
}
