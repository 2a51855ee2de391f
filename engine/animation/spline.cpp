#include "engine/animation/spline.h"

#include "engine/scene/object.h"

#include <algorithm>

namespace engine {

static constexpr int samples = 32; // per curve, to measure its length

static Vector3 bezier(const SplineKnot& a, const SplineKnot& b, float t) {
    float u = 1 - t;
    return a.position * (u * u * u) + (a.position + a.tangentOut) * (3 * u * u * t) +
           (b.position + b.tangentIn) * (3 * u * t * t) + b.position * (t * t * t);
}

void Spline::setKnot(int index, const SplineKnot& knot, Tangent main) {
    if (index < 0 || index >= count()) throw Error("this spline has no knot {0}", index);
    SplineKnot& to = knots[size_t(index)] = knot;
    Vector3& leads = main == Tangent::Out ? to.tangentOut : to.tangentIn;
    Vector3& follows = main == Tangent::Out ? to.tangentIn : to.tangentOut;
    if (knot.mode == TangentMode::Mirrored) follows = -leads;
    else if (knot.mode == TangentMode::Continuous) follows = -normalized(leads) * engine::length(follows);
}

void Spline::measure() const {
    if (!lengths.empty() && measured == knots && measuredClosed == closed) return;
    measured = knots;
    measuredClosed = closed;
    lengths.assign(1, 0);
    for (int curve = 0; curve < curves(); ++curve) {
        const SplineKnot &a = knots[size_t(curve)], &b = knots[size_t(curve + 1) % knots.size()];
        Vector3 last = a.position;
        for (int i = 1; i <= samples; ++i) {
            Vector3 next = bezier(a, b, float(i) / samples);
            lengths.push_back(lengths.back() + distance(last, next));
            last = next;
        }
    }
}

float Spline::length() const {
    measure();
    return lengths.back();
}

Spline::Place Spline::placeAt(float t) const {
    float along = clamp01(t) * length();
    size_t next = size_t(std::lower_bound(lengths.begin(), lengths.end(), along) - lengths.begin());
    next = std::clamp<size_t>(next, 1, lengths.size() - 1);
    float step = lengths[next] - lengths[next - 1];
    float within = float((next - 1) % samples) + (step > 0 ? (along - lengths[next - 1]) / step : 0);
    return {int(next - 1) / samples, within / samples};
}
Vector3 Spline::position(float t) const {
    if (knots.empty()) return Vector3(0);
    if (curves() < 1) return knots[0].position;
    auto [curve, within] = placeAt(t);
    return bezier(knots[size_t(curve)], knots[size_t(curve + 1) % knots.size()], within);
}
Vector3 Spline::direction(float t) const {
    constexpr float near = 1e-3f;
    return normalized((position(t + near) - position(t - near)) * 100.0f);
}

const SplineData* Spline::find(const std::string& name) const {
    auto found = data.find(name);
    return found == data.end() ? nullptr : &found->second;
}
Vector4 Spline::dataAt(const std::string& name, float t) const {
    const SplineData* found = find(name);
    if (!found) return Vector4(0);
    auto& points = found->points;
    if (points.empty()) return found->defaultValue;
    auto next = std::upper_bound(points.begin(), points.end(), t, [](float at, auto& point) { return at < point.at; });
    if (next == points.begin()) return next->value;
    if (next == points.end()) return points.back().value;
    return next[-1].value + (next->value - next[-1].value) * ((t - next[-1].at) / (next->at - next[-1].at));
}

float SplineContainer::length() const {
    float sum = 0;
    Vector3 last = position(0);
    for (int i = 1, steps = samples * std::max(1, spline.count()); i <= steps; ++i) {
        Vector3 next = position(float(i) / float(steps));
        sum += distance(last, next);
        last = next;
    }
    return sum;
}
Vector3 SplineContainer::position(float t) const { return object().toWorld(spline.position(t)); }
Vector3 SplineContainer::direction(float t) const { return normalized(object().vectorToWorld(spline.direction(t))); }

}

DESCRIBE_ENUM(engine::TangentMode, Smooth, Linear, Mirrored, Continuous, Broken);
DESCRIBE_ENUM(engine::Tangent, In, Out);
DESCRIBE(engine::SplineKnot, engine::Record) { FIELDS(position, tangentIn, tangentOut, rotation, mode); }
DESCRIBE(engine::SplineDataPoint, engine::Record) { FIELDS(at, value); }
DESCRIBE(engine::SplineData, engine::Record) { FIELDS(defaultValue, points); }
DESCRIBE(engine::Spline, engine::Record) {
    FIELDS(knots, closed, data);
    method<&Self::count>("Count");
    method<&Self::setKnot>("SetKnot").defaults(engine::Tangent::Out);
    method<&Self::length>("GetLength");
    method<&Self::position>("EvaluatePosition");
    method<&Self::dataAt>("EvaluateData");
}
DESCRIBE(engine::SplineContainer, engine::Component) {
    FIELDS(spline);
    method<&Self::length>("GetLength");
    method<&Self::position>("EvaluatePosition");
    method<&Self::direction>("EvaluateDirection");
}
