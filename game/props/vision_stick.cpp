/*
 * Checks at intervals which boxes contain the tip of a held pointer and raises one event per box,
 * while grabbing and releasing only switch the checks and the tint.
 */
#include "game/props/vision_stick.h"

#include "engine/reflect/join.h"

using namespace engine;

void VisionStickController::onCreate() {
    renderer = object().inChildren<Renderer>();
    paint({1, 1, 1, 1});
}

void VisionStickController::paint(const Color& color) {
    if (Material* material = renderer ? renderer->sharedMaterial() : nullptr) material->setColor("_BaseColor", color);
}

void VisionStickController::OnGrab(Hestan::Grabber*) {
    IsStartCheck = true;
    paint({1, 1, 1, 1});
}

void VisionStickController::OnRelease() {
    IsStartCheck = false;
    paint({0.5f, 0.5f, 0.5f, 1});
}

void VisionStickController::onFrame() {
    // The interval is a minimum. With 0.15 s, a check at 2.00 s is followed by one on the first
    // frame after 2.15 s. Grabbing again doesn't reset the time.
    if (!IsStartCheck || !targetTransform || world().clock.time - lastCheckTime <= double(CheckInterval)) return;
    lastCheckTime = world().clock.time;
    std::vector<std::string> names; // collected first, because listeners may change the boxes
    for (auto& box : BoxBounds)
        if (box && box->IsInside(targetTransform->position())) names.push_back(box->object().name());
    // Each check raises at least one event, so listeners also learn that the tip has left the
    // boxes.
    if (names.empty()) names.emplace_back("empty");
    for (const std::string& name : names) OnCheckSuccess.raise(name);
}

static void registerEvent(VisionStickController& stick, Keep<Function> callback) {
    join(stick.OnCheckSuccess, callback);
}

static void unregisterEvent(VisionStickController& stick, Keep<Function> callback) {
    leave(stick.OnCheckSuccess, callback);
}
DESCRIBE(VisionStickController, Component) {
    FIELDS(BoxBounds, IsStartCheck, targetTransform, CheckInterval);
    EVENTS(OnCheckSuccess);
    extension<registerEvent>("RegisterCheckSuccessEvent");
    extension<unregisterEvent>("UnregisterCheckSuccessEvent");
    METHODS(OnGrab, OnRelease);
}
