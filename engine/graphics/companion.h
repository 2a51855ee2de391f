#pragma once

#include "engine/graphics/renderer.h"

namespace engine {

// Drawn with another renderer, where that one is and only while it is shown: its outline, for one. Those who look
// through an object's renderers leave them out.
struct Companion {
    virtual ~Companion() = default;
    Ref<Renderer> source; // none: it stands for itself
    bool isShown() const { return !source || (source->isActive() && source->hiddenFrom == 0); }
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
    uint32_t sourceVersion = 0, ownVersion = 0; // of the vertices, when they were taken over
};

}
