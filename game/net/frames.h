#pragma once

#include "game/net/message_queue.h"
#include "game/net/stream_buffer.h"

namespace Varnholt::Framework {

// The format of a message in a stream: length of the body (2 bytes), checksum (2 bytes), body. Numbers are big-endian.
constexpr size_t lengthSize = 2, checkSize = 2, longestBody = UINT16_MAX;
constexpr size_t longestDatagram = 65535;

inline uint16_t read16(engine::ByteView from) { return uint16_t(from[0] << 8 | from[1]); }
inline void write16(std::span<uint8_t> to, size_t value) {
    to[0] = uint8_t(value >> 8);
    to[1] = uint8_t(value);
}

// Moves the complete messages among the first `length` bytes into the queue, with their checksum but without their
// length. The remaining bytes move to the front.
void splitFrames(CustomDataStruct::StreamBuffer& stream, int& length, IMessageQueue& into);

// True if the bytes are complete, undamaged messages and nothing else.
bool areWholeFrames(engine::ByteView bytes);

}
