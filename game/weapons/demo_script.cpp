/*
 * Drives the displays, buttons and props of a demo scene, and the materials of cubes that react to
 * pointers. The script records where the items below `ItemsHolder` start, and later puts back
 * those that still lie there. Magazines and launched objects go into lists with the oldest in
 * front, and the next request removes old entries from there, so the scene doesn't fill up. The
 * entries are references that can outlive their objects, hence the null checks.
 */
#include "game/weapons/demo_script.h"

#include "game/base/vr_utils.h"
#include "game/weapons/ammunition.h"

using namespace engine;

namespace Hestan {

void DemoCube::onStart() {
    render = object().get<MeshRenderer>();
    if (render) initialMaterial = render->sharedMaterial();
}
void DemoCube::UpdateMaterial() {
    // A press wins over hovering, and with neither the cube returns to the material it had at the
    // start.
    if (render) render->setSharedMaterial(active ? ActiveMaterial : hovering ? HighlightMaterial : initialMaterial);
}

void DemoScript::onStart() {
    auto& log = VRUtils::Instance();
    log.Log("Output text here by using VRUtils.Log(\"Message Here\");");
    log.Log("Click the Menu button to toggle this menu.");
    if (ItemsHolder)
        for (auto* item : ItemsHolder->allInChildren<Grabbable>())
            initialGrabbables.emplace_back(item, item->object().pose());
    auto cube = [&](const char* name) {
        SceneObject* found = world().find(name);
        return found ? found->get<Body>() : nullptr;
    };
    cubeRigid = cube("GravityCube 1");
    cubeRigid1 = cube("GravityCube 2");
    cubeRigid2 = cube("GravityCube 3");
    cubeRigid3 = cube("GravityCube 4");
}

void DemoScript::onFrame() {
    // The velocity is set again in each frame, so that contacts and damping can't stop the spin.
    if (cubeRigid) cubeRigid->setAngularVelocity(rotateX);
    if (cubeRigid1) cubeRigid1->setAngularVelocity(rotateY);
    if (cubeRigid2) cubeRigid2->setAngularVelocity(rotateZ);
    if (cubeRigid3) cubeRigid3->setAngularVelocity(rotateXYX);
}

void DemoScript::UpdateSliderText(float sliderValue) {
    if (LabelToUpdate) LabelToUpdate->setText(format("Power : {0}%", int(sliderValue)));
    // The share is taken of the initial force, not the current one, so repeated calls don't add
    // up: with 15 m/s, a slider at 50 gives 7.5.
    if (DemoLauncher) DemoLauncher->SetForce(sliderValue / 100 * DemoLauncher->GetInitialProjectileForce());
}
void DemoScript::UpdateJoystickText(float leverX, float leverY) {
    if (JoystickText) JoystickText->setText(format("X : {0}\nY: {1}", int(leverX), int(leverY)));
}

void DemoScript::ResetGrabbables() {
    for (auto& [item, pose] : initialGrabbables) {
        // An item in a hand, or one that now has another parent, such as a socket, stays where it
        // is.
        if (!item || item->BeingHeld || item->object().parent() != ItemsHolder) continue;
        item->object().setPose(pose);
        if (auto* body = item->object().get<Body>()) {
            body->setVelocity(Vector3(0));
            body->setAngularVelocity(Vector3(0));
        }
    }
}

void DemoScript::GrabAmmo(Grabber* grabber) {
    if (!demoClips.empty() && !demoClips.front()) demoClips.erase(demoClips.begin());
    if (!AmmoObject || !grabber) return;
    // Only a magazine that is neither held nor inserted may disappear. While the oldest one is in
    // use, the list can grow beyond five.
    bool isLoose = !demoClips.empty() && demoClips.front() && !demoClips.front()->BeingHeld &&
                   !demoClips.front()->object().parent();
    if (demoClips.size() >= 5 && isLoose) demoClips.front()->object().destroy();
    if (Grabbable* clip = giveNewItem(*AmmoObject, *grabber)) demoClips.push_back(clip);
}

void DemoScript::ShootLauncher() {
    if (!launchedObjects.empty() && int(launchedObjects.size()) > MaxLaunchedObjects) {
        if (launchedObjects.front()) launchedObjects.front()->destroy();
        launchedObjects.erase(launchedObjects.begin());
    }
    if (DemoLauncher) launchedObjects.push_back(DemoLauncher->ShootProjectile());
}

}

using namespace Hestan;
DESCRIBE(Hestan::DemoCube, Component) {
    FIELDS(HighlightMaterial, ActiveMaterial);
    METHODS(SetActive, SetInactive, SetHovering, ResetHovering);
}
DESCRIBE(Hestan::DemoScript, Component) {
    FIELDS(LabelToUpdate, JoystickText, DemoLauncher, MaxLaunchedObjects, AmmoObject, ItemsHolder, rotateX, rotateY,
           rotateZ, rotateXYX);
    METHODS(UpdateSliderText, UpdateJoystickText, ResetGrabbables, GrabAmmo, ShootLauncher);
}
