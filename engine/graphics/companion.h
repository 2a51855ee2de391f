#pragma once

#include "engine/graphics/renderer.h"

namespace engine {

// A renderer that accompanies another one, such as an outline: it is drawn at the position of its `source`, and only
// while the source is visible. Code that walks through an object's renderers skips companions.
struct Companion {
    virtual ~Companion() = default;
    Ref<Renderer> source; // null: shown on its own
    bool isShown() const { return !source || (source->isActive() && source->hiddenInView == 0); }
};
inline bool isCompanion(const Renderer& renderer) { return dynamic_cast<const Companion*>(&renderer); }

class CompanionMesh : public MeshRenderer, public Companion {
public:
    Mesh* shownMesh(const Camera* camera = nullptr) override {
        return isShown() ? MeshRenderer::shownMesh(camera) : nullptr;
    }
    Matrix shownMatrix() override { return source ? source->shownMatrix() : MeshRenderer::shownMatrix(); }
};
class CompanionSkin : public SkinnedMeshRenderer, public Companion {
public:
    Mesh* shownMesh(const Camera* camera = nullptr) override;

private:
    uint32_t sourceVersion = 0, ownVersion = 0; // of the vertex lists at the last copy
};

}
