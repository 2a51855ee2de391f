#include "engine/core/maths.h"
#include "engine/net/kcp.h"

#include <gtest/gtest.h>

#include <cstring>
#include <map>

using namespace engine;

namespace {
// Two ends and the network between them, in a time of their own: a minute passes in a moment.
struct Line {
    struct Weather {
        uint32_t delay = 50; // ms each way
        float loss = 0, repeat = 0;
        int jitter = 0; // ms
    } weather;
    uint32_t time = 0xffffff00; // runs over soon
    Random luck{11};
    std::multimap<uint64_t, std::pair<Kcp*, Bytes>> onTheWay;
    uint64_t passed = 0; // ms
    size_t sent = 0;     // datagrams
    Kcp game{77, [this](ByteView d) { carry(server, d); }, [this] { return time; }};
    Kcp server{77, [this](ByteView d) { carry(game, d); }, [this] { return time; }};

    explicit Line(Weather weather) : weather(weather) {
        for (Kcp* end : {&game, &server}) end->setNoDelay(true, 20, 2, true);
    }
    void carry(Kcp& to, ByteView datagram) {
        ++sent;
        if (luck.fraction() < weather.loss) return;
        for (int copies = luck.fraction() < weather.repeat ? 2 : 1; copies > 0; --copies)
            onTheWay.emplace(passed + weather.delay + uint64_t(luck.range(0, weather.jitter + 1)),
                             std::pair(&to, Bytes(datagram.begin(), datagram.end())));
    }
    void pass() { // a millisecond
        ++time, ++passed;
        while (!onTheWay.empty() && onTheWay.begin()->first <= passed) {
            auto [to, datagram] = onTheWay.begin()->second;
            onTheWay.erase(onTheWay.begin());
            to->input(datagram, false);
        }
        if (passed % 10 == 0) game.update(), server.update();
    }
};

Bytes numbered(uint32_t number, size_t size) {
    Bytes message(size, uint8_t(number * 7));
    std::memcpy(message.data(), &number, sizeof number);
    return message;
}
}

TEST(Kcp, SegmentsByHand) {
    uint32_t time = 0x01020304;
    std::vector<std::string> out;
    Kcp end(
        0x11223344, [&](ByteView datagram) { out.push_back(hexText(datagram)); }, [&] { return time; });
    end.setNoDelay(true, 20, 2, true);
    end.send(viewOf("hi"));
    end.flush();
    // conversation, push, last fragment, room for 32, time, number 0, expects 0, 2 bytes
    ASSERT_EQ(out.size(), 1u);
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
    // The other end confirms it and says "yo", which is confirmed at once, with its own time.
    out.clear();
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
    // Asked for its room, it tells it.
    out.clear();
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

    for (const char* wrong : {"", "443322",
                              "45332211"
                              "51"
                              "00"
                              "8000"
                              "00000000"
                              "01000000"
                              "01000000"
                              "00000000", // another's
                              "44332211"
                              "50"
                              "00"
                              "8000"
                              "00000000"
                              "01000000"
                              "01000000"
                              "00000000", // no command
                              "44332211"
                              "51"
                              "00"
                              "8000"
                              "00000000"
                              "01000000"
                              "01000000"
                              "ffffffff"
                              "00"}) // longer than it is
        EXPECT_FALSE(input(wrong)) << wrong;
    EXPECT_EQ(end.nextSize(), -1);
}

TEST(Kcp, AllArriveOnceAndInOrderWhateverTheWeather) {
    for (float loss : {0.0f, 0.05f, 0.2f, 0.4f}) {
        Line line({.delay = 50, .loss = loss, .repeat = loss / 2, .jitter = loss > 0 ? 30 : 0});
        if (loss > 0.2f)
            line.game.setWindows(128, 128), line.server.setWindows(128, 128); // as a game in bad weather would
        constexpr uint32_t count = 1000;
        std::vector<uint64_t> took, left(count);
        uint32_t next = 0, full = 0;
        for (Bytes message; took.size() < count && line.passed < 120000; line.pass()) {
            if (line.passed % 20 == 0 && next < count) {
                full += line.game.load().isFull();
                left[next] = line.passed;
                ASSERT_TRUE(line.game.send(numbered(next++, 200)));
                line.game.flush();
            }
            while (line.server.receive(message)) {
                ASSERT_EQ(message, numbered(uint32_t(took.size()), 200)) << loss;
                took.push_back(line.passed - left[took.size()]);
            }
        }
        ASSERT_EQ(took.size(), count) << loss;
        EXPECT_EQ(full, 0u) << "a game would have lost messages";
        std::sort(took.begin(), took.end());
        if (loss <= 0.2f) {
            EXPECT_LE(took[count / 2], 250u) << "2.5 round trips";
        }
    }
}

TEST(Kcp, LongMessagesComeWholeAndTheOldestGivesWay) {
    Line line({.loss = 0.2f});
    Bytes message, got;
    for (uint32_t size : {4u, 1376u, 1377u, 40000u}) {
        ASSERT_TRUE(line.game.send(numbered(size, size)));
        for (int i = 0; i < 20000 && !line.server.receive(got); ++i) line.pass();
        EXPECT_EQ(got, numbered(size, size));
    }
    EXPECT_FALSE(line.game.send(Bytes(33 * 1376))); // the other end has room for 32 segments
    EXPECT_FALSE(line.game.dropOldest());

    for (int i = 0; i < 5000; ++i) line.pass();

    // What has begun to go out is finished; after it the oldest goes as a whole.
    line.game.setWindows(1, 0);
    for (uint32_t i = 1; i <= 4; ++i) line.game.send(numbered(i, 3000));
    line.game.flush();
    EXPECT_TRUE(line.game.dropOldest());
    EXPECT_EQ(line.game.load().waiting, 9u);
    std::vector<Bytes> all;
    for (int i = 0; i < 60000 && all.size() < 3; ++i, line.pass())
        if (line.server.receive(got)) all.push_back(got);
    EXPECT_EQ(all, (std::vector{numbered(1, 3000), numbered(3, 3000), numbered(4, 3000)}));
}

TEST(Kcp, ALineThatWasCutGoesOnByItself) {
    Line line({.delay = 30});
    Bytes got;
    line.weather.loss = 1;
    line.game.send(numbered(1, 100));
    for (int i = 0; i < 60000; ++i) line.pass();
    EXPECT_LT(line.sent, 100u); // and nobody shouts meanwhile
    line.weather.loss = 0;
    int waited = 0;
    for (; waited < 5000 && !line.server.receive(got); ++waited) line.pass();
    EXPECT_LT(waited, 1200);

    // A reader that stops: the sender waits for room, asks for it from time to time, and goes on.
    for (uint32_t i = 0; i < 200; ++i) line.game.send(numbered(i, 100));
    for (int i = 0; i < 30000; ++i) line.pass();
    EXPECT_EQ(line.game.load().remoteWindow, 0u);
    uint32_t next = 0;
    for (int i = 0; i < 30000 && next < 200; ++i, line.pass())
        while (line.server.receive(got)) ASSERT_EQ(got, numbered(next++, 100));
    EXPECT_EQ(next, 200u);
}

TEST(Kcp, ForeignDatagramsDoNoHarm) {
    Line line({});
    Random luck(3);
    Bytes got, datagram;
    std::vector<Bytes> real;
    Kcp source(77, [&](ByteView d) { real.emplace_back(d.begin(), d.end()); });
    for (int i = 0; i < 30; ++i) source.send(numbered(uint32_t(i), size_t(luck.range(4, 4000)))), source.flush();
    for (int i = 0; i < 20000; ++i) {
        datagram = real[size_t(luck.range(0, int(real.size())))];
        for (int changes = luck.range(0, 6); changes > 0; --changes)
            datagram[size_t(luck.range(4, int(std::min<size_t>(datagram.size(), 40))))] = uint8_t(luck.bits());
        datagram.resize(size_t(luck.range(0, int(datagram.size()) + 1)));
        line.game.input(datagram, i % 2);
        while (line.game.receive(got)) EXPECT_LE(got.size(), 32 * Kcp::datagramSize);
        if (i % 16 == 0) line.pass();
    }
}
