/*
 * Assembles a small first-person rig for trying out the hand animations. It finds or creates a
 * camera and an animation controller, links them, and hangs a weapon root and an arms root under
 * the camera where the controller has none yet. The roots are filled with the given models or with
 * plain shapes, and the camera object gets a shake system.
 */
#include "game/gestica/demo_scene.h"

#include "engine/graphics/renderer.h"
#include "game/gestica/camera_shake.h"

using namespace engine;

namespace Gestica::Demo {

void DemoSceneSetup::onStart() {
    if (autoCreateDemoObjects) SetupDemoScene();
}

void DemoSceneSetup::SetupDemoScene() {
    // The assigned camera comes first, then one found in the world; a new one is made only if both
    // are absent.
    Camera* camera = firstPersonCamera ? firstPersonCamera.get() : world().first<Camera>();
    if (!camera) {
        SceneObject& made = world().create("First Person Camera");
        made.setPosition({0, 1.6f, 0});
        camera = &made.add<Camera>();
    }
    auto* controller = world().first<FirstPersonAnimationController>();
    if (!controller)
        controller = &world().create("First Person Animation Controller").add<FirstPersonAnimationController>();
    // Replaces the camera of a controller that was already in the world too.
    controller->FirstPersonCamera = camera;
    // The roots are children of the camera with local offsets, so they follow the view.
    auto rootAt = [&](const char* name, const Vector3& place) {
        SceneObject& root = world().create(name, &camera->object());
        root.setLocalPosition(place);
        return Ref<SceneObject>(root);
    };
    // A hand that is already set stays untouched, so running the setup again adds no second
    // weapon.
    if (!controller->RightHand) {
        controller->RightHand = rootAt("Weapon Root", {0.3f, -0.3f, 0.5f});
        if (createBasicWeapon) CreateBasicWeapon(controller->RightHand);
    }
    if (!controller->ArmsRoot) {
        controller->ArmsRoot = rootAt("Arms Root", {0, -0.5f, 0.3f});
        if (createBasicArms) CreateBasicArms(controller->ArmsRoot);
    }
    camera->object().getOrAdd<CameraShakeSystem>();
    // The message lists the test keys: left mouse button for a punch, right for a stab, Q for a
    // hammer swing.
    logInfo("演示场景设置完成！使用以下按键测试动画：\n鼠标左键 - 出拳\n鼠标右键 - 穿刺\nQ键 - 挥锤");
}

static SceneObject& shape(const char* name, SceneObject* parent, const Keep<Mesh>& mesh, const Vector3& scale,
                          const Color& color) {
    SceneObject& made = World::current().create(name, parent);
    made.setLocalScale(scale);
    auto& renderer = made.add<MeshRenderer>();
    renderer.setSharedMesh(mesh);
    auto material = Material::of("DefaultLit");
    material->setColor("_BaseColor", color);
    renderer.setSharedMaterial(material);
    return made;
}

// The model takes precedence; the grey box is only the fallback.
void DemoSceneSetup::CreateBasicWeapon(SceneObject* parent) {
    if (weaponModel) weaponModel->instantiate(world(), parent);
    else shape("Basic Weapon", parent, Mesh::box(), {0.1f, 0.1f, 0.5f}, {0.5f, 0.5f, 0.5f, 1});
}

void DemoSceneSetup::CreateBasicArms(SceneObject* parent) {
    if (armsModel) {
        armsModel->instantiate(world(), parent);
        return;
    }
    // The capsules are scaled longest along y, and the 90 degree turn about z lays that side along
    // x.
    for (auto& [name, x] : {std::pair{"Left Arm", -0.3f}, {"Right Arm", 0.3f}})
        shape(name, parent, Mesh::capsule(), {0.1f, 0.3f, 0.1f}, {1, 0.8f, 0.6f, 1})
            .setLocalPose({x, 0, 0}, euler(0, 0, 90));
}

void DemoSceneSetup::CleanDemoScene() {
    // Destroys the whole object that holds the controller, with everything else on it.
    if (auto* controller = world().first<FirstPersonAnimationController>()) controller->object().destroyNow();
    // Passes the component rather than its object, because the shake system sits on the camera's
    // object.
    if (auto* shake = world().first<CameraShakeSystem>()) SceneObject::destroyNow(*shake);
    logInfo("演示场景已清理。");
}

}

DESCRIBE(Gestica::Demo::DemoSceneSetup, Component) {
    FIELDS(firstPersonCamera, weaponModel, armsModel, autoCreateDemoObjects, createBasicWeapon, createBasicArms);
    METHODS(SetupDemoScene, CreateBasicWeapon, CreateBasicArms, CleanDemoScene);
}
