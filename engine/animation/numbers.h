#pragma once

#include "engine/reflect/types.h"

// Clips and tweens treat each value as up to four numbers, whatever its type.
namespace engine {

inline size_t numberCount(Type::Kind kind) {
    switch (kind) {
    case Type::Kind::Flag:
    case Type::Kind::Whole:
    case Type::Kind::Number:
    case Type::Kind::Enumeration: return 1;
    case Type::Kind::Vector2: return 2;
    case Type::Kind::Vector3: return 3;
    case Type::Kind::Vector4:
    case Type::Kind::Quaternion:
    case Type::Kind::Color: return 4;
    default: return 0;
    }
}

inline Vector4 toNumbers(const Value& value) {
    if (value.kind() == Value::Kind::Flag) return Vector4(value.flag(), 0, 0, 0);
    return value.isNumber() ? Vector4(float(value.number()), 0, 0, 0) : value.vector();
}
inline Value fromNumbers(const Vector4& v, Type::Kind kind) {
    switch (kind) {
    case Type::Kind::Flag: return Value(v.x >= 0.5f);
    case Type::Kind::Whole:
    case Type::Kind::Enumeration: return Value(int64_t(roundEven(double(v.x))));
    case Type::Kind::Vector2: return Value(Vector2(v));
    case Type::Kind::Vector3: return Value(Vector3(v));
    case Type::Kind::Vector4: return Value(v);
    case Type::Kind::Quaternion: return Value(normalized(Quaternion(v.w, v.x, v.y, v.z)));
    case Type::Kind::Color: return Value(Color{v.x, v.y, v.z, v.w});
    default: return Value(v.x);
    }
}

}
