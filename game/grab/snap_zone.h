#pragma once

#include "engine/audio/clip.h"
#include "engine/physics/body.h"
#include "game/grab/grabbable_events.h"
#include "game/grab/prop_item.h"

namespace Hestan {

class GrabbablesInTrigger;

// Updates all of the patient's snap zones.
class SnapZoneUpdater : public engine::Component {
public:
    virtual void RegisterSnapZone(SnapZone* zone) = 0;
    virtual void UnregisterSnapZone(SnapZone* zone) = 0;
};

struct SnapZoneOffsetData {
    std::string SnapZoneName; // name of the zone's object
    engine::Vector3 PositionOffset{0}, RotationOffset{0};
};

// On an item: its position and rotation in snap zones, with exceptions for individual zones.
class SnapZoneOffset : public engine::Component {
public:
    engine::Vector3 LocalPositionOffset{0}, LocalRotationOffset{0};
    std::vector<SnapZoneOffsetData> SnapZoneOffsets;
    void Replace();   // moves the item to the offset for its current parent
    void AddOffset(); // stores the current pose as the offset for the current parent
    engine::Pose offsetFor(const std::string& zone) const;
};

// On an item: its scale in a snap zone, and outside.
class SnapZoneScale : public engine::Component {
public:
    float Scale = 1;
    engine::Vector3 originscale{1};
    void OnSnapZoneExit() { object().setLocalScale(originscale); }
    void OnGrabbablePullOff(Grabbable*) { OnSnapZoneExit(); }
    void onCreate() override { originscale = object().localScale(); }
    void onStart() override;
};

class SnapZoneCoolDown : public engine::Component {
public:
    float CoolDownTime = 2; // seconds between two snaps
    double LastSnapTime = -1000;
};

// A socket that holds one item: a stand, a place on a tool, a finger.
class SnapZone : public engine::Component {
public:
    engine::Ref<Grabbable> HeldItem, StartingItem;
    bool CanDropItem = true; // false: the zone takes its item back as soon as no hand holds it
    bool CanSwapItem = true; // unused, kept for existing content
    bool CanRemoveItem = true;
    float ScaleItem = 1, targetScale = 1;
    bool DisableColliders = true;
    std::vector<engine::Ref<engine::Collider>> disabledColliders;
    bool DisableGrabbable = true, DuplicateItemOnGrab = false;
    float MaxDropTime = 0.1f;                  // seconds in which a dropped item can still snap
    float MinSnapZoneDistance = 3.4028235e38f; // metres within which a released item snaps; a maximum despite its name
    double LastSnapTime = 0;
    std::vector<std::string> OnlyAllowNames, ExcludeTransformNames;
    engine::Callback<bool(Grabbable*)> CheckCanSnap; // returns false to reject an item
    engine::Keep<engine::AudioClip> SoundOnSnap, SoundOnUnsnap;
    GrabbableEvent OnSnapEvent;
    engine::Event<> SnappedEvent;
    GrabbableEvent OnDetachEvent;
    engine::Ref<SnapZoneUpdater> UpdateHelper;
    float UpdateInterval = 0.1f;
    engine::Ref<Grabbable> ClosestGrabbable;
    float snapSpeed = 2; // metres per second at which a rope's end moves into the zone

    engine::SceneObject& SnapRefTransform();
    void DoUpdate(float deltaTime, float unscaledDeltaTime);
    virtual void GrabGrabbable(Grabbable* grab, bool sendevent);
    virtual void GrabEquipped(Grabber* grabber);
    void GrabEquippedByPunch();
    virtual bool CanBeRemoved();
    virtual Grabbable* ReleaseAll(); // returns the released item; null if a listener has snapped it again

    void onStart() override;
    void onFrame() override;
    void onStep() override;
    void onDestroy() override;

private:
    DESCRIBED;
    Grabbable* getClosestGrabbable();
    bool accepts(Grabbable& item) const;
    bool wasJustDropped(const Grabbable& item) const;
    void place(Grabbable& item);
    void disableGrabbable(Grabbable& item);
    void disableCollider(Grabbable& item);
    void updateHeld();
    void handOver();
    void duplicate(Grabbable& item);
    void takeFromHands(Grabbable& item);
    void addNotifications(Grabbable& item, bool isIn);
    void sendNotifications();
    void playSound(const engine::Keep<engine::AudioClip>& clip);

    double lastUpdateTime = 0;
    engine::Ref<Grabbable> cachedClosestGrabbable, lastHeldItem, trackedItem, lastAutoSnapped;
    double lastAutoSnappedDrop = -1;
    engine::Ref<PropItem> cachedPropItem;
    engine::Ref<GrabbablesInTrigger> gZone;
    engine::Ref<engine::Body> heldItemRigid;
    bool heldItemWasKinematic = false;
    float journeyLength = 0;
    struct Notification {
        engine::Ref<GrabbableEvents> to;
        bool isIn;
    };
    // Pending notifications. The queue ensures that each listener is notified of entering and leaving in order, even if
    // another listener changes the zone during a notification.
    std::vector<Notification> notifications;
    engine::Ref<engine::SceneObject> snapRefTransform;
};

}
