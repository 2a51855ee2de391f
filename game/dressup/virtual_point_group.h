#pragma once

#include "engine/scene/object.h"

namespace Vestiary {

struct VirtualPointPair {
    std::string name;
    engine::Ref<engine::SceneObject> transform;
};

// Attachment points for loose items: empty objects in the skeleton whose names end with "virtual".
class VirtualPointGroup : public engine::Component {
public:
    bool RemapOnStart = false; // searches the skeleton for the points instead of using virtualPointPairs
    std::vector<VirtualPointPair> virtualPointPairs;
    std::map<std::string, engine::Ref<engine::SceneObject>> virtualPoints;

    void RemapVirtualPoint();
    engine::SceneObject* FindVirtualPoint(const std::string& name) const;
    void onCreate() override;

private:
    bool addPoint(const std::string& name, engine::Ref<engine::SceneObject> transform);
};

}
