/*
 * Passes the scaled and unscaled frame time to each registered zone, then to each ring.
 */
#include "game/patient/npc_update_helper.h"

#include "engine/scene/lists.h"

using namespace engine;

void NpcUpdateHelper::RegisterSnapZone(Hestan::SnapZone* zone) {
    // A zone entered twice would be updated twice per frame.
    if (zone) addOnce(zones, zone);
}

void NpcUpdateHelper::RegisterNearRingHelper(NearRing* ring) {
    if (ring) addOnce(rings, ring);
}

void NpcUpdateHelper::onFrame() {
    if (!isEnabled) return;
    const Clock& clock = world().clock;
    auto update = [&](auto list) { // takes a copy, because a zone may unregister during its update
        for (auto& one : list)
            if (one)
                guarded("an update of " + one->object().name(),
                        [&] { one->DoUpdate(clock.frameTime, clock.unscaledFrameTime); });
    };
    update(zones);
    update(rings);
}

DESCRIBE(NpcUpdateHelper, Hestan::SnapZoneUpdater) {
    FIELDS(isEnabled);
    METHODS(RegisterSnapZone, UnregisterSnapZone);
}
