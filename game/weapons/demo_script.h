#pragma once

#include "engine/graphics/renderer.h"
#include "engine/ui/label.h"
#include "engine/ui/pointer.h"
#include "game/grab/grabbable.h"
#include "game/weapons/projectile.h"

// Components of a demo room in which the player tries out the hands. Content connects them to buttons, sliders and
// pointers.
namespace Hestan {

// Changes its material while it is pointed at or pressed.
class DemoCube : public engine::Component {
public:
    engine::Keep<engine::Material> HighlightMaterial, ActiveMaterial;

    void SetActive(engine::PointerEvent*) { active = true, UpdateMaterial(); }
    void SetInactive(engine::PointerEvent*) { active = false, UpdateMaterial(); }
    void SetHovering(engine::PointerEvent*) { hovering = true, UpdateMaterial(); }
    void ResetHovering(engine::PointerEvent*) { active = hovering = false, UpdateMaterial(); }
    void UpdateMaterial();

    void onStart() override;

private:
    bool active = false, hovering = false;
    engine::Keep<engine::Material> initialMaterial;
    engine::Ref<engine::MeshRenderer> render;
};

class DemoScript : public engine::Component {
public:
    engine::Ref<engine::Label> LabelToUpdate, JoystickText;
    engine::Ref<ProjectileLauncher> DemoLauncher;
    int MaxLaunchedObjects = 5; // one more can exist, because the oldest is destroyed only at the next launch
    engine::Keep<engine::Template> AmmoObject;
    engine::Ref<engine::SceneObject> ItemsHolder; // parent of the items that `ResetGrabbables` puts back
    // Angular velocities of the floating cubes, in radians per second.
    engine::Vector3 rotateX{0.2f, 0, 0}, rotateY{0, 0.2f, 0}, rotateZ{0, 0, 0.2f}, rotateXYX{0.2f};

    void UpdateSliderText(float sliderValue); // 0 to 100
    void UpdateJoystickText(float leverX, float leverY);
    void ResetGrabbables();
    void GrabAmmo(Grabber* grabber);
    void ShootLauncher();

    void onStart() override;
    void onFrame() override;

private:
    std::vector<std::pair<engine::Ref<Grabbable>, engine::Pose>> initialGrabbables;
    engine::Ref<engine::Body> cubeRigid, cubeRigid1, cubeRigid2, cubeRigid3;
    std::vector<engine::Ref<engine::SceneObject>> launchedObjects; // oldest first
    std::vector<engine::Ref<Grabbable>> demoClips;                 // oldest first
};

}
