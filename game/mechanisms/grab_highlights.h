#pragma once

#include "engine/scene/routine.h"
#include "game/mechanisms/player_hands.h"
#include "game/render/outline.h"

namespace Hestan {

// Lights its thing up, or not, as hands come near it. What "lit" means is up to those below.
class HighlightListener : public GrabbableEvents {
public:
    bool HighlightOnGrabbable = true, HighlightOnRemoteGrabbable = true;

    virtual void HighlightItem() = 0;
    virtual void UnhighlightItem() = 0;

    using GrabbableEvents::OnBecomesClosestGrabbable;
    using GrabbableEvents::OnBecomesClosestRemoteGrabbable;
    using GrabbableEvents::OnNoLongerClosestGrabbable;
    using GrabbableEvents::OnNoLongerClosestRemoteGrabbable;
    void OnGrab(Grabber*) override { UnhighlightItem(); }
    void OnBecomesClosestGrabbable(ControllerHand) override;
    void OnNoLongerClosestGrabbable(ControllerHand) override;
    void OnBecomesClosestRemoteGrabbable(ControllerHand) override;
    void OnNoLongerClosestRemoteGrabbable(ControllerHand) override;
};

class GrabbableHighlight : public HighlightListener {
public:
    void HighlightItem() override { setOutline(true); }
    void UnhighlightItem() override { setOutline(false); }

private:
    void setOutline(bool shown);
};

class GrabbableHighlightMaterial : public HighlightListener {
public:
    std::vector<engine::Keep<engine::Material>> StandardMaterials, HighlightMaterials;
    engine::Ref<engine::Renderer> Renderer; // none: the first one at or below it

    void HighlightItem() override;
    void UnhighlightItem() override;
    void onStart() override;
};

// On the same object: says that it must not be lit up, as a needle that sticks in somebody.
class OutlineVeto : public engine::Component {
public:
    virtual bool IsShowOutline() const = 0;
};

// Sees for itself, in each frame, whether a hand could take its thing, also out of the socket in which it sits. Or
// shows what the tweezers' ray points at.
class GrabbableHighlightHelper : public engine::Component, public SeesHands {
public:
    bool controlledByClamp = false; // only the ray counts
    engine::Ref<Grabbable> grabbable, grabbableParent;
    engine::Ref<Outline> outline;
    engine::Ref<OutlineVeto> punctureController;
    engine::Ref<SnapZone> snapZone; // on the parent
    bool bShowOutline = true;
    float highlightDuration = 0; // seconds left after the ray's last hit

    void AssignCamera() { lookForCamera(world()); }
    void AssignGrabbers() { lookForHands(world()); }
    void ClampRaycasterLight(); // each frame in which the ray hits it

    void onStart() override;
    void onFrame() override;
    void onTreeChange() override;
    void onDisable() override;

private:
    bool isToBeShown();
    bool canLeaveSocket();
    bool canBeTaken();
    engine::Routine fadeAfterRay();
};

}
