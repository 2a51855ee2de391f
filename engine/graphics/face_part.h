#pragma once

#include "engine/graphics/renderer.h"

namespace engine {

// For a part of the face with a mesh of its own, such as the teeth: gives its blend shapes the weights of the face's
// blend shapes with the same names.
class FacePart : public Component {
public:
    Ref<SkinnedMeshRenderer> face;
    void onBeforeRender() override;
};

}
