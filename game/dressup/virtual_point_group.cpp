/*
 * Fills a map from names to scene objects and looks up attachment points in it. On creation the
 * map is filled either from the stored pairs or by a search through the object's hierarchy. Both
 * ways go through addPoint, which keeps the first object of a name.
 */
#include "game/dressup/virtual_point_group.h"

#include "engine/core/log.h"

using namespace engine;

namespace Vestiary {

bool VirtualPointGroup::addPoint(const std::string& name, Ref<SceneObject> transform) {
    if (virtualPoints.emplace(name, transform).second) return true;
    logWarning("VirtualPointGroup: {0} already exists, skipping", name);
    return false;
}

void VirtualPointGroup::onCreate() {
    if (RemapOnStart) return RemapVirtualPoint();
    for (auto& pair : virtualPointPairs) addPoint(pair.name, pair.transform);
}

void VirtualPointGroup::RemapVirtualPoint() {
    virtualPoints.clear();
    object().visit([this](SceneObject& at) {
        // addPoint comes last, so inactive objects never reserve a name, and a duplicate is left
        // out of the pairs too.
        if (at.isActive() && at.name().ends_with("virtual") && addPoint(at.name(), at))
            virtualPointPairs.push_back({at.name(), at});
    });
}

SceneObject* VirtualPointGroup::FindVirtualPoint(const std::string& name) const {
    auto found = virtualPoints.find(name);
    return found == virtualPoints.end() ? nullptr : found->second.get();
}

}

DESCRIBE(Vestiary::VirtualPointPair, Record) { FIELDS(name, transform); }

DESCRIBE(Vestiary::VirtualPointGroup, Component) {
    FIELDS(RemapOnStart, virtualPointPairs);
    field<&Self::virtualPoints>("virtualPoints").isStored = false; // filled from virtualPointPairs
    METHODS(RemapVirtualPoint, FindVirtualPoint);
}
