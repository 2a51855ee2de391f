#pragma once

#include "engine/scene/routine.h"
#include "game/mechanisms/player_hands.h"
#include "game/render/outline.h"

#include <set>

namespace Hestan {

// Highlights an item while a hand is near it. Subclasses define the highlight.
class HighlightListener : public GrabbableEvents {
public:
    bool HighlightOnGrabbable = true, HighlightOnRemoteGrabbable = true;

    virtual void HighlightItem() = 0;
    virtual void UnhighlightItem() = 0;

    using GrabbableEvents::OnBecomesClosestGrabbable;
    using GrabbableEvents::OnBecomesClosestRemoteGrabbable;
    using GrabbableEvents::OnNoLongerClosestGrabbable;
    using GrabbableEvents::OnNoLongerClosestRemoteGrabbable;
    void OnGrab(Grabber*) override;
    void OnBecomesClosestGrabbable(ControllerHand hand) override;
    void OnNoLongerClosestGrabbable(ControllerHand hand) override;
    void OnBecomesClosestRemoteGrabbable(ControllerHand hand) override;
    void OnNoLongerClosestRemoteGrabbable(ControllerHand hand) override;

private:
    enum class Reach { Near, Remote };
    void becomeCandidate(Reach reach, ControllerHand hand);
    void endCandidacy(Reach reach, ControllerHand hand);
    std::set<std::pair<Reach, ControllerHand>> candidateFor; // hands; the highlight ends with the last one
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
    engine::Ref<engine::Renderer> Renderer; // when null, the first one at or below the object

    void HighlightItem() override;
    void UnhighlightItem() override;
    void onStart() override;
};

// A component that can suppress the outline of its object, for example of a needle that sticks in the patient.
class OutlineVeto : public engine::Component {
public:
    virtual bool IsShowOutline() const = 0;
};

// Outlines an item while a hand could grab it or take it out of its snap zone. With `controlledByClamp`, outlines it
// while the tweezers' ray hits it instead.
class GrabbableHighlightHelper : public engine::Component, public HandLookup {
public:
    bool controlledByClamp = false; // true: only the tweezers' ray shows the outline
    engine::Ref<Grabbable> grabbable, grabbableParent;
    engine::Ref<Outline> outline;
    engine::Ref<OutlineVeto> punctureController;
    engine::Ref<SnapZone> snapZone; // snap zone that holds the item, or null
    bool bShowOutline = true;
    float highlightDuration = 0; // seconds that the outline stays after the ray's last hit

    void AssignCamera() { lookForCamera(world()); }
    void AssignGrabbers() { lookForHands(world()); }
    void ClampRaycasterLight(); // called in each frame in which the tweezers' ray hits the item

    void onStart() override;
    void onFrame() override;
    void onTreeChange() override;
    void onDisable() override;

private:
    bool shouldShow();
    bool canLeaveSnapZone();
    bool canBeGrabbed();
    engine::Routine fadeAfterRay();
};

}
