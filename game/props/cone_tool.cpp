/*
 * Runs the shared frame loop of a trigger-operated cone tool. Grab events set `grabing`, and while
 * it is true each frame rebuilds the list of detected props, moves the trigger with the finger
 * and, if spraying, applies the effect. Derived classes supply detection, effect and trigger
 * movement, using `near` and `addWanted` as helpers.
 */
#include "game/props/cone_tool.h"

#include "engine/scene/lists.h"
#include "game/controls/input_bridge.h"
#include "game/grab/grabber.h"

#include <algorithm>

using namespace engine;
using Hestan::ControllerHand;

void ConeTool::onStart() {
    grabbable = object().get<Hestan::Grabbable>();
    if (grabbable) {
        grabbable->OnGrabEvent.add(*this, &ConeTool::take);
        grabbable->OnReleaseEvent.add(*this, &ConeTool::letGo);
        grabing = grabbable->BeingHeld; // scripts can create the tool directly in a hand
    }
    effect = object().child("effect");
    if (detectionLayers.empty()) return;
    // Layers 3 and 8 give 8 + 256 = 264. Unknown names are skipped; if all are unknown, the mask
    // is 0 and matches no layer.
    layerValue = 0;
    for (const std::string& name : detectionLayers)
        if (int layer = Layers::number(name); layer >= 0) layerValue |= 1u << layer;
}

// Looked up each time, because a tool held with both hands can change hands without being released.
int ConeTool::handside() const {
    Hestan::Grabber* by = grabing && grabbable ? grabbable->GetPrimaryGrabber() : nullptr;
    return !by ? 0 : by->HandSide == ControllerHand::Right ? 1 : 2;
}

void ConeTool::letGo() {
    spray(false);
    if (std::exchange(grabing, false)) moveTrigger(0);
    isPulled = false;
}

void ConeTool::spray(bool on) {
    // An inactive tool can't start spraying, but can still be stopped.
    on &= isActive();
    if (on == useing) return;
    useing = on;
    if (on) {
        noise.play(object());
    } else {
        moveTrigger(0);
        noise.end();
    }
    if (effect) effect->setActive(on);
}

void ConeTool::onFrame() {
    if (!grabing) return;
    detectionItems.clear();
    // `near` dereferences `vertex`, so detection depends on this check.
    if (vertex) detect();
    if (useing) noise.play(object());
    if (world().clock.frameTime <= 0) return; // while the game is paused, the trigger operates a menu
    followFinger();
    if (useing) affect();
}

void ConeTool::followFinger() {
    Hestan::InputBridge& input = Hestan::InputBridge::Instance();
    int side = handside();
    float value = side == 1 ? input.RightTrigger : side == 2 ? input.LeftTrigger : 0;
    if (value <= 0) {
        // Resets the trigger once at the end of a pull, not in each idle frame.
        if (std::exchange(isPulled, false)) moveTrigger(0);
        return;
    }
    isPulled = true;
    moveTrigger(value);
    float strength = maxValue * clamp01(value);
    input.VibrateController(strength, strength, 0.1f, side == 1 ? ControllerHand::Right : ControllerHand::Left);
}

std::vector<Ref<Collider>> ConeTool::near() const {
    std::vector<Ref<Collider>> found(256);
    size_t count;
    // A full buffer may mean that results were cut off, so the search repeats with twice the room:
    // 256, then 512.
    while ((count = physics().overlapSphere(vertex->position(), fovRange, found, layerValue)) == found.size())
        found.resize(2 * count);
    found.resize(count);
    return found;
}

void ConeTool::addWanted(PropItem& prop) {
    bool isWanted = std::find(detectionTypes.begin(), detectionTypes.end(), prop.propType) != detectionTypes.end();
    // A prop with several colliders is listed once.
    if (isWanted) addOnce(detectionItems, &prop);
}

std::vector<Vector3> ConeTool::GetCircularConePoints() const {
    std::vector<Vector3> points;
    float endRadius = fovRange * std::tan(fovAngle / 2 * toRadians);
    for (int i = 0; i <= resolution; ++i) {
        // Golden-ratio turns with a square-root radius spread the points evenly over the disc.
        // With 30 degrees, range 1 and resolution 30, point 0 lies in the centre and point 30 at
        // tan(15°) = 0.268 from it. Resolution 0 gives just the centre and avoids a division by
        // zero.
        float around = float(i) * 2 * pi / 1.618034f,
              out = resolution ? endRadius * std::sqrt(float(i) / float(resolution)) : 0;
        Vector3 point(std::cos(around) * out, std::sin(around) * out, fovRange);
        points.push_back(vertex ? vertex->rotation() * point : point);
    }
    return points;
}

DESCRIBE(ConeTool, Component) {
    FIELDS(vertex, fovAngle, fovRange, resolution, detectionTypes, detectionLayers, triggerTransform, maxValue,
           drawGizmos, detectionItems);
    property<&Self::isHeld>("grabing");
    property<&Self::isSpraying>("useing");
    PROPERTIES(handside);
    METHODS(GetCircularConePoints);
}
