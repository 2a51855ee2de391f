#pragma once

#include "game/net/byte_array.h"

namespace CustomDataStruct {

// A buffer of fixed size with a position, where the next bytes are read or written.
class MemoryStream : public engine::Counted {
public:
    explicit MemoryStream(size_t length) : buffer(length) {}
    int64_t Length() const { return int64_t(buffer.size()); }
    int64_t Position() const { return int64_t(position); }
    void setPosition(int64_t to);

    int ReadByte();                        // -1 at the end
    ByteArray Read(int count);             // returns fewer bytes at the end
    void Write(const ByteArray& bytes);    // throws if there is not enough room
    std::span<uint8_t> next(size_t count); // moves the position past these bytes; throws if there are fewer

    ByteArray buffer;

private:
    size_t position = 0;
};

// Reads little-endian numbers from a stream.
class BinaryReader : public engine::Counted {
public:
    explicit BinaryReader(engine::Keep<MemoryStream> stream) : stream(std::move(stream)) {}
    template <class T> T read() {
        T value;
        std::memcpy(&value, stream->next(sizeof(T)).data(), sizeof(T));
        return value;
    }
    bool ReadBoolean() { return read<uint8_t>(); }
    ByteArray ReadBytes(int count) { return stream->Read(count); }

private:
    engine::Keep<MemoryStream> stream;
};
// Writes little-endian numbers to a stream.
class BinaryWriter : public engine::Counted {
public:
    explicit BinaryWriter(engine::Keep<MemoryStream> stream) : stream(std::move(stream)) {}
    template <class T> void write(T value) { std::memcpy(stream->next(sizeof(T)).data(), &value, sizeof(T)); }
    void WriteBoolean(bool value) { write(uint8_t(value)); }
    void WriteBytes(const ByteArray& bytes) { stream->Write(bytes); }

private:
    engine::Keep<MemoryStream> stream;
};

// A buffer of fixed size with random access, provided by `StreamBufferPool`.
class StreamBuffer : public engine::Counted {
public:
    StreamBuffer(int bufferSize, bool canWrite, bool canRead);
    StreamBuffer(ByteArray buffer, bool canWrite, bool canRead);
    void SetOperate(bool write, bool read);

    int size() const { return mMemStream ? int(mMemStream->buffer.size()) : 0; }
    const ByteArray& all() const { return whole().buffer; }
    ByteArray GetBuffer();
    std::span<uint8_t> bytes() { return mMemStream->buffer; }
    engine::Keep<MemoryStream> memStream();
    engine::Keep<BinaryReader> binaryReader();
    engine::Keep<BinaryWriter> binaryWriter();

    void CopyFrom(const ByteArray& src, int srcOffset, int dstOffset, int length);
    ByteArray CopyTo(ByteArray dst, int srcOffset, int dstOffset, int length); // returns the changed `dst`
    ByteArray ToArray();
    ByteArray ToArray(int start, int len);

    int64_t Position();
    void SetPosition(int64_t pos);
    void ResetStream();
    void ClearBuffer();
    void Dispose();      // the buffer can't be used afterwards
    ByteArray release(); // disposes of the buffer and returns its bytes

private:
    MemoryStream& whole() const; // throws after `Dispose`

    engine::Keep<MemoryStream> mMemStream;
    engine::Keep<BinaryReader> mBinaryReader;
    engine::Keep<BinaryWriter> mBinaryWriter;
    bool canWrite = false, canRead = false;
};

// Reuses stream buffers and byte arrays, for scripts and for the threads of sockets.
class StreamBufferPool {
public:
    static constexpr int BUFFER_POOL_SIZE = 500;

    static engine::Keep<StreamBuffer> GetStream(int expectedSize, bool canWrite, bool canRead);
    static void RecycleStream(StreamBuffer* stream); // also disposes of the stream

    static ByteArray GetBuffer(int expectedSize); // filled with zeros
    static ByteArray GetBuffer(StreamBuffer& stream);
    static ByteArray GetBuffer(StreamBuffer& stream, int start, int len);
    static std::optional<ByteArray> DeepCopy(const std::optional<ByteArray>& src);
    static void RecycleBuffer(ByteArray buffer);

    static ByteArray copyOf(engine::ByteView bytes);
    static int streamCount(); // unused streams in the pool
    static int bufferCount(); // unused arrays in the pool
};

}
