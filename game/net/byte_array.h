#pragma once

#include "engine/core/cipher.h"
#include "engine/reflect/types.h"

// The bytes of a message. Scripts use strings instead, with string.pack and string.unpack.
class ByteArray : public engine::Bytes {
public:
    using engine::Bytes::Bytes;
    explicit ByteArray(engine::ByteView bytes) : engine::Bytes(bytes.begin(), bytes.end()) {}
    explicit ByteArray(std::string_view text) : ByteArray(engine::viewOf(text)) {}
    ByteArray(engine::Bytes bytes) : engine::Bytes(std::move(bytes)) {}

    operator std::string_view() const { return engine::textOf(*this); }
    // The bytes from `start` up to, but not including, `end`. Throws if the array is too short.
    engine::ByteView part(int64_t start, int64_t end) const {
        if (start < 0 || end < start || end > int64_t(size()))
            throw engine::Error("the range {0} to {1} is not within {2} bytes", start, end, size());
        return engine::ByteView(*this).subspan(size_t(start), size_t(end - start));
    }
    std::span<uint8_t> part(int64_t start, int64_t end) {
        return {data() + (std::as_const(*this).part(start, end).data() - data()), size_t(end - start)};
    }
};

template <> struct engine::TypeOf<ByteArray> {
    static ByteArray from(const Value& v); // reuses an array of `StreamBufferPool`
    static const Type& type() {
        static const Type type{Type::Kind::Text,
                               sizeof(ByteArray),
                               &typeid(ByteArray),
                               readAs<ByteArray>,
                               [](void* at, const Value& v) { *static_cast<ByteArray*>(at) = from(v); },
                               [](const Value& v) { return v.kind() == Value::Kind::Text ? 2 : 0; },
                               makeOne<ByteArray>};
        return type;
    }
};
