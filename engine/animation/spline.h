#pragma once

#include "engine/scene/component.h"

#include <map>

namespace engine {

// How a knot's two tangents depend on each other.
enum class TangentMode { Smooth, Linear, Mirrored, Continuous, Broken };
enum class Tangent { In, Out };

struct SplineKnot { // a point of a spline, in the spline's coordinates
    Vector3 position{0}, tangentIn{0}, tangentOut{0};
    Quaternion rotation{1, 0, 0, 0};
    TangentMode mode = TangentMode::Broken;
    bool operator==(const SplineKnot&) const = default;
};

struct SplineDataPoint {
    float at = 0; // 0 to 1 along the spline
    Vector4 value{0};
};
struct SplineData {
    Vector4 defaultValue{0};
    std::vector<SplineDataPoint> points;
};

class Spline {
public:
    std::vector<SplineKnot> knots;
    bool closed = false;
    std::map<std::string, SplineData> data; // by name

    int count() const { return int(knots.size()); }
    // `main` is the tangent that determines the other one, if the knot's mode links them.
    void setKnot(int index, const SplineKnot& knot, Tangent main = Tangent::Out);

    float length() const;
    Vector3 position(float t) const; // t from 0 to 1, proportional to the length
    Vector3 direction(float t) const;
    const SplineData* find(const std::string& name) const;
    Vector4 dataAt(const std::string& name, float t) const;

private:
    struct Place {
        int curve;
        float t;
    };
    int curves() const { return closed ? count() : count() - 1; }
    void measure() const;
    Place placeAt(float t) const;
    mutable std::vector<SplineKnot> measured;
    mutable std::vector<float> lengths; // length up to each sample; 32 samples per curve
    mutable bool measuredClosed = false;
};

// A spline in the world, placed by its object.
class SplineContainer : public Component {
public:
    Spline spline;

    float length() const; // length in the world, with the object's scale
    Vector3 position(float t) const;
    Vector3 direction(float t) const;
};

}
