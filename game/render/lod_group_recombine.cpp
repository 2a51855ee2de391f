#include "game/render/lod_group_recombine.h"

#include "engine/core/log.h"
#include "engine/graphics/companion.h"
#include "engine/graphics/pipeline.h"

using namespace engine;

namespace Varnholt::GamePlay {

using Part = std::vector<Ref<Renderer>>; // finest first; a gap for each that has nothing to show, but never at the end

static bool showsNothing(const Renderer& renderer) {
    auto* skin = dynamic_cast<const SkinnedMeshRenderer*>(&renderer);
    return skin ? !skin->sharedMesh : renderer.sharedMaterials().empty();
}
// Everything of a part stays off until a level shows it.
static Part take(LodGroup& group) {
    Part part;
    for (Renderer* renderer : group.object().allInChildren<Renderer>(true)) {
        if (isCompanion(*renderer)) continue; // an outline follows what it belongs to
        renderer->setEnabled(false);
        part.push_back(showsNothing(*renderer) ? nullptr : renderer);
    }
    group.setEnabled(false);
    while (!part.empty() && !part.back()) part.pop_back();
    return part;
}
// A part that lacks this level shows the next coarser one, or its last: else it would be missing from the whole.
static LodLevel levelOf(const std::vector<Part>& parts, size_t index, float screenHeight) {
    LodLevel level{screenHeight, {}};
    for (const Part& part : parts) {
        if (part.empty()) continue;
        size_t at = std::min(index, part.size() - 1);
        while (!part[at]) ++at;
        part[at]->setEnabled(true);
        level.renderers.push_back(part[at]);
    }
    return level;
}

void LODGroupRecombine::Recombine() {
    std::vector<LodGroup*> groups = object().allInChildren<LodGroup>();
    if (groups.size() < 2) return;
    lODGroup = object().getOrAdd<LodGroup>();
    std::vector<Part> parts;
    size_t most = 2;
    for (LodGroup* group : groups)
        if (group != lODGroup) most = std::max(most, parts.emplace_back(take(*group)).size());
    logInfo("renderers count:{0}", most);

    constexpr size_t coarse = 3;
    size_t fine = size_t(std::max(Quality::current().level(), 0));
    lODGroup->setLevels({levelOf(parts, fine, Lod0TransitionHeight), levelOf(parts, coarse, Lod1TransitionHeight)});
    lODGroup->recalculateBounds();
}
void LODGroupRecombine::EnableLod(bool enable) {
    if (lODGroup) lODGroup->force(enable ? -1 : 1);
}

}

DESCRIBE(Varnholt::GamePlay::LODGroupRecombine, Component) {
    field<&Self::lODGroup>("lODGroup");
    field<&Self::Lod0TransitionHeight>("Lod0TransitionHeight");
    field<&Self::Lod1TransitionHeight>("Lod1TransitionHeight");
    field<&Self::Lod2TransitionHeight>("Lod2TransitionHeight");
    method<&Self::Recombine>("Recombine");
    method<&Self::EnableLod>("EnableLod");
}
