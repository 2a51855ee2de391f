#include "engine/ui/panel_place.h"

#include "engine/graphics/camera.h"

#include <algorithm>
#include <cmath>

namespace engine {

PanelPlace PanelPlace::of(const CanvasDrawing& drawing) {
    const SceneObject& object = drawing.root->object();
    const Bounds& bounds = drawing.mesh->bounds;
    PanelPlace place;
    place.drawing = &drawing;
    place.sortingOrder = drawing.sortingOrder();
    // Buttons that stick out of a canvas don't change its plane.
    Vector3 middle(bounds.center.x, bounds.center.y, std::clamp(0.0f, bounds.min().z, bounds.max().z));
    const Matrix& matrix = object.matrix();
    place.middle = transformPoint(matrix, middle);
    place.right = Vector3(matrix[0]) * bounds.extents.x;
    place.up = Vector3(matrix[1]) * bounds.extents.y;
    place.normal = object.forward();
    return place;
}

void PanelPlace::setCone(const Vector3& eye) {
    Vector3 towards = middle - eye;
    float away = length(towards), radius = std::sqrt(dot(right, right) + dot(up, up));
    if (away <= radius) return; // the eye is too close for a cone
    axis = towards / away;
    sine = radius / away;
    cosine = std::sqrt(1 - sine * sine);
}

std::optional<int> PanelPlace::sideOf(const PanelPlace& other) const {
    constexpr float thickness = 1e-4f; // metres; more than the rounding errors of nested canvases
    float away = dot(other.middle - middle, normal),
          reach = std::abs(dot(other.right, normal)) + std::abs(dot(other.up, normal));
    bool isAbove = away + reach > thickness, isBelow = away - reach < -thickness;
    if (isAbove && isBelow) return std::nullopt;
    return int(isAbove) - int(isBelow);
}

bool PanelPlace::isInFrontOf(const PanelPlace& other, const Vector3& eye) const {
    auto theirSide = sideOf(other), ownSide = other.sideOf(*this);
    if (theirSide == 0 || ownSide == 0) return isLaterThan(other);
    auto isSeenFrom = [&](const PanelPlace& plane, int side) {
        return (dot(eye - plane.middle, plane.normal) > 0) == (side > 0);
    };
    // If each is in front of the other's plane, or both are behind, neither covers the other.
    bool isBehind = (theirSide && isSeenFrom(*this, *theirSide)) || (ownSide && !isSeenFrom(other, *ownSide));
    return (theirSide || ownSide) && !isBehind;
}

bool PanelPlace::hides(const Vector3& point, const Vector3& eye) const {
    Vector3 towards = point - eye;
    float along = dot(towards, normal);
    if (std::abs(along) < 1e-6f) return false;
    Vector3 at = eye + towards * (dot(middle - eye, normal) / along) - middle;
    return std::abs(dot(at, right)) <= dot(right, right) && std::abs(dot(at, up)) <= dot(up, up);
}

}
