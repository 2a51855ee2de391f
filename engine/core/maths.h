#pragma once

#include <glm/gtc/quaternion.hpp>
#include <glm/mat4x4.hpp>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <glm/vec4.hpp>

#include <cstdint>
#include <vector>

// Coordinates are left-handed: x right, y up, z forward. Units are metres, seconds and degrees.
// Use these functions to compare values, so that the same thresholds apply everywhere.
namespace engine {

using Vector2 = glm::vec2;
using Vector3 = glm::vec3;
using Vector4 = glm::vec4;
using Quaternion = glm::quat; // constructed as (w, x, y, z)
using Matrix = glm::mat4;

inline const Vector3 right{1, 0, 0}, up{0, 1, 0}, forward{0, 0, 1};
inline const Quaternion noRotation{1, 0, 0, 0};
inline constexpr float pi = 3.14159265358979f;
inline constexpr float toRadians = pi / 180, toDegrees = 180 / pi;

struct Color {
    float r = 0, g = 0, b = 0, a = 1;
    bool operator==(const Color&) const = default;
};
Color lerp(const Color& from, const Color& to, float t);
Color toLinear(const Color& gamma);
Color toGamma(const Color& linear);

struct Rect { // y grows upwards
    float x = 0, y = 0, width = 0, height = 0;
    bool contains(Vector2 point) const;
    bool operator==(const Rect&) const = default;
};

struct Bounds {
    Vector3 center{0}, extents{0};
    Vector3 min() const { return center - extents; }
    Vector3 max() const { return center + extents; }
    static Bounds between(Vector3 min, Vector3 max) { return {(min + max) * 0.5f, (max - min) * 0.5f}; }
    void include(Vector3 point);
    void include(const Bounds& other);
    bool contains(Vector3 point) const;
    bool intersects(const Bounds& other) const;
    Bounds transformed(const Matrix& matrix) const;
};

struct Ray {
    Vector3 origin{0}, direction{0, 0, 1};
    Vector3 at(float distance) const { return origin + direction * distance; }
};

// A position and rotation, in the world or relative to a parent. Plain data that any thread may use.
struct Pose {
    Vector3 position{0};
    Quaternion rotation{1, 0, 0, 0};
    Pose operator*(const Pose& child) const {
        return {position + rotation * child.position, rotation * child.rotation};
    }
    Pose inverse() const;
};

// --- numbers
bool nearlyEqual(float a, float b); // |a - b| < max(1e-6 * larger magnitude, 8 * smallest float)
bool isFinite(float value);
bool isFinite(const Vector3& value);
bool isFinite(const Quaternion& value);
float clamp(float value, float min, float max);
float clamp01(float value);
float lerp(float from, float to, float t); // every `lerp` clamps t to 0..1
float inverseLerp(float from, float to, float value);
float deltaAngle(float from, float to); // the shortest rotation, -180 to 180
float repeat(float value, float length);
float moveTowards(float from, float to, float maxStep);
float smoothStep(float from, float to, float t);
double roundEven(double value);               // halves go to the even neighbour
double roundEven(double value, int decimals); // the same, with this number of decimals
// Moves towards `to`, critically damped. Pass the same `speed` variable to each call.
float smoothDamp(float from, float to, float& speed, float time, float frameTime, float maxSpeed = 1e30f);
float perlin(float x, float y); // 0 to 1; 0.5 at integer coordinates

// --- vectors
bool isZero(const Vector3& v); // squared length below 1e-10
bool same(const Vector2& a, const Vector2& b);
bool same(const Vector3& a, const Vector3& b); // squared distance below about 1e-10
bool same(const Vector4& a, const Vector4& b);
bool same(const Quaternion& a, const Quaternion& b); // dot above 0.999999
float length(const Vector2& v);
float length(const Vector3& v);
float lengthSquared(const Vector3& v);
float distance(const Vector3& a, const Vector3& b);
float distance(const Vector2& a, const Vector2& b);
float dot(const Vector3& a, const Vector3& b);
Vector3 cross(const Vector3& a, const Vector3& b);
Vector3 normalized(const Vector3& v); // zero when the length is 1e-5 or less
Vector2 normalized(const Vector2& v);
Vector3 lerp(const Vector3& from, const Vector3& to, float t);
Vector2 lerp(const Vector2& from, const Vector2& to, float t);
Vector3 lerpUnclamped(const Vector3& from, const Vector3& to, float t);
Vector3 slerp(const Vector3& from, const Vector3& to, float t);
Vector3 moveTowards(const Vector3& from, const Vector3& to, float maxStep);
Vector3 clampLength(const Vector3& v, float maxLength);
Vector3 project(const Vector3& v, const Vector3& onto);
Vector3 projectOnPlane(const Vector3& v, const Vector3& normal);
float angle(const Vector3& a, const Vector3& b); // 0 when the product of the lengths is below 1e-15
float signedAngle(const Vector3& from, const Vector3& to, const Vector3& axis);
Vector3 smoothDamp(const Vector3& from, const Vector3& to, Vector3& speed, float time, float frameTime,
                   float maxSpeed = 1e30f);

// --- rotations
Quaternion euler(const Vector3& degrees); // about z, then x, then y
Quaternion euler(float x, float y, float z);
Vector3 eulerAngles(const Quaternion& rotation); // each 0 to 360
Quaternion angleAxis(float degrees, const Vector3& axis);
void toAngleAxis(const Quaternion& rotation, float& degrees, Vector3& axis); // 0 to 360
Quaternion lookRotation(const Vector3& forward, const Vector3& up = {0, 1, 0});
Quaternion fromTo(const Vector3& from, const Vector3& to);
float angle(const Quaternion& a, const Quaternion& b); // 0 when |dot| > 0.999999
Quaternion normalized(const Quaternion& rotation);
Quaternion inverse(const Quaternion& rotation);
Quaternion slerp(const Quaternion& from, const Quaternion& to, float t);
Quaternion slerpUnclamped(const Quaternion& from, const Quaternion& to, float t);
Quaternion lerp(const Quaternion& from, const Quaternion& to, float t); // linear, normalised
Quaternion rotateTowards(const Quaternion& from, const Quaternion& to, float maxDegrees);

// --- matrices
Matrix placement(const Vector3& position, const Quaternion& rotation, const Vector3& scale);
Vector3 transformPoint(const Matrix& matrix, const Vector3& point);
Vector3 transformDirection(const Matrix& matrix, const Vector3& direction);
// Left-handed, with OpenGL's depth range of -1 to 1. The field of view is vertical.
Matrix perspective(float fieldOfView, float aspect, float near, float far);
Matrix orthographic(float halfHeight, float aspect, float near, float far);

// --- random numbers
class Random {
public:
    explicit Random(uint64_t seed = 1) { setSeed(seed); }
    void setSeed(uint64_t seed);
    uint32_t bits();
    float value();                     // 0 to 1, inclusive
    double fraction();                 // at least 0, less than 1
    float range(float min, float max); // includes both ends
    int range(int min, int below);     // excludes `below`
    Vector3 insideSphere();
    Vector3 onSphere();
    Quaternion rotation();

private:
    uint64_t state[2];
};
Random& chance(); // the main thread's generator; tests seed it

// --- curves and gradients; any thread may evaluate them
struct Keyframe {
    float time = 0, value = 0, inTangent = 0, outTangent = 0;
    bool operator==(const Keyframe&) const = default;
};

class Curve {
public:
    Curve() = default;
    Curve(std::vector<Keyframe> keys);
    static Curve linear(float startTime, float startValue, float endTime, float endValue);
    static Curve easeInOut(float startTime, float startValue, float endTime, float endValue);
    static Curve constant(float value);

    float evaluate(float time) const; // constant before the first and after the last key; 0 without keys
    float endTime() const { return keys.empty() ? 0 : keys.back().time; }
    int addKey(float time, float value);
    void smoothTangents(int key);
    bool operator==(const Curve&) const = default;

    std::vector<Keyframe> keys; // sorted by time
};

struct GradientKey {
    float time = 0;
    Color color;
    bool operator==(const GradientKey&) const = default;
};

class Gradient {
public:
    Color evaluate(float time) const;
    bool operator==(const Gradient&) const = default;
    std::vector<GradientKey> keys; // sorted by time, 0 to 1
};

}
