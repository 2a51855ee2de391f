/*
 * Keeps a label at an offset from its object, turned to the main camera, and hides its content
 * when the camera is too far away.
 */
#include "game/mechanisms/tooltip.h"

#include "engine/graphics/camera.h"

using namespace engine;

namespace Hestan {

void Tooltip::onStart() {
    lineTo = object().inChildren<LineToTransform>();
    childTransform = object().childAt(0);
    if (DrawLineTo && lineTo) lineTo->ConnectTo = DrawLineTo;
}

void Tooltip::UpdateTooltipPosition() {
    if (!lookAt) {
        if (Camera* camera = Camera::main()) lookAt = camera->object();
        if (!lookAt) return;
    } else {
        object().lookAt(lookAt->position());
    }
    object().setParent(DrawLineTo);
    object().setLocalPosition(TipOffset);
    if (UseWorldYAxis) {
        // Only x and z follow the object's rotation; the height is added in world space, so the
        // label stays above a tilted object.
        object().setLocalPosition({TipOffset.x, 0, TipOffset.z});
        object().setPosition(object().position() + Vector3(0, TipOffset.y, 0));
    }
    // Only the child is hidden, so this object can go on checking the distance.
    if (childTransform) childTransform->setActive(distance(object().position(), lookAt->position()) <= MaxViewDistance);
}

}

DESCRIBE(Hestan::Tooltip, Component) { FIELDS(TipOffset, UseWorldYAxis, MaxViewDistance, DrawLineTo); }
