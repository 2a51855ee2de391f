#pragma once

#include "engine/graphics/renderer.h"

namespace engine {

// On what moves with a face but is no part of its mesh, such as teeth: its blend shapes follow the face's of the same
// names.
class FacePart : public Component {
public:
    Ref<SkinnedMeshRenderer> face;
    void onBeforeRender() override;
};

}
