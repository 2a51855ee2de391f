#pragma once

#include "engine/scene/component.h"

namespace Hestan {

// Destroys its object when the game runs, for objects that only scene editors should see.
class DestroyIfPlayMode : public engine::Component {
public:
    void onStart() override;
};

}
