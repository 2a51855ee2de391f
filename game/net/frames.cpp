/*
 * Cuts a received byte stream into messages, and checks whether a block of bytes consists of whole
 * ones.
 */
#include "game/net/frames.h"

using namespace engine;

namespace Varnholt::Framework {

void splitFrames(CustomDataStruct::StreamBuffer& stream, int& length, IMessageQueue& into) {
    stream.ResetStream();
    std::span<uint8_t> bytes = stream.bytes().first(size_t(length));
    while (bytes.size() >= lengthSize + checkSize) {
        size_t body = read16(bytes);
        // An incomplete message stays in the stream until more bytes arrive: a body of 5 needs 9.
        if (bytes.size() < lengthSize + checkSize + body) break;
        into.Add(CustomDataStruct::StreamBufferPool::copyOf(bytes.subspan(lengthSize, checkSize + body)));
        bytes = bytes.subspan(lengthSize + checkSize + body);
    }
    std::copy(bytes.begin(), bytes.end(), stream.bytes().begin());
    length = int(bytes.size());
}

bool areWholeFrames(ByteView bytes) {
    while (bytes.size() >= lengthSize + checkSize) {
        size_t body = read16(bytes);
        uint16_t check = read16(bytes.subspan(lengthSize));
        bytes = bytes.subspan(lengthSize + checkSize);
        // An empty body is refused here, unlike in `splitFrames`; a checksum of 0 is accepted
        // without a comparison.
        if (!body || body > bytes.size() || (check && check != crc16(bytes.first(body)))) return false;
        bytes = bytes.subspan(body);
    }
    return bytes.empty();
}

}
