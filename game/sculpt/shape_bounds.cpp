/*
 * Tests points against sphere, box and capsule volumes and projects points onto them. The volumes
 * work in the local space of an object. The components take world points, convert them with their
 * own object, ask the volume they hold and convert a resulting point back to world space. Two
 * templates carry this round trip, apart from the box's plane query, which makes it itself.
 */
#include "game/sculpt/shape_bounds.h"

using namespace engine;

// Scales the direction from the center to the radius, so a point inside is pushed out to the
// surface as well. BoxBound differs: it returns inner points unchanged.
Vector3 SphereBound::GetClosesPoint(const Vector3& point) const { return center + normalized(point - center) * radius; }

static Vector3 clampTo(const Vector3& v, const Vector3& half) {
    return {clamp(v.x, -half.x, half.x), clamp(v.y, -half.y, half.y), clamp(v.z, -half.z, half.z)};
}

bool BoxBound::IsInside(const Vector3& point) const {
    // `size` holds full edge lengths, while the offset is measured from the center, so only half
    // of each edge counts. Points exactly on a face are inside.
    Vector3 from = point - center, half = size * 0.5f;
    return std::abs(from.x) <= half.x && std::abs(from.y) <= half.y && std::abs(from.z) <= half.z;
}

// Each axis is clamped on its own, which leaves an inner point where it is and moves an outer one
// to the nearest face, edge or corner.
Vector3 BoxBound::GetClosesPoint(const Vector3& point) const { return center + clampTo(point - center, size * 0.5f); }
// Puts the point on the plane of the chosen face first, then lets GetClosesPoint clamp the other
// two axes to the face. With center 0 and size 2, the point (3, 0.2, 0) and Top give (3, 1, 0) and
// then (1, 1, 0).
Vector3 BoxBound::GetClosestPointOnPlane(const Vector3& point, BoxBoundPlane plane) const {
    Vector3 from = point - center, half = size * 0.5f;
    switch (plane) {
    case BoxBoundPlane::Top: from.y = half.y; break;
    case BoxBoundPlane::Bottom: from.y = -half.y; break;
    case BoxBoundPlane::Left: from.x = -half.x; break;
    case BoxBoundPlane::Right: from.x = half.x; break;
    case BoxBoundPlane::Front: from.z = half.z; break;
    case BoxBoundPlane::Back: from.z = -half.z; break;
    }
    return GetClosesPoint(center + from);
}

bool CapsuleBound::IsInside(const Vector3& point) const {
    Vector3 from = point - center;
    float aside = std::hypot(from.x, from.z), up = std::abs(from.y), half = height * 0.5f;
    // Either cylinder is enough. With radius 1 and height 2, a point 0.5 aside and 1.5 up is in
    // the narrow one, 1.8 aside and 0.5 up is in the wide one, and 1.5 aside and 1.5 up is in
    // neither.
    return (aside <= radius && up <= half + radius) || (aside <= half + radius && up <= half);
}

Vector3 CapsuleBound::GetClosesPoint(const Vector3& point) const {
    Vector3 from = point - center;
    float aside = std::hypot(from.x, from.z), up = std::abs(from.y), half = height * 0.5f;
    if (aside <= radius && up <= half) return point;
    if (aside <= radius && up <= half + radius) from.y = clamp(from.y, -half - radius, half + radius);
    else if (up <= half && aside <= half + radius)
        from = {clamp(from.x, -radius, radius), from.y, clamp(from.z, -radius, radius)};
    else from = normalized(from) * radius;
    return center + from;
}

template <class Bound>
static bool isInside(Component& place, const Keep<Bound>& bound, const Vector3& worldPoint, const char* name) {
    if (bound) return bound->IsInside(place.object().toLocal(worldPoint));
    logError("{0} is not assigned.", name);
    return false;
}

template <class Bound>
static Vector3 closest(Component& place, const Keep<Bound>& bound, const Vector3& worldPoint, const char* name) {
    if (bound) return place.object().toWorld(bound->GetClosesPoint(place.object().toLocal(worldPoint)));
    // Without a volume the result is the zero vector, which could also be a real answer; only the
    // log tells them apart.
    logError("{0} is not assigned.", name);
    return Vector3(0);
}

bool Plastrel_MonoSphereBound::IsInside(const Vector3& point) {
    return isInside(*this, SphereBound, point, "SphereBound");
}

Vector3 Plastrel_MonoSphereBound::GetClosesPoint(const Vector3& point) {
    return closest(*this, SphereBound, point, "SphereBound");
}

bool Plastrel_MonoBoxBound::IsInside(const Vector3& point) { return isInside(*this, BoxBound, point, "BoxBound"); }
Vector3 Plastrel_MonoBoxBound::GetClosesPoint(const Vector3& point) {
    return closest(*this, BoxBound, point, "BoxBound");
}

Vector3 Plastrel_MonoBoxBound::GetClosestPointOnPlane(const Vector3& point, ::BoxBound::BoxBoundPlane plane) {
    if (BoxBound) return object().toWorld(BoxBound->GetClosestPointOnPlane(object().toLocal(point), plane));
    logError("BoxBound is not assigned.");
    return Vector3(0);
}

bool Plastrel_MonoCapsuleBound::IsInside(const Vector3& point) {
    return isInside(*this, CapsuleBound, point, "CapsuleBound");
}

Vector3 Plastrel_MonoCapsuleBound::GetClosesPoint(const Vector3& point) {
    return closest(*this, CapsuleBound, point, "CapsuleBound");
}

DESCRIBE(ShapeBoundBase, Object) { METHODS(IsInside, GetClosesPoint); }
DESCRIBE(SphereBound, ShapeBoundBase) {
    constructor<const Vector3&, float>();
    FIELDS(center, radius);
}
DESCRIBE_ENUM(BoxBound::BoxBoundPlane, Top, Bottom, Left, Right, Front, Back);
DESCRIBE(BoxBound, ShapeBoundBase) {
    constructor<const Vector3&, const Vector3&>();
    FIELDS(center, size);
    METHODS(GetClosestPointOnPlane);
}
DESCRIBE(CapsuleBound, ShapeBoundBase) {
    constructor<const Vector3&, float, float>();
    FIELDS(center, radius, height);
}
DESCRIBE(Plastrel_MonoSphereBound, Component) {
    FIELDS(SphereBound, ShowGizmo);
    METHODS(IsInside, GetClosesPoint);
}
DESCRIBE(Plastrel_MonoBoxBound, Hestan::PlayerBound) {
    FIELDS(BoxBound, ShowGizmo);
    METHODS(IsInside, GetClosesPoint, GetClosestPointOnPlane);
}
DESCRIBE(Plastrel_MonoCapsuleBound, Component) {
    FIELDS(CapsuleBound, ShowGizmo);
    METHODS(IsInside, GetClosesPoint);
}
