#pragma once

#include "game/grab/near_ring.h"
#include "game/grab/snap_zone.h"

// Runs the frame's work of all snap zones and marks on the patient.
class NpcUpdateHelper : public Hestan::SnapZoneUpdater, public NearRingUpdater {
public:
    bool isEnabled = true;

    void RegisterSnapZone(Hestan::SnapZone* zone) override;
    void UnregisterSnapZone(Hestan::SnapZone* zone) override { std::erase(zones, zone); }
    void RegisterNearRingHelper(NearRing* ring) override;
    void UnregisterNearRingHelper(NearRing* ring) override { std::erase(rings, ring); }

    void onFrame() override;

private:
    DESCRIBED;
    std::vector<engine::Ref<Hestan::SnapZone>> zones;
    std::vector<engine::Ref<NearRing>> rings;
};
