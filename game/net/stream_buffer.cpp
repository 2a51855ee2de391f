/*
 * Provides byte streams of fixed size, buffers that wrap them for scripts and sockets, and a pool
 * that reuses their memory. A `StreamBuffer` and its reader and writer work on the same
 * `MemoryStream`, so they share one position. Taking a stream from the pool moves an array into a
 * new `StreamBuffer`; recycling zeroes the array, moves it back and leaves the stream disposed of.
 * Plain arrays are pooled apart from streams, by capacity instead of exact size, and under their
 * own lock. The descriptions at the end make the classes available to scripts.
 */
#include "game/net/stream_buffer.h"

#include "engine/reflect/describe.h"

#include <bit>
#include <map>
#include <mutex>

using namespace engine;

namespace CustomDataStruct {

// --- streams

void MemoryStream::setPosition(int64_t to) {
    if (to < 0 || to > Length()) throw Error("the position {0} is outside a stream of {1} bytes", to, Length());
    position = size_t(to);
}

std::span<uint8_t> MemoryStream::next(size_t count) {
    // The position is kept within the size, so this subtraction can't wrap around, as adding a
    // huge `count` to the position could.
    if (count > buffer.size() - position)
        throw Error("the stream has {0} bytes left, not {1}", buffer.size() - position, count);
    position += count;
    return std::span(buffer).subspan(position - count, count);
}

int MemoryStream::ReadByte() { return position < buffer.size() ? next(1)[0] : -1; }

ByteArray MemoryStream::Read(int count) {
    if (count < 0) throw Error("cannot read {0} bytes", count);
    // Clamps to what is left: with 10 bytes and position 8, `Read(5)` returns 2 bytes, and the
    // next call returns none.
    return ByteArray(ByteView(next(std::min(size_t(count), buffer.size() - position))));
}

// `next` throws before anything is copied, so a write that doesn't fit changes neither the bytes
// nor the position.
void MemoryStream::Write(const ByteArray& bytes) { std::copy(bytes.begin(), bytes.end(), next(bytes.size()).begin()); }

static size_t sizeFor(int expected) {
    // Rejected before the conversion, which would turn -1 into a huge size.
    if (expected <= 0) throw Error("expectedSize must > 0!");
    return size_t(expected);
}

StreamBuffer::StreamBuffer(int bufferSize, bool canWrite, bool canRead)
    : StreamBuffer(ByteArray(sizeFor(bufferSize)), canWrite, canRead) {}

// Starts with an empty stream and moves the array in, so a pooled array is taken over without
// another copy. `SetOperate` comes last because it looks at the size.
StreamBuffer::StreamBuffer(ByteArray buffer, bool canWrite, bool canRead) : mMemStream(make<MemoryStream>(0)) {
    mMemStream->buffer = std::move(buffer);
    SetOperate(canWrite, canRead);
}

MemoryStream& StreamBuffer::whole() const {
    if (!mMemStream) throw Error("this stream buffer was disposed of");
    return *mMemStream;
}

// The flags are consulted when the stream, reader or writer is requested; one that was handed out
// earlier keeps working after a change.
void StreamBuffer::SetOperate(bool write, bool read) {
    HOTFIX(void, SetOperate, write, read);
    if (!write && size() <= 0) throw Error("bufferSize must > 0 when can not write");
    canWrite = write;
    canRead = read;
}

ByteArray StreamBuffer::GetBuffer() {
    HOTFIX(ByteArray, GetBuffer);
    return all();
}

Keep<MemoryStream> StreamBuffer::memStream() {
    if (!canRead && !canWrite) throw Error("The stream buffer can not read and can not write!");
    return &whole();
}

Keep<BinaryReader> StreamBuffer::binaryReader() {
    if (!canRead) throw Error("The stream buffer can not read!");
    // Created on first use and kept, so later calls return the same reader.
    if (!mBinaryReader) mBinaryReader = make<BinaryReader>(memStream());
    return mBinaryReader;
}

Keep<BinaryWriter> StreamBuffer::binaryWriter() {
    if (!canWrite) throw Error("The stream buffer can not write!");
    if (!mBinaryWriter) mBinaryWriter = make<BinaryWriter>(memStream());
    return mBinaryWriter;
}

static void copy(ByteView from, std::span<uint8_t> to) { std::copy(from.begin(), from.end(), to.begin()); }

void StreamBuffer::CopyFrom(const ByteArray& src, int srcOffset, int dstOffset, int length) {
    HOTFIX(void, CopyFrom, src, srcOffset, dstOffset, length);
    // Both ranges are checked before the first byte is copied, and a negative `length` is refused
    // too. The stream's position plays no part. The sums use 64 bits, because 2147483647 + 1 would
    // overflow an `int`.
    copy(src.part(srcOffset, int64_t(srcOffset) + length), whole().buffer.part(dstOffset, int64_t(dstOffset) + length));
}

ByteArray StreamBuffer::CopyTo(ByteArray dst, int srcOffset, int dstOffset, int length) {
    HOTFIX(ByteArray, CopyTo, dst, srcOffset, dstOffset, length);
    copy(all().part(srcOffset, int64_t(srcOffset) + length), dst.part(dstOffset, int64_t(dstOffset) + length));
    return dst;
}

ByteArray StreamBuffer::ToArray() {
    HOTFIX(ByteArray, ToArray);
    return StreamBufferPool::GetBuffer(*this);
}

ByteArray StreamBuffer::ToArray(int start, int len) {
    HOTFIX(ByteArray, ToArray, start, len);
    return StreamBufferPool::GetBuffer(*this, start, len);
}

int64_t StreamBuffer::Position() {
    HOTFIX(int64_t, Position);
    return whole().Position();
}

void StreamBuffer::SetPosition(int64_t pos) {
    HOTFIX(void, SetPosition, pos);
    whole().setPosition(pos);
}

void StreamBuffer::ResetStream() {
    HOTFIX(void, ResetStream);
    whole().setPosition(0);
}

void StreamBuffer::ClearBuffer() {
    HOTFIX(void, ClearBuffer);
    std::fill(whole().buffer.begin(), whole().buffer.end(), uint8_t(0));
}

void StreamBuffer::Dispose() {
    HOTFIX(void, Dispose);
    release();
}

ByteArray StreamBuffer::release() {
    // Also empties the stream itself, because a script may still hold it or a reader of it.
    ByteArray bytes = mMemStream ? std::move(mMemStream->buffer) : ByteArray();
    if (mMemStream) mMemStream->setPosition(0);
    if (mMemStream) mMemStream->buffer.clear();
    mMemStream = nullptr;
    mBinaryReader = nullptr;
    mBinaryWriter = nullptr;
    return bytes;
}

// --- the pool

namespace {
struct Pool {
    // `streamLock` guards `streamPool` and `streamCount`; `bufferLock` guards `bufferPool` and
    // `bufferCount`.
    std::mutex streamLock, bufferLock;
    std::map<size_t, std::vector<ByteArray>> streamPool; // by size
    // By capacity in powers of two, so that arrays can be reused for similar lengths.
    std::vector<ByteArray> bufferPool[33];
    // Equal to the number of arrays in the lists, so a change to a list must adjust its count
    // under the same lock.
    int streamCount = 0, bufferCount = 0;
};
Pool& pool() {
    static Pool& pool = *new Pool; // never destroyed, because threads may still use it at the program's end
    return pool;
}
}

int StreamBufferPool::streamCount() {
    std::lock_guard lock(pool().streamLock);
    return pool().streamCount;
}

int StreamBufferPool::bufferCount() {
    std::lock_guard lock(pool().bufferLock);
    return pool().bufferCount;
}

Keep<StreamBuffer> StreamBufferPool::GetStream(int expectedSize, bool canWrite, bool canRead) {
    HOTFIX_STATIC(StreamBufferPool, Keep<StreamBuffer>, GetStream, expectedSize, canWrite, canRead);
    size_t size = sizeFor(expectedSize);
    {
        std::lock_guard lock(pool().streamLock);
        // Only an exact match will do, because the array's size becomes the stream's size.
        auto& same = pool().streamPool[size];
        if (!same.empty()) {
            ByteArray buffer = std::move(same.back());
            same.pop_back();
            --pool().streamCount;
            return make<StreamBuffer>(std::move(buffer), canWrite, canRead);
        }
    }
    return make<StreamBuffer>(expectedSize, canWrite, canRead);
}

void StreamBufferPool::RecycleStream(StreamBuffer* stream) {
    HOTFIX_STATIC(StreamBufferPool, void, RecycleStream, stream);
    // A stream that was disposed of has the size 0, so a second call for the same stream does
    // nothing.
    if (!stream || !stream->size()) return;
    // Zeroed here, so that a reused stream starts out like a new one. Must come before `release`,
    // after which the stream has no buffer.
    stream->ClearBuffer();
    ByteArray buffer = stream->release();
    std::lock_guard lock(pool().streamLock);
    ++pool().streamCount;
    pool().streamPool[buffer.size()].push_back(std::move(buffer));
}

// Returns an empty array with a capacity of at least `size`, from the pool if possible.
static ByteArray emptyBuffer(size_t size) {
    // Rounds up to a power of two: 100 and 128 give class 7 (128 bytes), 129 gives class 8 (256
    // bytes). `size` must be at least 1, because 0 - 1 would wrap around to a class outside the
    // pool.
    size_t sizeClass = size_t(std::bit_width(size - 1));
    {
        std::lock_guard lock(pool().bufferLock);
        auto& same = pool().bufferPool[sizeClass];
        if (!same.empty()) {
            ByteArray buffer = std::move(same.back());
            same.pop_back();
            --pool().bufferCount;
            return buffer;
        }
    }
    ByteArray buffer;
    buffer.reserve(size_t(1) << sizeClass);
    return buffer;
}

ByteArray StreamBufferPool::copyOf(ByteView bytes) {
    // `emptyBuffer` can't take 0, and `RecycleBuffer` keeps no empty arrays either.
    if (bytes.empty()) return {};
    ByteArray buffer = emptyBuffer(bytes.size());
    buffer.assign(bytes.begin(), bytes.end());
    return buffer;
}

ByteArray StreamBufferPool::GetBuffer(int expectedSize) {
    HOTFIX_STATIC(StreamBufferPool, ByteArray, GetBuffer, expectedSize);
    ByteArray buffer = emptyBuffer(sizeFor(expectedSize));
    // The array arrives empty, so `resize` zeroes every byte, whatever the array held before.
    buffer.resize(size_t(expectedSize));
    return buffer;
}

ByteArray StreamBufferPool::GetBuffer(StreamBuffer& stream) {
    HOTFIX_STATIC(StreamBufferPool, ByteArray, GetBuffer, &stream);
    return copyOf(stream.all());
}

ByteArray StreamBufferPool::GetBuffer(StreamBuffer& stream, int start, int len) {
    HOTFIX_STATIC(StreamBufferPool, ByteArray, GetBuffer, &stream, start, len);
    // Called only for its check: it refuses a length of 0, which `part` would accept.
    sizeFor(len);
    return copyOf(stream.all().part(start, int64_t(start) + len));
}

std::optional<ByteArray> StreamBufferPool::DeepCopy(const std::optional<ByteArray>& src) {
    HOTFIX_STATIC(StreamBufferPool, std::optional<ByteArray>, DeepCopy, src);
    return src ? std::optional(copyOf(*src)) : std::nullopt;
}

void StreamBufferPool::RecycleBuffer(ByteArray buffer) {
    HOTFIX_STATIC(StreamBufferPool, void, RecycleBuffer, buffer);
    if (buffer.empty()) return;
    buffer.clear();
    // Rounds down, where `emptyBuffer` rounds up: a capacity of 200 goes to class 7, whose arrays
    // must hold at least 128 bytes. An array is therefore large enough for any request that its
    // class serves.
    size_t sizeClass = size_t(std::bit_width(buffer.capacity())) - 1;
    auto& sizeClasses = pool().bufferPool;
    ByteArray discarded; // freed once the lock is released
    std::lock_guard lock(pool().bufferLock);
    if (sizeClass >= std::size(sizeClasses)) return;
    // The 501st array is still accepted; after that, adding one means removing another.
    if (pool().bufferCount > BUFFER_POOL_SIZE) {
        // The pool is full. Replaces an array of the most frequent size, because the new array's size was needed
        // recently.
        auto& fullest = *std::max_element(std::begin(sizeClasses), std::end(sizeClasses),
                                          [](auto& a, auto& b) { return a.size() < b.size(); });
        // The new array would only replace one of its own class, so it is dropped instead.
        if (&fullest == &sizeClasses[sizeClass]) return;
        discarded = std::move(fullest.back());
        fullest.pop_back();
        --pool().bufferCount;
    }
    ++pool().bufferCount;
    // Reserves room for as many arrays as the whole pool can hold, 501, so the list never has to
    // grow later.
    if (sizeClasses[sizeClass].empty()) sizeClasses[sizeClass].reserve(BUFFER_POOL_SIZE + 1);
    sizeClasses[sizeClass].push_back(std::move(buffer));
}

}

using namespace CustomDataStruct;
ByteArray engine::TypeOf<ByteArray>::from(const Value& v) {
    if (v.kind() != Value::Kind::Text) wants("a string of bytes", v);
    return StreamBufferPool::copyOf(viewOf(v.text()));
}

DESCRIBE(CustomDataStruct::MemoryStream, Object) {
    PROPERTIES(Length);
    property<&Self::Position, &Self::setPosition>("Position");
    METHODS(ReadByte, Read, Write);
}

DESCRIBE(CustomDataStruct::BinaryReader, Object) {
    METHODS(ReadBoolean, ReadBytes);
    method<&Self::read<uint8_t>>("ReadByte");
    method<&Self::read<int16_t>>("ReadInt16");
    method<&Self::read<uint16_t>>("ReadUInt16");
    method<&Self::read<int32_t>>("ReadInt32");
    method<&Self::read<uint32_t>>("ReadUInt32");
    method<&Self::read<int64_t>>("ReadInt64");
    method<&Self::read<float>>("ReadSingle");
    method<&Self::read<double>>("ReadDouble");
}

DESCRIBE(CustomDataStruct::BinaryWriter, Object) {
    METHODS(WriteBoolean, WriteBytes);
    method<&Self::write<uint8_t>>("WriteByte");
    method<&Self::write<int16_t>>("WriteInt16");
    method<&Self::write<uint16_t>>("WriteUInt16");
    method<&Self::write<int32_t>>("WriteInt32");
    method<&Self::write<uint32_t>>("WriteUInt32");
    method<&Self::write<int64_t>>("WriteInt64");
    method<&Self::write<float>>("WriteSingle");
    method<&Self::write<double>>("WriteDouble");
}

DESCRIBE(CustomDataStruct::StreamBuffer, Object) {
    constructor<int, bool, bool>();
    METHODS(SetOperate);
    PROPERTIES(size);
    METHODS(GetBuffer);
    PROPERTIES(memStream, binaryReader, binaryWriter);
    METHODS(CopyFrom, CopyTo);
    // `Args` picks the overload by its parameters; scripts see both under one name.
    method<Args<>::of(&Self::ToArray)>("ToArray");
    method<Args<int, int>::of(&Self::ToArray)>("ToArray");
    METHODS(Position, SetPosition, ResetStream, ClearBuffer, Dispose);
}

DESCRIBE(CustomDataStruct::StreamBufferPool, Record) {
    constant("BUFFER_POOL_SIZE", Self::BUFFER_POOL_SIZE);
    METHODS(GetStream, RecycleStream);
    method<Args<int>::of(&Self::GetBuffer)>("GetBuffer");
    method<Args<StreamBuffer&>::of(&Self::GetBuffer)>("GetBuffer");
    method<Args<StreamBuffer&, int, int>::of(&Self::GetBuffer)>("GetBuffer");
    METHODS(DeepCopy, RecycleBuffer);
}
