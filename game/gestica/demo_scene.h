/*
 * Declares a component that builds a demo rig at start or on request.
 */
#pragma once

#include "engine/scene/template.h"
#include "game/gestica/controller.h"

namespace Gestica::Demo {

// Creates a camera, arms and a weapon in an empty scene.
class DemoSceneSetup : public engine::Component {
public:
    engine::Ref<engine::Camera> firstPersonCamera;
    engine::Keep<engine::Template> weaponModel, armsModel;
    // The last two flags also decide about the models: if false, the setup leaves a new root empty
    // even when a model is assigned.
    bool autoCreateDemoObjects = true, createBasicWeapon = true, createBasicArms = true;

    void SetupDemoScene();
    void CreateBasicWeapon(engine::SceneObject* parent);
    void CreateBasicArms(engine::SceneObject* parent);
    void CleanDemoScene();
    void onStart() override;
};

}
