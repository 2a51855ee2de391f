#pragma once

#include "engine/ui/image.h"

// A hole in the graphics on and below its object, such as in a darkness that leads the player to one button: it can be
// seen through and clicked through.
class RectHole2D : public engine::Component, public engine::RaycastFilter {
public:
    engine::Vector4 padding() const {
        return m_Padding;
    } // left, bottom, right, top: how much smaller than its rectangle
    void setPadding(engine::Vector4 padding) { m_Padding = padding, UpdateHole(); }
    float softness() const { return m_Softness; } // how wide its edge is
    void setSoftness(float softness) { m_Softness = softness, UpdateHole(); }
    float cornerRadius() const { return m_CornerRadius; }
    void setCornerRadius(float radius) { m_CornerRadius = radius, UpdateHole(); }
    engine::Rectangle* rectTransform() const { return object().get<engine::Rectangle>(); }
    engine::Material* defaultMaterial(); // what its graphics' own materials are copies of

    void UpdateHole();
    bool IsRaycastLocationValid(engine::Vector2 screen, engine::Camera* camera) override; // true where there is no hole

    void onCreate() override { object().getOrAdd<engine::Rectangle>(); }
    void onEnable() override { UpdateHole(); }
    void onDisable() override { UpdateHole(); }
    void onFrame() override;
    void onTreeChange() override { UpdateHole(); }

private:
    engine::Vector4 m_Padding{0};
    float m_Softness = 0, m_CornerRadius = 0;
    engine::Vector2 m_PreviousSizeDelta{0};
    engine::Keep<engine::Material> m_Material;
    std::vector<std::pair<engine::Ref<engine::Graphic>, engine::Keep<engine::Material>>>
        cut; // each has its own place of the hole
};

// Takes the pointer and shows nothing.
class RaycastOnly : public engine::Image {
public:
    void build(std::vector<engine::UiMesh>&) override {}
};
