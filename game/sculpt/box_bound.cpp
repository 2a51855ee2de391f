/*
 * Finds the closest point of a box by clamping each coordinate; a point is inside if clamping
 * leaves it where it was. Plastrel_MonoBoxBound converts world points to its object's space first
 * and the result back.
 */
#include "game/sculpt/box_bound.h"

using namespace engine;

bool BoxBound::IsInside(const Vector3& point) const { return same(GetClosesPoint(point), point); }
Vector3 BoxBound::GetClosesPoint(const Vector3& point) const {
    // A box with size 2 around 0 reaches from -1 to 1, so x = 3 becomes 1 and lies outside.
    Vector3 half = size * 0.5f, from = point - center;
    return center + Vector3(clamp(from.x, -half.x, half.x), clamp(from.y, -half.y, half.y), clamp(from.z, -half.z, half.z));
}

bool Plastrel_MonoBoxBound::IsInside(const Vector3& worldPoint) {
    if (isAssigned()) return BoxBound.IsInside(object().toLocal(worldPoint));
    logError("BoxBound is not assigned.");
    return false;
}
Vector3 Plastrel_MonoBoxBound::GetClosesPoint(const Vector3& worldPoint) {
    if (isAssigned()) return object().toWorld(BoxBound.GetClosesPoint(object().toLocal(worldPoint)));
    logError("BoxBound is not assigned.");
    return Vector3(0);
}

DESCRIBE(BoxBound, Record) {
    field<&Self::center>("center");
    field<&Self::size>("size");
}
DESCRIBE(Plastrel_MonoBoxBound, Hestan::PlayerBound) {
    field<&Self::BoxBound>("BoxBound");
    field<&Self::ShowGizmo>("ShowGizmo");
    method<&Self::IsInside>("IsInside");
    method<&Self::GetClosesPoint>("GetClosesPoint");
}
