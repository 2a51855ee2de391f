#pragma once

#include "game/player/smooth_locomotion.h"

// A box in its object's space.
struct BoxBound {
    engine::Vector3 center{0}, size{0}; // full edge lengths; without a size there is none
    bool IsInside(const engine::Vector3& point) const;
    engine::Vector3 GetClosesPoint(const engine::Vector3& point) const;
};

class Plastrel_MonoBoxBound : public Hestan::PlayerBound {
public:
    ::BoxBound BoxBound;
    bool ShowGizmo = true;
    bool isAssigned() const override { return !engine::isZero(BoxBound.size); }
    bool IsInside(const engine::Vector3& worldPoint) override;
    engine::Vector3 GetClosesPoint(const engine::Vector3& worldPoint) override;
};
