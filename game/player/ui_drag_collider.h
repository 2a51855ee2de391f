#pragma once

#include "engine/physics/collider.h"
#include "engine/ui/pointer.h"

namespace Hestan {

// Trigger volume in front of a control that is dragged, such as a slider, which is the parent object. A fingertip
// inside drags the control, like a mouse that is held down where the player sees the fingertip.
class UIDragCollider : public engine::Component {
public:
    void onFrame() override;
    void onDisable() override { release(); }
    void onTriggerEnter(engine::Collider& collider) override;
    void onTriggerExit(engine::Collider& collider) override;

private:
    void point();
    void release();
    engine::Ref<engine::Collider> finger;
    engine::Keep<engine::PointerEvent> pointer; // null when no finger is inside
};

}
