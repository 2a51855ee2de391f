#pragma once

#include "engine/graphics/renderer.h"

namespace engine {

// Moves a part of the face that has its own mesh, such as the teeth, together with the face: copies the weights of the
// face's blend shapes to its own blend shapes with the same names.
class FacePart : public Component {
public:
    Ref<SkinnedMeshRenderer> face;
    void onBeforeRender() override;
};

}
