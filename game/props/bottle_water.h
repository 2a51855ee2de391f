#pragma once

#include "engine/graphics/renderer.h"
#include "game/render/outline.h"

// The liquid in a bottle: its surface stays level however the bottle is held, and sloshes when the bottle moves.
class bottlewater : public engine::Component {
public:
    engine::Vector3 pos{0};
    engine::Quaternion rotate{1, 0, 0, 0};
    engine::Keep<engine::Material> material;
    bool isMoved = false;
    float height = 0; // vertical extent of the bottle in its current orientation, metres
    float full = 1;   // fill level, 0 to 1
    float full2 = -1; // fill level that the material shows
    float minheight = -1, maxheight = 0, originheight = 1, centerheight = 0; // in the shader's units
    float MaxWobble = 0.03f, WobbleSpeed = 1, Recovery = 1;

    void Moved();

    void onStart() override;
    void onFrame() override;

private:
    DESCRIBED;
    void slosh(float passed);
    engine::Vector3 lastPos{0}, velocity{0};
    engine::Vector3 lastRot{0}, angularVelocity{0}; // degrees, degrees per frame
    float wobbleAmountX = 0, wobbleAmountZ = 0, wobbleAmountToAddX = 0, wobbleAmountToAddZ = 0, pulse = 0, time = 0.5f;
};

// Reveals a mirror by sliding a mask away, then deactivates its own object.
class Scene_Mirror_VFX : public engine::Component {
public:
    float StartTime = 1;           // seconds before the mask starts to move
    float HoldTime = 1;            // seconds that the mask moves
    float MirrorEnableTime = 0.5f; // fraction of `HoldTime` after which the mirror appears
    bool isOn = false;
    engine::Ref<engine::Renderer> mirror, targetRenderer;
    engine::Keep<engine::Material> material;
    float time = 0;

    void onEnable() override;
    void onStart() override;
    void onStep() override;
    void onFrame() override;
};

// Switches the X-ray view through glasses on and off.
class SwitchXRay : public engine::Component {
public:
    bool showEyeglassWhenWear = true;
    std::vector<engine::Ref<engine::Renderer>> eyeglassRenderers;
    engine::Ref<engine::SceneObject> xray; // shown while the glasses are worn
    engine::Ref<Outline> outline;

    void OpenXRay();
    void CloseXRay();
};

// A debugging aid: logs the position of each skinned vertex in every frame.
class SkinnedMeshColliderHelper : public engine::Component {
public:
    engine::Ref<engine::SkinnedMeshRenderer> skinnedMeshRenderer;
    void onFrame() override;
};
