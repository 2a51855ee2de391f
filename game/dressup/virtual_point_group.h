#pragma once

#include "engine/scene/object.h"

namespace Vestiary {

struct VirtualPointPair {
    std::string name;
    engine::Ref<engine::SceneObject> transform;
};

// Where loose things are worn: empty objects in the skeleton whose names end with "virtual".
class VirtualPointGroup : public engine::Component {
public:
    bool RemapOnStart = false; // they are looked for, instead of being listed here
    std::vector<VirtualPointPair> virtualPointPairs;
    std::map<std::string, engine::Ref<engine::SceneObject>> virtualPoints;

    void RemapVirtualPoint();
    engine::SceneObject* FindVirtualPoint(const std::string& name) const;
    void onCreate() override;

private:
    bool enter(const std::string& name, engine::Ref<engine::SceneObject> transform);
};

}
