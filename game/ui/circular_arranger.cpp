/*
 * Keeps a circle of template instances: AddChildren stores the callback, matches the number of
 * children to the count and calls ArrangeChildren, which places each child and hands it to the
 * callback. The two Set methods only store values, which take effect at the next arrangement.
 */
#include "game/ui/circular_arranger.h"

#include "engine/scene/template.h"

#include <cmath>

using namespace engine;

std::vector<Ref<SceneObject>> CircularArranger::items() const {
    std::vector<Ref<SceneObject>> staying;
    // Children that are being destroyed can still be listed, and AddChildren would otherwise
    // arrange the ones it has just removed.
    for (SceneObject* child : object().children())
        if (!child->isBeingDestroyed()) staying.push_back(child);
    return staying;
}

void CircularArranger::ArrangeChildren() {
    HOTFIX(void, ArrangeChildren);
    // Taken out before the loop, so a callback that starts another arrangement isn't called again
    // by it.
    Fill fill = std::exchange(arrangeDelegate, {});
    int index = -1;
    for (auto& child : items()) {
        ++index;
        if (!child) continue; // the callback of another child has destroyed it
        child->setName("Child_" + std::to_string(index));
        // With the default values, child 3 is at -90 degrees, which is the position (0, 0, -5).
        float angle = (startAngle + (clockwise ? -1.0f : 1.0f) * float(index) * angleInterval) * toRadians;
        child->setLocalPosition({radius * std::cos(angle), 0, radius * std::sin(angle)});
        if (orientationMode == OrientationMode::FixedDirection) {
            child->setEulerAngles(fixedEulerAngles);
        } else if (Vector3 inwards = normalized(object().position() - child->position()); inwards != Vector3(0)) {
            // The forward axis points away from the centre. A child exactly at the centre has no
            // direction and keeps its rotation.
            child->setRotation(lookRotation(-inwards, object().up()));
        }
        fill(child, index);
    }
}

void CircularArranger::AddChildren(int count, Fill callback) {
    HOTFIX(void, AddChildren, count, callback);
    arrangeDelegate = std::move(callback);
    auto present = items();
    // Removes from the end, so the first children stay and are filled again; a negative count
    // removes all.
    for (size_t i = present.size(); i > size_t(std::max(count, 0)); --i) present[i - 1]->destroy();
    if (int(present.size()) < count) {
        // The template has to be set only when children are missing.
        Keep<Template> source = Template::of(*itemTemplate);
        for (int i = int(present.size()); i < count; ++i) source->instantiate(world(), &object());
    }
    ArrangeChildren();
}

void CircularArranger::SetArrangeParams(float radius, float angleInterval, bool clockwise, float startAngle) {
    HOTFIX(void, SetArrangeParams, radius, angleInterval, clockwise, startAngle);
    this->radius = radius;
    this->angleInterval = angleInterval;
    this->clockwise = clockwise;
    this->startAngle = startAngle;
}

void CircularArranger::SetOrientationParams(OrientationMode mode, Vector3 fixedEulerAngles) {
    HOTFIX(void, SetOrientationParams, mode, fixedEulerAngles);
    orientationMode = mode;
    this->fixedEulerAngles = fixedEulerAngles;
}

DESCRIBE_ENUM(CircularArranger::OrientationMode, FaceCenter, FixedDirection);
DESCRIBE(CircularArranger, engine::Component) {
    FIELDS(itemTemplate, radius, angleInterval, clockwise, startAngle, orientationMode, fixedEulerAngles);
    METHODS(ArrangeChildren);
    method<&Self::AddChildren>("AddChildren").defaults(nullptr);
    METHODS(SetArrangeParams, SetOrientationParams);
}
