#pragma once

#include "engine/graphics/renderer.h"
#include "game/render/outline.h"

// What is in a bottle: keeps its level however the bottle is held, and sloshes when that moves.
class bottlewater : public engine::Component {
public:
    engine::Vector3 pos{0};
    engine::Quaternion rotate{1, 0, 0, 0};
    engine::Keep<engine::Material> material;
    bool isMoved = false;
    float height = 0;           // metres of the mesh, as the bottle stands now
    float full = 1, full2 = -1; // how full it is, 0 to 1, and what is shown of that
    float minheight = -1, maxheight = 0, originheight = 1, centerheight = 0; // in the shader's units
    float MaxWobble = 0.03f, WobbleSpeed = 1, Recovery = 1;

    void Moved();

    void onStart() override;
    void onFrame() override;

private:
    DESCRIBED;
    void slosh(float passed);
    engine::Vector3 lastPos{0}, velocity{0};
    engine::Vector3 lastRot{0}, angularVelocity{0}; // degrees, and degrees a frame
    float wobbleAmountX = 0, wobbleAmountZ = 0, wobbleAmountToAddX = 0, wobbleAmountToAddZ = 0, pulse = 0, time = 0.5f;
};

// Reveals a mirror by moving a mask away, and then switches itself off.
class Scene_Mirror_VFX : public engine::Component {
public:
    float StartTime = 1, HoldTime = 1; // seconds before it, and of it
    float MirrorEnableTime = 0.5f;     // where in `HoldTime` the mirror appears
    bool isOn = false;
    engine::Ref<engine::Renderer> mirror, targetRenderer;
    engine::Keep<engine::Material> material;
    float time = 0;

    void onEnable() override;
    void onStart() override;
    void onStep() override;
    void onFrame() override;
};

// X-ray glasses, on and off.
class SwitchXRay : public engine::Component {
public:
    bool showEyeglassWhenWear = true;
    std::vector<engine::Ref<engine::Renderer>> eyeglassRenderers;
    engine::Ref<engine::SceneObject> xray; // what one sees with them
    engine::Ref<Outline> outline;

    void OpenXRay();
    void CloseXRay();
};

// For whoever builds the game: logs where bones put each vertex.
class SkinnedMeshColliderHelper : public engine::Component {
public:
    engine::Ref<engine::SkinnedMeshRenderer> skinnedMeshRenderer;
    void onFrame() override;
};
