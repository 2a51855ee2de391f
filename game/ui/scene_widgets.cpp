/*
 * Small independent controllers for interface scenes: buttons that switch panels, a menu that
 * takes a target's position while the robot follows, a turntable that reports the end of its turn,
 * and a collection of tab toggles.
 */
#include "game/ui/scene_widgets.h"

using namespace engine;

void MainRobot::onStart() {
    for (size_t i = 0; i < mainbtns.size(); ++i)
        if (mainbtns[i]) mainbtns[i]->onClick.add(*this, [this, i] { show(i); });
    show(0);
}

// Buttons and panels match by index, and an empty entry keeps its place so that later pairs still
// match. An index past the last panel hides them all.
void MainRobot::show(size_t panel) {
    for (size_t i = 0; i < panels.size(); ++i)
        if (panels[i]) panels[i]->setActive(i == panel);
}

void RobotUI::onStart() {
    follower = world().first<FollowController>();
    camer = world().find("MaleContrller/PlayerController");
    target = world().find("MaleContrller/PlayerController/UIRobotTarget");
    if (!follower || !target)
        return logError("{0}: there is no robot, or no \"UIRobotTarget\" beside the player", object().name());
    robotobj = follower->object();
    follower->robotui = true;
}

void RobotUI::onFrame() {
    if (follower && target && follower->following) object().setPosition(target->position());
}

void TurntableController::RotateTurntable(float targetAngle, float duration) {
    if (!turntable) return;
    if (turn) turn->kill();
    // The angle is added to the present one: at 30 degrees, 90 ends at 120. A call during a turn
    // adds to the angle reached so far.
    turn = tweens::angles(*turntable, turntable->eulerAngles() + Vector3(0, 0, targetAngle), duration);
    turn->ease = rotationEase;
    turn->onComplete.add(*this, [this] { OnRotateFinishedEvent(); });
}

void InventoFirst::onStart() {
    if (!toggleGroup) return;
    toggles.clear();
    for (SceneObject* child : toggleGroup->object().children()) toggles.push_back(child->get<Toggle>());
}

DESCRIBE(MainRobot, Component) { FIELDS(mainbtns, panels); }

DESCRIBE(RobotUI, Component) { FIELDS(robotobj, target, camer, followOffset); }

DESCRIBE(TurntableController, Component) {
    FIELDS(turntable, rotationEase);
    EVENTS(OnRotateFinishedEvent);
    METHODS(RotateTurntable);
}

DESCRIBE(InventoFirst, Component) { FIELDS(toggleGroup, toggles, content); }
