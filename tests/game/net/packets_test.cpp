/*
 * Exercises the path of a game message: PelmAES builds and reads it, splitFrames cuts it out of a
 * byte stream, a MessageQueue holds it until it is taken, and StreamBufferPool lends buffers. A
 * frame starts with two length bytes and two checksum bytes, where checksum 0 marks a plain
 * message. The decrypting functions expect it without the length, so the tests often drop two
 * bytes. Encryption uses random numbers, so its output is mostly checked by reading it back.
 */
#include "engine/script/vm.h"
#include "game/net/frames.h"
#include "game/net/pelm_aes.h"
#include "tests/support/game_server.h"
#include "tests/support/test_world.h"

using namespace engine;
using namespace CustomDataStruct;
using Varnholt::Framework::MessageQueue;

namespace {
struct Packets : TestWorld {
    Packets() { setPacketKeys(); }
};
ByteArray bytes(const std::string& hex) {
    ByteArray result;
    for (size_t i = 0; i < hex.size(); i += 2) result.push_back(uint8_t(std::stoi(hex.substr(i, 2), nullptr, 16)));
    return result;
}
// Gives "none" for a refused message, so that it differs from a valid message without content,
// which gives an empty text.
std::string text(const std::optional<ByteArray>& array) { return array ? std::string(textOf(*array)) : "none"; }
}

TEST(PelmAES, ProducesAndReadsTheExactFormat) {
    Packets world;
    EXPECT_EQ(hexText(PelmAES::AESCFBEncrypt(0x1234, {}, false)), "000200001234");
    // Only the low 16 bits of the id are sent, so 0x51234 goes out as 1234. The length is 7: two
    // id bytes and five letters, without the four header bytes.
    EXPECT_EQ(hexText(PelmAES::AESCFBEncrypt(0x51234, ByteArray(viewOf("hello")), false)), "00070000123468656c6c6f");
    // The end is exclusive: 1 to 10 covers the nine digits and neither x. 0x31c3 is the well-known
    // CRC-16/XMODEM value for them.
    EXPECT_EQ(PelmAES::crc16(ByteArray(viewOf("x123456789x")), 1, 10), 0x31c3);
    EXPECT_EQ(PelmAES::crc16({}, 0, 0), 0);

    // Encrypted with other programs.
    EXPECT_EQ(text(PelmAES::AESCFBDecrypt(bytes("93d7e8226ea3204e4e"))), "\x12\x34hello");
    // Fourteen letters and two id bytes fill 16 bytes exactly. That message has 38 bytes and the
    // others 22, because a full block is followed by a whole block of padding.
    struct {
        const char* message;
        std::string payload;
    } secret[] = {{"c839f720d6f44727722a5cc50fec1254e8f1495fd752", ""},
                  {"a8e1010203fe26a46cdaccfa089d6f01c9663aecf7f334ed7b1f6df4a6533ba99863f4707433", "fourteen bytes"},
                  {"e427010203fe26a462d0d5e413f10366e00d4a919b89", "hello"}};
    for (auto& [message, payload] : secret) {
        EXPECT_EQ(text(PelmAES::AESCFBDecryptBk(bytes(message))), "\x12\x34" + payload);
        ByteArray ours = PelmAES::AESCFBEncrypt(0x1234, ByteArray(viewOf(payload)), true);
        EXPECT_EQ(ours.size(), bytes(message).size() + 2);
        EXPECT_EQ(size_t(ours[0] << 8 | ours[1]), ours.size() - 4);
        EXPECT_EQ(readAsServer(ByteView(ours).subspan(2)), (ServerMessage{0x1234, payload}));
        EXPECT_NE(PelmAES::AESCFBEncrypt(0x1234, ByteArray(viewOf(payload)), true), ours);
    }
}

TEST(PelmAES, RejectsDamagedMessagesAndInvalidArguments) {
    Packets world;
    // The first three are too short for a checksum. The others are the valid message from above
    // with one bit changed, in the body (4e to 4f) or in the checksum (d7 to d6).
    for (const char* damaged : {"", "00", "93", "93d7e8226ea3204e4f", "93d6e8226ea3204e4e"}) {
        EXPECT_FALSE(PelmAES::AESCFBDecrypt(bytes(damaged))) << damaged;
        EXPECT_FALSE(PelmAES::AESCFBDecryptBk(bytes(damaged))) << damaged;
    }
    // Checksum 0 with nothing behind it is an empty plain message, not a refused one.
    EXPECT_EQ(text(PelmAES::AESCFBDecrypt(bytes("0000"))), "");
    // Intact, but encrypted with the other cipher.
    EXPECT_THROW(PelmAES::AESCFBDecryptBk(bytes("93d7e8226ea3204e4e")), Error);
    ByteArray ten(10);
    for (auto [from, to] : {std::pair(-1, 3), {3, 2}, {0, 11}, {INT32_MIN, INT32_MAX}}) {
        EXPECT_THROW(PelmAES::crc16(ten, from, to), Error);
        EXPECT_THROW(PelmAES::recEncypt(ten, from, to), Error);
    }
    for (int offset : {-1, 7, 10, INT32_MAX}) EXPECT_THROW(PelmAES::decode(ten, offset), Error);
    // The length field has 16 bits. 65533 bytes and the id make 65535, the most it can hold, and
    // the header brings the array to 65539. Encryption lengthens the body, so there 65533 is
    // already too much.
    EXPECT_EQ(PelmAES::AESCFBEncrypt(1, ByteArray(65533), false).size(), 65539u);
    EXPECT_THROW(PelmAES::AESCFBEncrypt(1, ByteArray(65534), false), Error);
    EXPECT_THROW(PelmAES::AESCFBEncrypt(1, ByteArray(65533), true), Error);
    deployment().set("packetKey", "short");
    EXPECT_THROW(PelmAES::AESCFBEncrypt(1, {}, true), Error);
    EXPECT_NO_THROW(PelmAES::AESCFBEncrypt(1, {}, false));
}

// One in 65,536 encrypted messages has the checksum 0, which would mark it as plain.
TEST(PelmAES, EncryptedMessagesAreNeverMarkedAsPlain) {
    Packets world;
    auto firstTry = [](uint64_t seed) {
        chance().setSeed(seed);
        return crc16(ByteView(PelmAES::AESencode(bytes("1234"))).subspan(4));
    };
    uint64_t seed = 1;
    while (firstTry(seed) && seed < 1000000) ++seed;
    ASSERT_EQ(firstTry(seed), 0);
    // firstTry has used up random numbers, so the seed must be set again for AESCFBEncrypt to meet
    // the zero checksum.
    chance().setSeed(seed);
    ByteArray message = PelmAES::AESCFBEncrypt(0x1234, {}, true);
    EXPECT_NE(message[2] << 8 | message[3], 0);
    EXPECT_EQ(readAsServer(ByteView(message).subspan(2)), (ServerMessage{0x1234, ""}));
}

TEST(Frames, AreReadFromPiecesOfAnySize) {
    Random random(5);
    std::vector<ByteArray> sent;
    Bytes whole;
    for (int i = 0; i < 300; ++i) {
        Bytes frame = writeAsServer({i, std::string(size_t(i % 50 ? random.range(0, 200) : 5000), char(i))}, i % 2);
        sent.emplace_back(ByteView(frame).subspan(2));
        whole.insert(whole.end(), frame.begin(), frame.end());
    }
    StreamBuffer stream(8192, true, true);
    MessageQueue queue(10);
    int length = 0;
    for (ByteView rest = whole; !rest.empty();) {
        // A piece must fit behind the bytes still waiting. The buffer has to be larger than the
        // longest frame, or it would fill up without completing one, and pieces of size zero would
        // keep the loop running forever.
        size_t piece = std::min({rest.size(), size_t(random.range(1, 3000)), size_t(stream.size() - length)});
        std::copy_n(rest.begin(), piece, stream.bytes().begin() + length);
        length += int(piece);
        rest = rest.subspan(piece);
        // Queues the complete frames and lowers length to the unfinished rest, which must lie at
        // the front because the next piece is copied behind it.
        splitFrames(stream, length, queue);
    }
    std::vector<ByteArray> got;
    queue.MoveTo(got);
    EXPECT_EQ(got, sent);
    EXPECT_EQ(length, 0);
}

TEST(MessageQueue, IsFloodedOnlyWhileTooMuchWaits) {
    MessageQueue queue;
    std::vector<ByteArray> taken;
    auto add = [&](int count, size_t size) {
        for (int i = 0; i < count; ++i) queue.Add(ByteArray(size));
    };
    for (int frame = 0; frame < 40; ++frame) { // 40 MB in all
        add(1, 1 << 20);
        EXPECT_FALSE(queue.isFlooded()) << frame;
        // Taking messages must lower the amount that counts as waiting; otherwise the 16th
        // megabyte would flood the queue.
        queue.MoveTo(taken);
        taken.clear();
    }
    for (auto [count, size] : {std::pair(16, 1 << 20), {4000, 1}}) {
        add(count - 1, size_t(size));
        EXPECT_FALSE(queue.isFlooded()) << count;
        add(1, size_t(size));
        EXPECT_TRUE(queue.isFlooded()) << count;
        queue.Dispose();
        EXPECT_FALSE(queue.isFlooded()) << count;
    }
}

TEST(Frames, AreReadDespiteDamagedOnes) {
    Packets world;
    Random random(8);
    StreamBuffer stream(1500, true, true);
    int read = 0;
    for (int i = 0; i < 5000; ++i) {
        Bytes frames = writeAsServer({i, std::string(size_t(random.range(0, 60)), 'd')}, i % 3);
        Bytes more = PelmAES::AESCFBEncrypt(i, ByteArray(size_t(random.range(0, 60))), i % 2);
        frames.insert(frames.end(), more.begin(), more.end());
        // Overwrites a few bytes anywhere, length fields included, so a frame may claim more or
        // fewer bytes than it has.
        for (int changes = random.range(0, 4); changes > 0; --changes)
            frames[size_t(random.range(0, int(frames.size())))] = uint8_t(random.bits());
        std::copy(frames.begin(), frames.end(), stream.bytes().begin());
        int length = random.range(0, int(frames.size()) + 1);
        MessageQueue queue;
        splitFrames(stream, length, queue);
        ASSERT_GE(length, 0);
        std::vector<ByteArray> messages;
        queue.MoveTo(messages);
        for (const ByteArray& message : messages) {
            read += PelmAES::AESCFBDecrypt(message).has_value();
            try {
                PelmAES::AESCFBDecryptBk(message);
            } catch (const Error&) { // valid checksum, but the other cipher
            }
        }
    }
    // Without this, the test would also pass if no message were ever read.
    EXPECT_GT(read, 1000);
}

TEST(StreamBufferPool, ReusesClearedBuffersAndRejectsRecycledStreams) {
    EXPECT_THROW(StreamBufferPool::GetStream(0, true, true), Error);
    EXPECT_THROW(StreamBufferPool::GetBuffer(-1), Error);
    int before = StreamBufferPool::bufferCount();
    StreamBufferPool::RecycleBuffer({});
    EXPECT_EQ(StreamBufferPool::bufferCount(), before);
    StreamBufferPool::RecycleBuffer(ByteArray(viewOf("another's secret")));
    EXPECT_EQ(StreamBufferPool::GetBuffer(12), ByteArray(12));
    for (int i = 0; i < 600; ++i) StreamBufferPool::RecycleBuffer(ByteArray(20));
    EXPECT_EQ(StreamBufferPool::bufferCount(), 501);

    // A script that uses a stream after recycling it gets an error instead of another stream's bytes.
    Keep<StreamBuffer> stream = StreamBufferPool::GetStream(12345, true, true);
    Keep<BinaryWriter> writer = stream->binaryWriter();
    writer->write(int32_t(7));
    int streams = StreamBufferPool::streamCount();
    StreamBufferPool::RecycleStream(stream);
    // A second recycling must not add the stream again, or two later callers could be given the
    // same one.
    StreamBufferPool::RecycleStream(stream);
    EXPECT_EQ(StreamBufferPool::streamCount(), streams + 1);
    EXPECT_THROW(stream->ClearBuffer(), Error);
    EXPECT_THROW(writer->write(int32_t(7)), Error);
    EXPECT_EQ(StreamBufferPool::GetStream(12345, true, true)->binaryReader()->read<int32_t>(), 0);
}

TEST(StreamBufferPool, ScriptsReadAndWriteBytesAsStrings) {
    Packets world;
    Vm vm;
    // The 16 bytes hold 258 in bytes 0 to 3, 0.5 in 4 to 7, "ands" in 8 to 11, then zeros. Lua
    // strings cannot change, so CopyTo returns a new one. The wrong calls leave the source or the
    // buffer, as 14 + 4 > 16 does, and the last has an offset and count whose sum overflows an
    // int. Applying recEncypt twice to the same range restores the text.
    vm.run(R"(
        local Pool = CustomDataStruct.StreamBufferPool
        local stream = Pool.GetStream(16, true, true)
        stream.binaryWriter:WriteInt32(258)
        stream.binaryWriter:WriteSingle(0.5)
        stream:CopyFrom("hands", 1, 8, 4)
        assert(stream:ToArray(8, 4) == "ands" and stream:GetBuffer() == string.pack("<i4f", 258, 0.5) .. "ands" .. ("\0"):rep(4))
        assert(stream:CopyTo("......", 8, 2, 3) == "..and.")
        stream:ResetStream()
        assert(stream.binaryReader:ReadInt32() == 258 and stream.binaryReader:ReadSingle() == 0.5 and stream:Position() == 8)
        for _, wrong in ipairs{{"hands", 3, 0, 4}, {"hands", 0, 14, 4}, {"hands", -1, 0, 2}, {"hands", 0, 0, -1}, {"hands", 2147483647, 0, 2147483647}} do
            assert(not pcall(stream.CopyFrom, stream, table.unpack(wrong)))
        end
        assert(not pcall(function() stream.binaryWriter:WriteBytes(("x"):rep(9)) end))
        stream:SetOperate(true, false)
        assert(not pcall(function() return stream.binaryReader end))
        Pool.RecycleStream(stream)
        assert(Pool.GetBuffer(3) == "\0\0\0" and Pool.DeepCopy(nil) == nil and Pool.DeepCopy("") == "" and Pool.DeepCopy("ab") == "ab")

        local message = PelmAES.AESCFBEncrypt(77, string.pack(">s2", "name"), false)
        local id, name = string.unpack(">I2s2", PelmAES.AESCFBDecrypt(message:sub(3)))
        assert(id == 77 and name == "name" and PelmAES.AESCFBDecrypt("x") == nil)
        assert(PelmAES.recEncypt(PelmAES.recEncypt("..abc..", 2, 5), 2, 5) == "..abc.." and PelmAES.forluatime() >= 0)
        hotfix(PelmAES, "AESCFBDecrypt", function(bytes) return "fixed " .. bytes end)
        assert(PelmAES.AESCFBDecrypt("this") == "fixed this")
        hotfix(PelmAES, "AESCFBDecrypt", nil)
    )");
}
