#include "game/render/lod_group_recombine.h"

#include "engine/core/log.h"
#include "engine/graphics/companion.h"
#include "engine/graphics/pipeline.h"

using namespace engine;

namespace Varnholt::GamePlay {

using Renderers = std::vector<Ref<Renderer>>;

static bool showsNothing(const Renderer& renderer) {
    auto* skin = dynamic_cast<const SkinnedMeshRenderer*>(&renderer);
    return skin ? !skin->sharedMesh : renderer.sharedMaterials().empty();
}
// The k-th renderer of each part goes to the k-th list, and stays off until a level shows it.
static std::vector<Renderers> collect(const std::vector<LodGroup*>& groups, const LodGroup& whole) {
    std::vector<Renderers> lists(2);
    for (LodGroup* group : groups) {
        if (group == &whole) continue;
        size_t k = 0;
        for (Renderer* renderer : group->object().allInChildren<Renderer>(true)) {
            if (isCompanion(*renderer)) continue; // an outline follows what it belongs to
            size_t level = k++; // of an empty one too: those after it keep theirs
            renderer->setEnabled(false);
            if (showsNothing(*renderer)) continue;
            if (level >= lists.size()) lists.resize(level + 1);
            lists[level].push_back(renderer);
        }
        group->setEnabled(false);
    }
    return lists;
}

void LODGroupRecombine::Recombine() {
    std::vector<LodGroup*> groups = object().allInChildren<LodGroup>();
    if (groups.size() < 2) return;
    lODGroup = object().getOrAdd<LodGroup>();
    std::vector<Renderers> lists = collect(groups, *lODGroup);
    logInfo("renderers count:{0}", lists.size());

    size_t last = lists.size() - 1;
    while (last > 0 && lists[last].empty()) --last;
    size_t fine = std::min(size_t(std::max(Quality::current().level(), 0)), last);
    std::vector<LodLevel> levels{{Lod0TransitionHeight, lists[fine]}, {Lod1TransitionHeight, lists.size() > 3 ? lists[3] : Renderers()}};
    for (LodLevel& level : levels)
        for (auto& renderer : level.renderers) renderer->setEnabled(true);
    lODGroup->setLevels(std::move(levels));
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
