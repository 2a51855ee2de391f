#include "game/patient/npc_update_helper.h"

#include <algorithm>

using namespace engine;

template <class T> static void addOnce(std::vector<Ref<T>>& list, T* one) {
    if (one && std::find(list.begin(), list.end(), one) == list.end()) list.push_back(one);
}
void NpcUpdateHelper::RegisterSnapZone(Hestan::SnapZone* zone) { addOnce(zones, zone); }
void NpcUpdateHelper::RegisterNearRingHelper(NearRing* ring) { addOnce(rings, ring); }

void NpcUpdateHelper::onFrame() {
    if (!isEnabled) return;
    const Clock& clock = world().clock;
    auto update = [&](auto list) { // a copy: a zone may leave meanwhile
        for (auto& one : list)
            if (one) guarded("an update of " + one->object().name(), [&] { one->DoUpdate(clock.frameTime, clock.unscaledFrameTime); });
    };
    update(zones);
    update(rings);
}

DESCRIBE(NpcUpdateHelper, Hestan::SnapZoneUpdater) {
    field<&Self::isEnabled>("isEnabled");
    method<&Self::RegisterSnapZone>("RegisterSnapZone");
    method<&Self::UnregisterSnapZone>("UnregisterSnapZone");
}
