/*
 * Provides the engine's arithmetic for colours, boxes, vectors, rotations, matrices, random
 * numbers and curves. Angles are in degrees at the interface and radians inside. Degenerate input,
 * such as a vector too short to have a direction, mostly gets a neutral result instead of a
 * division by zero. Many functions build on `normalized`, `clamp01` and `fromTo`, so a change to
 * their thresholds or fallbacks spreads widely. Random numbers and curves keep state; the rest
 * works on its arguments.
 */
#include "engine/core/maths.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

namespace engine {

// --- colours, boxes

Color lerp(const Color& from, const Color& to, float t) {
    t = clamp01(t);
    return {from.r + (to.r - from.r) * t, from.g + (to.g - from.g) * t, from.b + (to.b - from.b) * t,
            from.a + (to.a - from.a) * t};
}

static float toLinear(float value) {
    // The sRGB curve: a straight piece near black, then a power. For example, 0.5 becomes about
    // 0.214.
    return value <= 0.04045f ? value / 12.92f : std::pow((value + 0.055f) / 1.055f, 2.4f);
}
static float toGamma(float value) {
    return value <= 0.0031308f ? value * 12.92f : 1.055f * std::pow(value, 1 / 2.4f) - 0.055f;
}
// Alpha is coverage rather than light, so it is not converted.
Color toLinear(const Color& c) { return {toLinear(c.r), toLinear(c.g), toLinear(c.b), c.a}; }
Color toGamma(const Color& c) { return {toGamma(c.r), toGamma(c.g), toGamma(c.b), c.a}; }

bool Rect::contains(Vector2 point) const {
    // The left and lower limits belong to the rectangle and the upper ones do not, so a point on
    // the shared edge of two neighbours is in one of them.
    return point.x >= x && point.x < x + width && point.y >= y && point.y < y + height;
}

void Bounds::include(Vector3 point) { *this = between(glm::min(min(), point), glm::max(max(), point)); }
void Bounds::include(const Bounds& other) {
    *this = between(glm::min(min(), other.min()), glm::max(max(), other.max()));
}
// Unlike Rect, the faces on both sides count as inside.
bool Bounds::contains(Vector3 point) const { return glm::all(glm::lessThanEqual(glm::abs(point - center), extents)); }
bool Bounds::intersects(const Bounds& other) const {
    return glm::all(glm::lessThanEqual(glm::abs(other.center - center), extents + other.extents));
}
Bounds Bounds::transformed(const Matrix& matrix) const {
    Vector3 reach{0};
    // Each transformed half axis adds its absolute size, which gives the smallest upright box
    // around the turned one. Extents of 1 turned by 45 degrees about z reach 1.414 in x and y, so
    // repeated transforms make the box grow.
    for (int axis = 0; axis < 3; ++axis) reach += glm::abs(Vector3(matrix[axis]) * extents[axis]);
    return {transformPoint(matrix, center), reach};
}

Pose Pose::inverse() const {
    Quaternion back = engine::inverse(rotation);
    // Undoes p' = rotation * p + position, which gives p = back * p' - back * position.
    return {back * -position, back};
}

// --- numbers

bool nearlyEqual(float a, float b) {
    // Needed because the tolerance can be 0: some libraries make the processor flush the smallest floats to 0.
    if (a == b) return true;
    // The tolerance grows with the values: about 0.001 near 1000. The tiny lower limit takes over
    // near 0.
    float tolerance =
        std::max(1e-6f * std::max(std::abs(a), std::abs(b)), std::numeric_limits<float>::denorm_min() * 8);
    return std::abs(a - b) < tolerance;
}
bool isFinite(float value) { return std::isfinite(value); }
bool isFinite(const Vector3& v) { return isFinite(v.x) && isFinite(v.y) && isFinite(v.z); }
bool isFinite(const Quaternion& q) { return isFinite(q.x) && isFinite(q.y) && isFinite(q.z) && isFinite(q.w); }
// NaN fails both comparisons and is returned unchanged.
float clamp(float value, float min, float max) { return value < min ? min : value > max ? max : value; }
float clamp01(float value) { return clamp(value, 0, 1); }
float lerp(float from, float to, float t) { return from + (to - from) * clamp01(t); }
float inverseLerp(float from, float to, float value) { return from == to ? 0 : clamp01((value - from) / (to - from)); }
float repeat(float value, float length) {
    // `floor` makes negative values wrap upwards: repeat(-1, 3) is 2. The clamp catches rounding
    // just outside the range.
    return length > 0 ? clamp(value - std::floor(value / length) * length, 0, length) : 0;
}
float deltaAngle(float from, float to) {
    // From 350 to 10 the difference -340 wraps to 20; from 10 to 350 it wraps to 340, which
    // becomes -20. The result is above -180 and at most 180.
    float turn = repeat(to - from, 360);
    return turn > 180 ? turn - 360 : turn;
}
float moveTowards(float from, float to, float maxStep) {
    return std::abs(to - from) <= maxStep ? to : from + std::copysign(maxStep, to - from);
}
float smoothStep(float from, float to, float t) {
    t = clamp01(t);
    return from + (to - from) * t * t * (3 - 2 * t);
}
// In the default rounding mode halves go to the even neighbour: 2.5 gives 2 and 3.5 gives 4.
double roundEven(double value) { return std::nearbyint(value); }
double roundEven(double value, int decimals) {
    double unit = std::pow(10.0, decimals);
    return std::nearbyint(value * unit) / unit;
}

float smoothDamp(float from, float to, float& speed, float time, float frameTime, float maxSpeed) {
    // Runs the vector version along x, so both share one formula and the same overshoot rule.
    Vector3 velocity{speed, 0, 0};
    float result = smoothDamp({from, 0, 0}, {to, 0, 0}, velocity, time, frameTime, maxSpeed).x;
    speed = velocity.x;
    return result;
}

// Moves like a critically damped spring. The caller keeps `speed` between frames, since it carries
// the motion from one step to the next. From 0 to 10 at rest, with time 1, frame time 0.5 and a
// high maximum speed, x is 1, decay about 0.368, the result about 2.63 and the new speed about
// 7.37.
Vector3 smoothDamp(const Vector3& from, const Vector3& to, Vector3& speed, float time, float frameTime,
                   float maxSpeed) {
    if (frameTime <= 0) return from;
    time = std::max(0.0001f, time);
    float omega = 2 / time, x = omega * frameTime;
    // Approximates exp(-x) and stays between 0 and 1 for positive x, so long frames remain stable.
    float decay = 1 / (1 + x + 0.48f * x * x + 0.235f * x * x * x);
    // Limiting the distance limits the speed. A far target is replaced by a nearer one on the same
    // line.
    Vector3 change = clampLength(from - to, maxSpeed * time);
    Vector3 target = from - change;
    Vector3 held = (speed + change * omega) * frameTime;
    speed = (speed - held * omega) * decay;
    Vector3 result = target + (change + held) * decay;
    // Positive when the result lies beyond `to` as seen from `from`.
    if (dot(to - from, result - to) > 0) { // don't overshoot the target
        result = to;
        speed = Vector3{0};
    }
    return result;
}

// Dot product of the offset with a diagonal picked by the low three bits: hash 0 gives x + y, hash
// 5 gives x - y.
static float slope(uint32_t hash, float x, float y) {
    hash &= 7;
    float u = hash < 4 ? x : y, v = hash < 4 ? y : x;
    return ((hash & 1) ? -u : u) + ((hash & 2) ? -v : v);
}
static uint32_t latticeHash(int x, int y) {
    // Unsigned arithmetic lets negative coordinates and overflow wrap in a defined way.
    uint32_t h = uint32_t(x) * 0x8da6b343u ^ uint32_t(y) * 0xd8163841u;
    h ^= h >> 13;
    h *= 0x5bd1e995u;
    return h ^ (h >> 15);
}
float perlin(float x, float y) {
    float column = std::floor(x), row = std::floor(y);
    int i = int(column), j = int(row);
    x -= column, y -= row;
    // The slope and curvature are 0 at both ends, so neighbouring cells join without visible
    // seams.
    auto fade = [](float t) { return t * t * t * (t * (t * 6 - 15) + 10); };
    float u = fade(x), v = fade(y);
    float low = std::lerp(slope(latticeHash(i, j), x, y), slope(latticeHash(i + 1, j), x - 1, y), u);
    float high = std::lerp(slope(latticeHash(i, j + 1), x, y - 1), slope(latticeHash(i + 1, j + 1), x - 1, y - 1), u);
    // The blend lies between -1 and 1 and is mapped to 0..1. At whole coordinates the offsets
    // vanish, so the result is 0.5.
    return clamp01(std::lerp(low, high, v) * 0.5f + 0.5f);
}

// --- vectors

static constexpr float sameDistance = 9.99999944e-11f;

bool isZero(const Vector3& v) { return lengthSquared(v) < 1e-10f; }
bool same(const Vector2& a, const Vector2& b) { return glm::dot(a - b, a - b) < sameDistance; }
bool same(const Vector3& a, const Vector3& b) { return lengthSquared(a - b) < sameDistance; }
bool same(const Vector4& a, const Vector4& b) { return glm::dot(a - b, a - b) < sameDistance; }
// A rotation and its negation turn things alike but count as different here, unlike in `angle`.
bool same(const Quaternion& a, const Quaternion& b) { return glm::dot(a, b) > 0.999999f; }
float length(const Vector2& v) { return std::sqrt(glm::dot(v, v)); }
float length(const Vector3& v) { return std::sqrt(lengthSquared(v)); }
float lengthSquared(const Vector3& v) { return glm::dot(v, v); }
float distance(const Vector3& a, const Vector3& b) { return length(a - b); }
float distance(const Vector2& a, const Vector2& b) { return length(a - b); }
float dot(const Vector3& a, const Vector3& b) { return glm::dot(a, b); }
Vector3 cross(const Vector3& a, const Vector3& b) { return glm::cross(a, b); }
Vector3 normalized(const Vector3& v) {
    float size = length(v);
    return size > 1e-5f ? v / size : Vector3{0};
}
Vector2 normalized(const Vector2& v) {
    float size = length(v);
    return size > 1e-5f ? v / size : Vector2{0};
}
Vector3 lerp(const Vector3& from, const Vector3& to, float t) { return from + (to - from) * clamp01(t); }
Vector2 lerp(const Vector2& from, const Vector2& to, float t) { return from + (to - from) * clamp01(t); }
Vector3 lerpUnclamped(const Vector3& from, const Vector3& to, float t) { return from + (to - from) * t; }
Vector3 slerp(const Vector3& from, const Vector3& to, float t) {
    float a = length(from), b = length(to);
    if (a <= 1e-5f || b <= 1e-5f) return lerp(from, to, t);
    t = clamp01(t);
    // Direction and length are blended separately, so the length changes evenly while the vector
    // turns.
    Quaternion turn = slerp(noRotation, fromTo(from, to), t);
    return turn * (from / a) * std::lerp(a, b, t);
}
Vector3 moveTowards(const Vector3& from, const Vector3& to, float maxStep) {
    float way = distance(from, to);
    // Testing for 0 prevents a division by zero when `maxStep` is negative.
    return way <= maxStep || way == 0 ? to : from + (to - from) * (maxStep / way);
}
Vector3 clampLength(const Vector3& v, float maxLength) {
    float size = length(v);
    return size > maxLength ? v * (maxLength / size) : v;
}
Vector3 project(const Vector3& v, const Vector3& onto) {
    float size = lengthSquared(onto);
    // Dividing by the squared length means `onto` need not have length 1.
    return size < 1e-15f ? Vector3{0} : onto * (dot(v, onto) / size);
}
Vector3 projectOnPlane(const Vector3& v, const Vector3& normal) { return v - project(v, normal); }
float angle(const Vector3& a, const Vector3& b) {
    float lengths = std::sqrt(lengthSquared(a) * lengthSquared(b));
    // `acos` of the dot product would round small angles to multiples of 0.04 degrees.
    return lengths < 1e-15f ? 0 : std::atan2(length(cross(a, b)), dot(a, b)) * toDegrees;
}
float signedAngle(const Vector3& from, const Vector3& to, const Vector3& axis) {
    // The sign tells on which side of the plane through `axis` the turn goes; the size is the full
    // angle between the vectors, not the angle around the axis.
    return dot(axis, cross(from, to)) < 0 ? -angle(from, to) : angle(from, to);
}

// --- rotations

Quaternion angleAxis(float degrees, const Vector3& axis) {
    Vector3 unit = normalized(axis);
    if (unit == Vector3{0}) return noRotation;
    // Quaternions hold half the angle: 90 degrees gives a cosine part of cos 45, about 0.707.
    float half = degrees * toRadians / 2;
    return Quaternion(std::cos(half), unit * std::sin(half));
}
Quaternion euler(const Vector3& degrees) {
    // The rightmost factor acts first: roll about z, then pitch about x, then yaw about y.
    // `eulerAngles` depends on this order.
    return angleAxis(degrees.y, up) * angleAxis(degrees.x, right) * angleAxis(degrees.z, forward);
}
Quaternion euler(float x, float y, float z) { return euler(Vector3{x, y, z}); }

Vector3 eulerAngles(const Quaternion& q) {
    glm::mat3 m = glm::mat3_cast(normalized(q)); // m[column][row], R = Ry Rx Rz
    // `cosX` is never negative, so pitch comes out between -90 and 90 before the final wrap to
    // 0..360.
    float sinX = -m[2][1], cosX = std::hypot(m[0][1], m[1][1]);
    Vector3 angles;
    if (cosX < 1e-4f) { // looking straight up or down: yaw and roll have the same axis, so use only yaw
        angles = {std::copysign(90.0f, sinX), std::atan2(-m[0][2], m[0][0]) * toDegrees, 0};
    } else {
        // Roll is measured after yaw was removed, because each of them alone is inexact near straight up.
        float yaw = std::atan2(m[2][0], m[2][2]), cosY = std::cos(yaw), sinY = std::sin(yaw);
        float roll = std::atan2(sinY * m[1][2] - cosY * m[1][0], cosY * m[0][0] - sinY * m[0][2]);
        angles = Vector3{std::atan2(sinX, cosX), yaw, roll} * toDegrees;
    }
    for (int i = 0; i < 3; ++i) {
        if (angles[i] < 0) angles[i] += 360;
        // Adding 360 to a tiny negative angle can round to 360 itself.
        if (angles[i] >= 360 || angles[i] > 359.99995f) angles[i] = 0; // 360 degrees are 0
    }
    return angles;
}

void toAngleAxis(const Quaternion& rotation, float& degrees, Vector3& axis) {
    Quaternion q = normalized(rotation);
    Vector3 along{q.x, q.y, q.z}; // the axis, scaled by the sine of half the angle
    float sine = length(along);
    // `atan2` covers 0 to 360 degrees, since the sine is not negative. Without a turn the axis is
    // arbitrary, so `right` is returned.
    degrees = sine > 0 ? 2 * std::atan2(sine, q.w) * toDegrees : 0;
    axis = sine > 0 ? along / sine : right;
}

Quaternion lookRotation(const Vector3& direction, const Vector3& upwards) {
    Vector3 z = normalized(direction);
    if (z == Vector3{0}) return noRotation;
    Vector3 x = normalized(cross(normalized(upwards), z));
    // `upwards` is parallel to the direction or 0 and fixes no roll, so take the shortest turn
    // from `forward`.
    if (x == Vector3{0}) return fromTo(forward, z);
    return normalized(glm::quat_cast(glm::mat3(x, cross(z, x), z)));
}

Quaternion fromTo(const Vector3& from, const Vector3& to) {
    Vector3 a = normalized(from), b = normalized(to);
    if (a == Vector3{0} || b == Vector3{0}) return noRotation;
    float cosine = dot(a, b);
    // For opposite vectors the formula below would be close to 0 / 0. Any perpendicular axis gives
    // a valid half turn; the test on a.x picks a helper that is not parallel to `a`.
    if (cosine < -0.999999f) {
        Vector3 axis = cross(a, std::abs(a.x) < 0.9f ? right : up);
        return angleAxis(180, axis);
    }
    // 1 + cosine and the cross product are in the ratio of the half angle's cosine and sine, so
    // normalizing suffices. At 90 degrees (1, 1) becomes (0.707, 0.707).
    return normalized(Quaternion(1 + cosine, cross(a, b)));
}

float angle(const Quaternion& a, const Quaternion& b) {
    float cosine = std::min(std::abs(glm::dot(a, b)), 1.0f);
    // Turns below about 0.16 degrees count as 0, so `rotateTowards` then returns its target at
    // once.
    return cosine > 0.999999f ? 0 : 2 * std::acos(cosine) * toDegrees;
}
Quaternion normalized(const Quaternion& q) {
    float size = std::sqrt(glm::dot(q, q));
    return size > 1e-10f && isFinite(size) ? q / size : noRotation;
}
Quaternion inverse(const Quaternion& q) {
    float size = glm::dot(q, q);
    // Dividing by the squared length also inverts quaternions that are not normalized.
    return size > 1e-20f ? glm::conjugate(q) / size : noRotation;
}
Quaternion slerpUnclamped(const Quaternion& from, const Quaternion& to, float t) {
    float cosine = glm::dot(from, to);
    // Both signs mean the same rotation; choosing the nearer one takes the shorter way.
    Quaternion target = cosine < 0 ? -to : to;
    cosine = std::abs(cosine);
    // For nearly equal rotations sin(whole) approaches 0, so blend linearly instead.
    if (cosine > 0.9995f) return normalized(from * (1 - t) + target * t);
    float whole = std::acos(cosine);
    return normalized((from * std::sin((1 - t) * whole) + target * std::sin(t * whole)) / std::sin(whole));
}
Quaternion slerp(const Quaternion& from, const Quaternion& to, float t) { return slerpUnclamped(from, to, clamp01(t)); }
Quaternion lerp(const Quaternion& from, const Quaternion& to, float t) {
    t = clamp01(t);
    return normalized(from * (1 - t) + (glm::dot(from, to) < 0 ? -to : to) * t);
}
Quaternion rotateTowards(const Quaternion& from, const Quaternion& to, float maxDegrees) {
    float turn = angle(from, to);
    return turn == 0 ? to : slerpUnclamped(from, to, std::min(1.0f, maxDegrees / turn));
}

// --- matrices

Matrix placement(const Vector3& position, const Quaternion& rotation, const Vector3& scale) {
    Matrix m = glm::mat4_cast(rotation);
    // Scaling the columns scales before rotating, so a point is scaled, rotated and then moved.
    for (int axis = 0; axis < 3; ++axis) m[axis] *= scale[axis];
    m[3] = Vector4(position, 1);
    return m;
}
Vector3 transformPoint(const Matrix& matrix, const Vector3& point) { return Vector3(matrix * Vector4(point, 1)); }
// The 0 as fourth component leaves out the translation.
Vector3 transformDirection(const Matrix& matrix, const Vector3& v) { return Vector3(matrix * Vector4(v, 0)); }

Matrix perspective(float fieldOfView, float aspect, float near, float far) {
    float height = 1 / std::tan(fieldOfView * toRadians / 2);
    Matrix m{0};
    m[0][0] = height / aspect;
    m[1][1] = height;
    m[2][2] = (far + near) / (far - near);
    // Copies z into w, so the view looks along positive z. Dividing by w maps `near` to -1 and
    // `far` to 1: with 1 and 3, depth 3 gives (2 * 3 - 3) / 3 = 1.
    m[2][3] = 1;
    m[3][2] = -2 * far * near / (far - near);
    return m;
}

Matrix orthographic(float halfHeight, float aspect, float near, float far) {
    Matrix m{1};
    m[0][0] = 1 / (halfHeight * aspect);
    m[1][1] = 1 / halfHeight;
    // Depth also goes from -1 to 1, but evenly: with 1 and 3 it is z - 2.
    m[2][2] = 2 / (far - near);
    m[3][2] = -(far + near) / (far - near);
    return m;
}

// --- random numbers

static uint64_t splitMix(uint64_t& seed) {
    uint64_t z = (seed += 0x9e3779b97f4a7c15ull);
    z = (z ^ (z >> 30)) * 0xbf58476d1ce4e5b9ull;
    z = (z ^ (z >> 27)) * 0x94d049bb133111ebull;
    return z ^ (z >> 31);
}
// The generator would stay at 0 forever if both words were 0. The two mixed values differ, so that
// cannot happen, even for seed 0.
void Random::setSeed(uint64_t seed) { state[0] = splitMix(seed), state[1] = splitMix(seed); }
uint32_t Random::bits() {
    uint64_t a = state[0], b = state[1];
    state[0] = b;
    a ^= a << 23;
    state[1] = a ^ b ^ (a >> 17) ^ (b >> 26);
    return uint32_t((state[1] + b) >> 32);
}
// Uses 24 bits, which a float holds exactly. Both 0 and 1 can occur, whereas `fraction` stays
// below 1.
float Random::value() { return float(bits() & 0xffffff) / 0xffffff; }
double Random::fraction() { return bits() / 4294967296.0; }
float Random::range(float min, float max) { return min + (max - min) * value(); }
int Random::range(int min, int below) {
    // 64 bits hold the count even for the widest int range. `below` is excluded: for 3 and 7 the
    // count is 4, and bits of 10 give 3 + 10 % 4 = 5.
    int64_t count = int64_t(below) - min;
    return count <= 0 ? min : int(min + int64_t(bits()) % count);
}
// The volume grows with the cube of the radius, so without the cube root points would crowd at the
// centre.
Vector3 Random::insideSphere() { return onSphere() * std::cbrt(value()); }
Vector3 Random::onSphere() {
    // Slices of a sphere with equal height have equal area, so an even z spreads points evenly.
    float z = range(-1.0f, 1.0f), turn = range(0.0f, 2 * pi), ring = std::sqrt(std::max(0.0f, 1 - z * z));
    return {ring * std::cos(turn), ring * std::sin(turn), z};
}
Quaternion Random::rotation() { // uniform, like a point on a sphere in four dimensions
    float share = value(), one = range(0.0f, 2 * pi), other = range(0.0f, 2 * pi);
    // The squares of `a` and `b` add up to 1, so the quaternion already has length 1.
    float a = std::sqrt(1 - share), b = std::sqrt(share);
    return {b * std::cos(one), a * std::sin(other), a * std::cos(other), b * std::sin(one)};
}
Random& chance() {
    static Random random;
    return random;
}

// --- curves

Curve::Curve(std::vector<Keyframe> list) : keys(std::move(list)) {
    // Evaluation searches by time, so keys must be sorted. Keys with equal times keep their given
    // order.
    std::stable_sort(keys.begin(), keys.end(), [](auto& a, auto& b) { return a.time < b.time; });
}
Curve Curve::linear(float startTime, float startValue, float endTime, float endValue) {
    float slope = endTime == startTime ? 0 : (endValue - startValue) / (endTime - startTime);
    return Curve({{startTime, startValue, slope, slope}, {endTime, endValue, slope, slope}});
}
Curve Curve::easeInOut(float startTime, float startValue, float endTime, float endValue) {
    return Curve({{startTime, startValue, 0, 0}, {endTime, endValue, 0, 0}});
}
Curve Curve::constant(float value) { return Curve({{0, value, 0, 0}}); }

float Curve::evaluate(float time) const {
    if (keys.empty()) return 0;
    // Written as a negation so that NaN also ends here instead of reaching the search.
    if (!(time > keys.front().time)) return keys.front().value;
    if (time >= keys.back().time) return keys.back().value;
    // The checks above leave a key on either side of `time`, so `next[-1]` exists and the width
    // below is positive.
    auto next = std::upper_bound(keys.begin(), keys.end(), time, [](float t, auto& key) { return t < key.time; });
    const Keyframe &a = next[-1], &b = next[0];
    if (std::isinf(a.outTangent) || std::isinf(b.inTangent)) return a.value; // a step
    float width = b.time - a.time, t = (time - a.time) / width, t2 = t * t, t3 = t2 * t;
    // Cubic Hermite blend. Tangents are slopes per unit of time, so they are multiplied by the
    // width. An ease from 0 to 10 over times 0 to 2 gives t = 0.25 at time 0.5, and so 0.15625 *
    // 10 = 1.5625.
    return (2 * t3 - 3 * t2 + 1) * a.value + (t3 - 2 * t2 + t) * width * a.outTangent + (3 * t2 - 2 * t3) * b.value +
           (t3 - t2) * width * b.inTangent;
}

int Curve::addKey(float time, float value) {
    auto place = std::lower_bound(keys.begin(), keys.end(), time, [](auto& key, float t) { return key.time < t; });
    // Taken before the insertion, which invalidates `place`. A new key goes before existing keys
    // with the same time.
    int index = int(place - keys.begin());
    keys.insert(place, {time, value, 0, 0});
    // The neighbours' slopes depend on the new key, so their tangents are replaced too, including
    // ones set by hand.
    for (int i = std::max(0, index - 1); i <= std::min(int(keys.size()) - 1, index + 1); ++i) smoothTangents(i);
    return index;
}

void Curve::smoothTangents(int key) {
    if (key < 0 || key >= int(keys.size())) return;
    const Keyframe& before = keys[std::max(0, key - 1)];
    const Keyframe& after = keys[std::min(int(keys.size()) - 1, key + 1)];
    float width = after.time - before.time;
    // Slope between the two neighbours: (0, 0), (1, 5), (2, 4) gives the middle key (4 - 0) / 2 =
    // 2. An end key stands in for its absent neighbour.
    keys[key].inTangent = keys[key].outTangent = width > 0 ? (after.value - before.value) / width : 0;
}

Color Gradient::evaluate(float time) const {
    if (keys.empty()) return {1, 1, 1, 1};
    if (!(time > keys.front().time)) return keys.front().color;
    // Expects keys in order of time and does not sort them. The first key later than `time` ends
    // the search, so the divisor is positive even when keys share a time.
    for (size_t i = 1; i < keys.size(); ++i) {
        if (time < keys[i].time)
            return lerp(keys[i - 1].color, keys[i].color,
                        (time - keys[i - 1].time) / (keys[i].time - keys[i - 1].time));
    }
    return keys.back().color;
}

}
