/*
 * Holds the lists through which snap zones and rings get their frame updates, behind one interface
 * for each kind.
 */
#pragma once

#include "game/grab/near_ring.h"
#include "game/grab/snap_zone.h"

// Updates all snap zones and rings on the patient in each frame.
class NpcUpdateHelper : public Hestan::SnapZoneUpdater, public NearRingUpdater {
public:
    // False stops the updates, but registering and unregistering still work.
    bool isEnabled = true;

    void RegisterSnapZone(Hestan::SnapZone* zone) override;
    // May be called during `onFrame`, which walks a copy of the list.
    void UnregisterSnapZone(Hestan::SnapZone* zone) override { std::erase(zones, zone); }
    void RegisterNearRingHelper(NearRing* ring) override;
    void UnregisterNearRingHelper(NearRing* ring) override { std::erase(rings, ring); }

    void onFrame() override;

private:
    DESCRIBED;
    std::vector<engine::Ref<Hestan::SnapZone>> zones;
    std::vector<engine::Ref<NearRing>> rings;
};
