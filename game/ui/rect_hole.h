#pragma once

#include "engine/ui/image.h"

// Cuts a hole into the graphics on and below its object, for example into a dark overlay that guides the player to one
// button. Pointers pass through the hole.
class RectHole2D : public engine::Component, public engine::RaycastFilter {
public:
    // Left, bottom, right and top margins between the component's rectangle and the hole.
    engine::Vector4 padding() const { return holePadding; }
    void setPadding(engine::Vector4 padding) { holePadding = padding, UpdateHole(); }
    float softness() const { return holeSoftness; } // width of the soft edge
    void setSoftness(float softness) { holeSoftness = softness, UpdateHole(); }
    float cornerRadius() const { return holeCornerRadius; }
    void setCornerRadius(float radius) { holeCornerRadius = radius, UpdateHole(); }
    engine::Rectangle* rectTransform() const { return object().get<engine::Rectangle>(); }
    engine::Material* defaultMaterial(); // each graphic gets a copy of it

    void UpdateHole();
    bool IsRaycastLocationValid(engine::Vector2 screen, engine::Camera* camera) override; // true outside the hole

    void onCreate() override { object().getOrAdd<engine::Rectangle>(); }
    void onEnable() override { UpdateHole(); }
    void onDisable() override { UpdateHole(); }
    void onFrame() override;
    void onTreeChange() override { UpdateHole(); }

private:
    engine::Vector4 holePadding{0};
    float holeSoftness = 0, holeCornerRadius = 0;
    engine::Vector2 previousSize{0};
    engine::Keep<engine::Material> originalMaterial;
    // The graphics with the hole. Each needs its own material, because the hole has a different position in each.
    std::vector<std::pair<engine::Ref<engine::Graphic>, engine::Keep<engine::Material>>> cut;
};

// An invisible image that receives pointers.
class RaycastOnly : public engine::Image {
public:
    void build(std::vector<engine::UiMesh>&) override {}
};
