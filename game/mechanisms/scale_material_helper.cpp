/*
 * Once at start, sets the tiling and offset of the main texture on the object's material; without
 * a renderer or material it does nothing.
 */
#include "game/mechanisms/scale_material_helper.h"

#include "engine/graphics/renderer.h"

using namespace engine;

namespace Hestan {

void ScaleMaterialHelper::onStart() {
    auto* renderer = object().get<Renderer>();
    Material* material = renderer ? renderer->material() : nullptr;
    if (!material) return;
    // Shaders name their main texture differently, so `_MainTex` serves those without `_BaseMap`.
    const char* texture = material->has("_BaseMap") ? "_BaseMap" : "_MainTex";
    material->setTextureScale(texture, Tiling);
    material->setTextureOffset(texture, Offset);
}

}

DESCRIBE(Hestan::ScaleMaterialHelper, Component) { FIELDS(Tiling, Offset); }
