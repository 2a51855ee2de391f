#pragma once

#include "game/player/smooth_locomotion.h"

// A volume in the local space of its object. A stroke with a volume changes only the vertices inside. Any thread can
// use it.
class ShapeBoundBase : public engine::Counted {
public:
    virtual bool IsInside(const engine::Vector3&) const { return false; }
    virtual engine::Vector3 GetClosesPoint(const engine::Vector3&) const { return engine::Vector3(0); }
};

class SphereBound : public ShapeBoundBase {
public:
    SphereBound() = default;
    SphereBound(const engine::Vector3& center, float radius) : center(center), radius(radius) {}
    engine::Vector3 center{0};
    float radius = 0;
    bool IsInside(const engine::Vector3& point) const override { return engine::distance(point, center) <= radius; }
    engine::Vector3 GetClosesPoint(const engine::Vector3& point) const override;
};

class BoxBound : public ShapeBoundBase {
public:
    enum class BoxBoundPlane { Top, Bottom, Left, Right, Front, Back };
    BoxBound() = default;
    BoxBound(const engine::Vector3& center, const engine::Vector3& size) : center(center), size(size) {}
    engine::Vector3 center{0}, size{0}; // full edge lengths
    bool IsInside(const engine::Vector3& point) const override;
    engine::Vector3 GetClosesPoint(const engine::Vector3& point) const override;
    engine::Vector3 GetClosestPointOnPlane(const engine::Vector3& point, BoxBoundPlane plane) const;
};

// Two overlapping cylinders along y instead of a true capsule, because existing scenes rely on that: one has `radius`
// and the height `height + 2 * radius`, the other the radius `height / 2 + radius` and `height`.
class CapsuleBound : public ShapeBoundBase {
public:
    CapsuleBound() = default;
    CapsuleBound(const engine::Vector3& center, float radius, float height)
        : center(center), radius(radius), height(height) {}
    engine::Vector3 center{0};
    float radius = 0, height = 0;
    bool IsInside(const engine::Vector3& point) const override;
    engine::Vector3 GetClosesPoint(const engine::Vector3& point) const override;
};

// --- components with these volumes; points are in world space

class Plastrel_MonoSphereBound : public engine::Component {
public:
    engine::Keep<::SphereBound> SphereBound;
    bool ShowGizmo = true;
    bool IsInside(const engine::Vector3& worldPoint);
    engine::Vector3 GetClosesPoint(const engine::Vector3& worldPoint);
};

class Plastrel_MonoBoxBound : public Hestan::PlayerBound {
public:
    engine::Keep<::BoxBound> BoxBound;
    bool ShowGizmo = true;
    bool isAssigned() const override { return bool(BoxBound); }
    bool IsInside(const engine::Vector3& worldPoint) override;
    engine::Vector3 GetClosesPoint(const engine::Vector3& worldPoint) override;
    engine::Vector3 GetClosestPointOnPlane(const engine::Vector3& worldPoint, ::BoxBound::BoxBoundPlane plane);
};

class Plastrel_MonoCapsuleBound : public engine::Component {
public:
    engine::Keep<::CapsuleBound> CapsuleBound;
    bool ShowGizmo = true;
    bool IsInside(const engine::Vector3& worldPoint);
    engine::Vector3 GetClosesPoint(const engine::Vector3& worldPoint);
};
