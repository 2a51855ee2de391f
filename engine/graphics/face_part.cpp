/*
 * Gives a face part the expression of its face before rendering, by matching blend shapes by name.
 */
#include "engine/graphics/face_part.h"

namespace engine {

void FacePart::onBeforeRender() {
    auto* own = object().get<SkinnedMeshRenderer>();
    const Mesh *mine = own ? own->sharedMesh.get() : nullptr, *theirs = face ? face->sharedMesh.get() : nullptr;
    if (!mine || !theirs) return;
    // The two meshes may number their shapes differently, hence the search by name. Shapes that
    // the face lacks keep their weight.
    for (int i = 0; i < mine->blendShapeCount(); ++i)
        if (int there = theirs->blendShape(mine->blendShapes[size_t(i)].name); there >= 0)
            own->setBlendShapeWeight(i, face->blendShapeWeight(there));
}

}

DESCRIBE(engine::FacePart, engine::Component) { field<&Self::face>("face"); }
