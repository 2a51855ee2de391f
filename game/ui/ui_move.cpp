/*
 * Turns a drag of the handle into a smoothed movement of the panel. A press records the pointer
 * and its distance, and the start of the drag sets `isdrag`. While both hold, `onBeforeRender`
 * computes a target position, and `onFrame` moves the panel to the mean of the recent targets.
 * Several handles can share one `DragRoot`, so `movesPanel` marks the one whose `onFrame` may move
 * it. That handle keeps placing the panel after the release, which lets the movement settle.
 */
#include "game/ui/ui_move.h"

#include "game/ui/ui_controller.h"

#include <numeric>

using namespace engine;

void UIMove::onStart() {
    DragHandle::onStart();
    // Looks up `DragRoot` early, because handles find the others of their panel by comparing it.
    panel();
}

void UIMove::onEnable() { stopMovement(); }

void UIMove::onDisable() { // a disabled handle isn't notified when it is released
    if (isdrag) enterState("Normal");
    isdrag = false;
    DragHandle::onDisable();
}

SceneObject* UIMove::panel() {
    if (!UIRoot) UIRoot = world().find("Boot/UIRoot");
    if (!DragRoot && UIRoot) DragRoot = UIRoot->child("RootOffset");
    return DragRoot;
}

SceneObject* UIMove::head() {
    auto* controller = UIRoot ? UIRoot->get<UIController>() : nullptr;
    return controller ? controller->followTarget.get() : nullptr;
}

void UIMove::enterState(const char* state) {
    // `panel()` has to run before the test of `UIRoot`, since it may be what sets it.
    if (!objectStateManager && panel() && UIRoot)
        objectStateManager = UIRoot->get<Varnholt::ObjectStateManager::ObjectStateManager>();
    if (objectStateManager) objectStateManager->EnterState(state);
}

// --- the pointer

void UIMove::OnPointerDown(PointerEvent& data) {
    Camera* caster = eventsystem ? eventsystem->CameraCaster() : nullptr;
    if (!showbg || !caster) return;
    isdown = true;
    fade(hovered, held);
    // The object is a child of the caster, so it moves along with it. Handles find it by name and
    // share it.
    dragObject = caster->object().child("DragObject");
    if (!dragObject) dragObject = world().create("DragObject", &caster->object());
    dragObject->setPose(object().pose());
    DragCasterDistance = eventsystem->GetCasterDistance();
    pointer = &data;
    if (!data.isOnScreen) return;
    const Vector3& point = data.pointerCurrentRaycast.worldPosition;
    DragCasterDistance = distance(rayOf(data).origin, point);
    grasp = point - object().position();
}

void UIMove::OnBeginDrag(PointerEvent&) {
    if (!showbg) return;
    isdrag = true;
    enterState("OnDrag");
}

void UIMove::OnPointerUp(PointerEvent&) {
    isdrag = false;
    release();
}

void UIMove::OnEndDrag(PointerEvent&) {
    if (!showbg) return;
    isdrag = false;
    release();
    enterState("Normal");
}

// --- the panel

void UIMove::onBeforeRender() {
    Camera* caster = eventsystem ? eventsystem->CameraCaster() : nullptr;
    if (!isdrag || !isdown || !showbg || !dragObject || !caster) return;
    Ray ray = rayOf(*pointer);
    Vector3 from = eye(), aimedAt = ray.origin + ray.direction * DragCasterDistance;
    // A mouse or a finger sets the position of `dragObject`. A hand carries it along, so that only its distance from
    // the eyes is adjusted.
    if (pointer->isOnScreen) dragObject->setPosition(aimedAt - grasp);
    Vector3 ahead = normalized(dragObject->position() - from);
    if (!pointer->isOnScreen) dragObject->setPosition(from + project(aimedAt - from, ahead));
    dragObject->setForward(ahead);
    float pitch = pitchOf(ahead);
    if (flattened(ahead) == Vector3(0) || pitch > float(uprotate) || pitch < float(downrotate) || !panel() || !UIRoot)
        return;

    // Shifts the panel by the handle's way to `dragObject`. With the handle at x = 1, `dragObject`
    // at 1.5 and the panel at 0, the target is 0.5.
    Vector3 target = dragObject->position() - object().position() + DragRoot->position();
    if (SceneObject* head = this->head())
        target = head->position() + clampLength(target - head->position(), maxDistance);
    // Has to come before the target is stored, because `stopMovement` overwrites
    // `dragSmoothPosition` with the current position.
    if (!movesPanel) takeOverPanel();
    // In the space of `UIRoot`, so the target stays valid when the root moves.
    dragSmoothPosition = UIRoot->toLocal(target);
}

void UIMove::takeOverPanel() {
    world().each<UIMove>([&](UIMove& other) {
        if (other.DragRoot == DragRoot) other.movesPanel = &other == this;
    });
    stopMovement();
}

// Makes the panel stay at its current position.
void UIMove::stopMovement() {
    dragSmoothPositionList.clear();
    if (DragRoot) dragSmoothPosition = DragRoot->localPosition();
}

void UIMove::onFrame() {
    if (!movesPanel || !DragRoot || !UIRoot) return;
    auto& places = dragSmoothPositionList;
    // Once the list is full, each frame replaces one entry. With a size of 5, a target that jumps
    // from 0 to 6 moves the panel by 1 in each of six frames.
    if (!places.empty() && int(places.size()) > smoothGroupSize) places.erase(places.begin());
    places.push_back(dragSmoothPosition);
    DragRoot->setLocalPosition(std::accumulate(places.begin(), places.end(), Vector3(0)) / float(places.size()));
    if (SceneObject* head = this->head()) DragRoot->setForward(DragRoot->position() - head->position());
}

void UIMove::SetCurDir() { start(recenter()); }

Routine UIMove::recenter() {
    co_await nextFrame();
    SceneObject* moved = panel();
    SceneObject* from = head();
    if (!moved || !from) co_return;
    Vector3 away = moved->position() - from->position();
    // Turns the panel's direction to where the head looks but keeps its slope. For a level gaze, a
    // panel 4 m away and 3 m lower ends up 0.8 m ahead and 0.6 m lower at a `defaultDistance` of
    // 1.
    Vector3 ahead = normalized(flattened(from->forward()) * length(Vector2(away.x, away.z)) + Vector3(0, away.y, 0));
    moved->setForward(ahead);
    moved->setPosition(from->position() + ahead * defaultDistance);
    // Without this, the handle that moves the panel would pull it back to its old targets in its
    // next `onFrame`.
    world().each<UIMove>([&](UIMove& other) {
        if (other.DragRoot == DragRoot) other.stopMovement();
    });
}

DESCRIBE(UIMove, DragHandle) {
    FIELDS(DragRoot, UIRoot, smoothGroupSize, defaultDistance, maxDistance, objectStateManager);
    METHODS(SetCurDir);
}
