/*
 * Declares a component that trigger callbacks feed and that a frame update narrows down to one
 * closest item. Other code can read the results as fields, run the same filters on a map of its
 * own, or add and remove entries directly. The virtual methods let a derived class change how
 * entries are added, removed and judged.
 */
#pragma once

#include "engine/physics/collider.h"
#include "game/grab/grabbable_events.h"

namespace Hestan {

// Tracks the grabbables in the trigger of a hand or a snap zone, and finds the closest one that can be grabbed.
class GrabbablesInTrigger : public engine::Component {
public:
    using Map = std::unordered_map<engine::Ref<engine::Collider>, engine::Ref<Grabbable>,
                                   engine::SameObject<engine::Collider>, engine::SameObject<engine::Collider>>;

    // When set, touched objects without a `PropItem` are ignored on entering.
    bool RejectNonePropItem = false;
    float nearbyGrabbableDistance = 0.5f; // metres; items up to twice as far away count as in reach
    // Keyed by collider, so an item with two colliders has two entries and stays listed when just
    // one of them leaves.
    Map NearbyGrabbables, ValidGrabbables, ValidRemoteGrabbables;
    // Null while the hand holds something, and without a hand.
    engine::Ref<Grabbable> ClosestGrabbable;
    // Unused, kept for existing content.
    bool FireGrabbableEvents = true, RaycastRemoteGrabbables = false, RemoteGrabbablesMustBeVisible = false;
    uint32_t RemoteCollisionLayers = 1; // unused, kept for existing content
    bool DebugGrabbables = false;
    std::vector<engine::Ref<engine::SceneObject>> debugNearbyGrabbables, debugValidGrabbables,
        debugValidRemoteGrabbables;
    engine::Ref<engine::Component> remoteGrabber;

    Grabbable* ClosestRemoteGrabbable() const { return closestRemoteGrabbable; }
    void setClosestRemoteGrabbable(Grabbable* item) { closestRemoteGrabbable = item; }

    // Not const, because it drops unfit entries from the maps above.
    virtual Grabbable* GetClosestGrabbable(const Map& grabbables, bool remoteOnly, bool raycastCheck);
    virtual bool isValidGrabbable(engine::Collider* col, Grabbable* grab);
    // The returned reference shows the result of the latest call; copy the map to keep it.
    virtual const Map& SanitizeGrabbables(const Map& grabs);
    const Map& GetValidGrabbables(const Map& grabs);
    virtual void AddNearbyGrabbable(engine::Collider* col, Grabbable* grabObject);
    virtual void RemoveNearbyGrabbable(engine::Collider* col, Grabbable* grabObject);
    virtual void RemoveNearbyGrabbable(Grabbable* grabObject);
    virtual void AddValidRemoteGrabbable(engine::Collider* col, Grabbable* grabObject);
    virtual void RemoveValidRemoteGrabbable(engine::Collider* col, Grabbable* grabObject);

    void onStart() override;
    void onFrame() override;
    void onTriggerEnter(engine::Collider& collider) override;
    void onTriggerExit(engine::Collider& collider) override;

private:
    DESCRIBED;
    bool isUsable(const engine::Ref<engine::Collider>& col, const engine::Ref<Grabbable>& grab) const;
    bool isCandidate(Grabbable& grab);
    float distanceTo(const Grabbable& grab) const;
    void prune();
    void findClosest();
    void findClosestRemote();
    void showDebugLists();

    engine::Ref<Grabbable> closestRemoteGrabbable;
    // Looked up in `onStart`. Null means that there is no hand, which turns off the choice of a
    // closest item and the break distance in `prune`.
    engine::Ref<Grabber> grabber;
    Map filtered, valid;
    // Sets the pace of both the updates and the rarer distance check, so changing how it counts
    // affects both.
    int frameCounter = 0;
};

}
