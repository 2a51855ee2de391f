#pragma once

#include "game/net/message_queue.h"
#include "game/net/stream_buffer.h"

namespace Varnholt::Framework {

// A message on a stream: its length in 2 bytes, a check in 2 bytes, and then as many bytes as the length says. All
// numbers have their high byte first.
constexpr size_t lengthSize = 2, checkSize = 2, longestBody = UINT16_MAX;
constexpr size_t longestDatagram = 65535;

inline uint16_t read16(engine::ByteView from) { return uint16_t(from[0] << 8 | from[1]); }
inline void write16(std::span<uint8_t> to, size_t value) {
    to[0] = uint8_t(value >> 8);
    to[1] = uint8_t(value);
}

// Takes whole messages, each with its check but without its length, off the first `length` bytes; the rest moves to the
// front.
void splitFrames(CustomDataStruct::StreamBuffer& stream, int& length, IMessageQueue& into);

}
