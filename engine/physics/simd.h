/*
 * Runs the same float arithmetic on four lanes at once. One layout views a single Bullet vector as
 * a register, so x, y, z and the fourth value share it. The other, `Wide`, holds the x, y and z of
 * four vectors in three registers, so one operation handles four vectors. `Wide::of` transposes
 * from the first layout to the second and `to` goes back.
 */
#pragma once

#include <LinearMath/btVector3.h>

#include <cmath>
#ifdef __SSE__
#include <xmmintrin.h>
#endif

namespace engine {

// Four floats in a SIMD register.
using Four = float __attribute__((vector_size(16), may_alias, aligned(4)));
using FourFlags = int __attribute__((vector_size(16), may_alias, aligned(4)));
// Bullet's vectors; their fourth value is 0.
inline const Four& four(const btVector3& v) { return reinterpret_cast<const Four&>(v); }
// Refers to the vector's own memory, so `four(v) += ...` changes `v` in place, including its
// fourth value.
inline Four& four(btVector3& v) { return reinterpret_cast<Four&>(v); }
inline float sum(Four v) { return v[0] + v[1] + v[2]; } // without the fourth value

inline Four splat(float value) { return Four{value, value, value, value}; }
// Chosen lane by lane. If either value is NaN the comparison is false and `b` is taken.
inline Four minimum(Four a, Four b) { return a < b ? a : b; }
inline Four maximum(Four a, Four b) { return a > b ? a : b; }
inline Four absolute(Four v) { return maximum(v, -v); }
inline bool any(FourFlags flags) {
#ifdef __SSE__
    // Reads only the sign bit of each lane, so the flags must come from a comparison, which sets
    // all bits of a true lane.
    return _mm_movemask_ps(reinterpret_cast<const __m128&>(flags)) != 0;
#else
    return (flags[0] | flags[1]) | (flags[2] | flags[3]);
#endif
}
inline Four squareRoot(Four v) {
#ifdef __SSE__
    return _mm_sqrt_ps(v);
#else
    return Four{std::sqrt(v[0]), std::sqrt(v[1]), std::sqrt(v[2]), std::sqrt(v[3])};
#endif
}

// Four vectors, component by component.
struct Wide {
    Four x{}, y{}, z{};
    // Changes one lane, 0 to 3; the others keep their values.
    void set(int lane, const btVector3& v) { x[lane] = v.x(), y[lane] = v.y(), z[lane] = v.z(); }
    // Convert from and to four separate vectors.
    static Wide of(Four a, Four b, Four c, Four d) {
        // Indices 0 to 3 pick from the first argument, 4 to 7 from the second: `low` is a0 b0 a1
        // b1 and `low2` is c0 d0 c1 d1, which makes x = a0 b0 c0 d0. The fourth values are
        // dropped.
        Four low = __builtin_shufflevector(a, b, 0, 4, 1, 5), low2 = __builtin_shufflevector(c, d, 0, 4, 1, 5);
        Four high = __builtin_shufflevector(a, b, 2, 6, 3, 7), high2 = __builtin_shufflevector(c, d, 2, 6, 3, 7);
        return {__builtin_shufflevector(low, low2, 0, 1, 4, 5), __builtin_shufflevector(low, low2, 2, 3, 6, 7),
                __builtin_shufflevector(high, high2, 0, 1, 4, 5)};
    }
    void to(Four& a, Four& b, Four& c, Four& d) const {
        // `none` supplies the fourth values, so `a` becomes x0 y0 z0 0, as Bullet's vectors
        // expect.
        Four none{}, low = __builtin_shufflevector(x, y, 0, 4, 1, 5), high = __builtin_shufflevector(x, y, 2, 6, 3, 7);
        Four low2 = __builtin_shufflevector(z, none, 0, 4, 1, 5), high2 = __builtin_shufflevector(z, none, 2, 6, 3, 7);
        a = __builtin_shufflevector(low, low2, 0, 1, 4, 5);
        b = __builtin_shufflevector(low, low2, 2, 3, 6, 7);
        c = __builtin_shufflevector(high, high2, 0, 1, 4, 5);
        d = __builtin_shufflevector(high, high2, 2, 3, 6, 7);
    }
};
inline Wide operator+(const Wide& a, const Wide& b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
inline Wide operator-(const Wide& a, const Wide& b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
inline Wide operator*(const Wide& a, const Wide& b) { return {a.x * b.x, a.y * b.y, a.z * b.z}; }
// Each lane of `b` scales its own vector.
inline Wide operator*(const Wide& a, Four b) { return {a.x * b, a.y * b, a.z * b}; }
// Gives four separate dot products, one per lane.
inline Four dot(const Wide& a, const Wide& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
inline Wide cross(const Wide& a, const Wide& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

}
