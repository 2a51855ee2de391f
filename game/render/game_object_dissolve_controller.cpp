/*
 * Drives a dissolve effect on the materials below the targets. Collecting gives renderers their
 * own copies where needed and remembers each replacement in a slot. Tweens change only the numbers
 * in this component; the hook before rendering then writes them into all collected materials.
 * Disabling turns the shader feature off, and destruction puts an original back where its copy is
 * otherwise unchanged and unshared.
 */
#include "game/render/game_object_dissolve_controller.h"

#include "engine/graphics/companion.h"
#include "engine/scene/lists.h"

using namespace engine;

static const Property useDissolve("_UseDissolve"), reverse("_DissolveReverce"), kind("_DissolveType"),
    noise("_DissolveTexture"), noiseTiling("_DissolveTexture_ST"), edgeColor("_DissolveColor"),
    height("_DissolveHeight"), edgeWidth("_DissolveLerpDistance"), increment("_DissolveVertexColorIncrement"),
    power("_DissolveVertexPower");

static void setSwitches(Material& material, bool on) {
    material.setFloat(useDissolve, on);
    material.setKeyword("_USEDISSOLVE_ON", on);
    material.setKeyword("REQUIRES_WORLD_SPACE_POS_INTERPOLATOR", on);
}

void GameObjectDissolveController::onEnable() {
    auto& all = *allControllers;
    // Searches for the component rather than its index, because onDisable removes the entry but
    // leaves the old number in dissolveIndex. Enabling again therefore registers under a new key.
    if (std::none_of(all.begin(), all.end(), [&](auto& entry) { return entry.second == this; })) {
        dissolveIndex = (*currentDissolveIndex)++;
        all[dissolveIndex] = this;
    }
    if (targets.empty()) targets.push_back(object());
    if (initOnEnable) CollectMaterials();
}

void GameObjectDissolveController::CollectMaterials() {
    // Without targets the materials collected earlier stay in use.
    if (!targets.empty()) {
        materials.clear();
        // Slots with a living renderer must survive a new collection, as they hold the originals
        // that onDestroy restores.
        std::erase_if(slots, [](const Slot& slot) { return !slot.renderer; });
        for (auto& target : targets)
            if (target)
                for (Renderer* renderer : target->allInChildren<Renderer>(true)) collect(*renderer);
    }
    StartDissolve();
    hasCollectMaterial = true;
    writeProperties(); // otherwise the first frame would show the values of the last dissolve
}
void GameObjectDissolveController::collect(Renderer& renderer) {
    bool isMesh = dynamic_cast<MeshRenderer*>(&renderer) || dynamic_cast<SkinnedMeshRenderer*>(&renderer);
    if (!isMesh || isCompanion(renderer)) return; // an outline does not dissolve
    for (int i = 0; i < int(renderer.sharedMaterials().size()); ++i) {
        Keep<Material> present = renderer.sharedMaterial(i);
        if (!present) continue;
        // A copy from an earlier collection is recognised here and used again. Otherwise each call
        // would copy the copy and record it as an original.
        bool isKnown = std::any_of(slots.begin(), slots.end(), [&](const Slot& slot) { return slot.copy == present; });
        Keep<Material> own = isKnown ? present : Keep<Material>(renderer.material(i));
        // The renderer may hand back the present material itself; createMaterial then forces a
        // copy, which has to be assigned to the renderer by hand.
        if (createMaterial && own == present && !isKnown) {
            own = present->copy();
            renderer.setSharedMaterial(own, i);
        }
        // A slot is recorded only if the material was replaced, since there is nothing to restore
        // otherwise.
        if (own != present) slots.push_back({renderer, i, present, own});
        // Several renderers can share a material, which is listed once so that it is written once
        // per frame.
        addOnce(materials, own);
    }
}

void GameObjectDissolveController::StartDissolve() {
    for (auto& material : materials) {
        // Materials whose shader lacks the dissolve switch are left untouched.
        if (!material || !material->has(useDissolve)) continue;
        setSwitches(*material, true);
        if (material->has(reverse)) {
            material->setFloat(reverse, dissolveReverce);
            material->setKeyword("_DISSOLVEREVERCE_ON", dissolveReverce);
        }
        if (!material->has(kind)) continue;
        material->setFloat(kind, float(type));
        // Both keywords are written, so that a change of type also clears the one set before.
        material->setKeyword("_DISSOLVETYPE_VERTEX", type == DissolveType::Vertex);
        material->setKeyword("_DISSOLVETYPE_VERTICLE", type == DissolveType::Verticle);
    }
}

void GameObjectDissolveController::writeProperties() {
    for (auto& material : materials) {
        if (!material) continue;
        material->setTexture(noise, noiseTexture2D);
        material->setVector(noiseTiling, dissolveST);
        material->setColor(edgeColor, dissolveColor);
        material->setFloat(height, currentHeight);
        material->setFloat(edgeWidth, dissolveLerpDistance);
        material->setFloat(increment, currentColorIncrement);
        material->setFloat(power, dissolveVertexPower);
    }
    if (visualEffect) visualEffect->values["Particle Edge"] = currrentVFXParticleEdge;
}
void GameObjectDissolveController::onBeforeRender() { // each frame shows the latest values
    if (hasCollectMaterial) writeProperties();
}

// The collected materials are kept. With initOnEnable false, enabling again leaves the effect off
// until StartDissolve or CollectMaterials is called.
void GameObjectDissolveController::onDisable() {
    allControllers->erase(dissolveIndex);
    for (auto& material : materials)
        if (material && material->has(useDissolve)) setSwitches(*material, false);
}

// --- clean-up: an original material is restored if its copy differs only in dissolve properties and has no other user

static bool belongsToDissolve(const std::string& name) {
    // Serves for keywords and properties alike, hence the two spellings: _USEDISSOLVE_ON matches
    // the first and _DissolveHeight the second.
    return name.find("DISSOLVE") != std::string::npos || name.find("Dissolve") != std::string::npos ||
           name == "REQUIRES_WORLD_SPACE_POS_INTERPOLATOR";
}
static bool looksLike(const Material& copy, const Material& original) {
    auto rest = [](const std::set<std::string>& all) {
        std::set<std::string> some;
        for (auto& keyword : all)
            if (!belongsToDissolve(keyword)) some.insert(keyword);
        return some;
    };
    if (copy.shader() != original.shader() || copy.renderQueue() != original.renderQueue() ||
        rest(copy.keywords()) != rest(original.keywords()))
        return false;
    // An entry passes if it belongs to the dissolve effect or if the other block holds the same
    // property with equal contents.
    auto has = [](const PropertyBlock& values, const PropertyBlock::Entry& entry) {
        auto found = values.find(entry.property);
        return belongsToDissolve(entry.property.name()) ||
               (found && found->kind == entry.kind && found->value == entry.value && found->asset == entry.asset &&
                found->values == entry.values);
    };
    // Compared in both directions, because either material may have a value that the other lacks.
    return std::all_of(copy.values.all().begin(), copy.values.all().end(),
                       [&](auto& entry) { return has(original.values, entry); }) &&
           std::all_of(original.values.all().begin(), original.values.all().end(),
                       [&](auto& entry) { return has(copy.values, entry); });
}
void GameObjectDissolveController::onDestroy() {
    // This has to come before the loop: the list also owns the copies and would raise the owner
    // counts checked below above 2.
    materials.clear();
    for (Slot& slot : slots) {
        // If something else has since been put into the renderer's slot, that assignment is
        // respected.
        if (!slot.renderer || !slot.copy || !slot.original || slot.renderer->sharedMaterial(slot.index) != slot.copy)
            continue;
        // This component and the renderer own the copy; a higher count means other users.
        const Life& life = *slot.copy->life();
        bool isDissolved = slot.original->getFloat(useDissolve) != 0; // this material would hide the object again
        if (!isDissolved && life.owners <= 2 && life.references <= 2 && looksLike(*slot.copy, *slot.original))
            slot.renderer->setSharedMaterial(slot.original, slot.index);
    }
    slots.clear();
}

// --- animation

void GameObjectDissolveController::ShowSelf(float value, float time, std::function<void()> action) {
    // With a delay, a tween that is already running goes on until the delay has passed; without
    // one, it is replaced within this call.
    if (showDelay != 0) start(animateLater(value, time, std::move(action)));
    else animate(value, time, std::move(action));
}
Routine GameObjectDissolveController::animateLater(float value, float time, std::function<void()> action) {
    co_await seconds(showDelay);
    animate(value, time, std::move(action));
}
void GameObjectDissolveController::animate(float value, float time, std::function<void()> action) {
    // Two tweens must not write the same number at once.
    if (currentTween) currentTween->kill();
    // The field is chosen when the tween starts, so a later change of type does not redirect it.
    float& moved = type == DissolveType::Vertex ? currentColorIncrement : currentHeight;
    currentTween = tweens::value([&moved] { return moved; }, [&moved](float now) { moved = now; }, value, time);
    // Heights move by an amount, colour increments to a value. From a height of 1000, a value of
    // -5 ends at 995; from an increment of -10, a value of 1 ends at 1.
    currentTween->relative = type == DissolveType::Verticle;
    currentTween->target = this;
    if (action) currentTween->onComplete.add(*this, std::move(action));
}
// Follows the rule of animate, so the height is shifted and the increment is set. A running tween
// is not stopped.
void GameObjectDissolveController::ShowSelfNow(float value) {
    if (type == DissolveType::Vertex) currentColorIncrement = value;
    else currentHeight += value;
}

void GameObjectDissolveController::ShowVFXEffect(float value, float time, std::function<void()> action) {
    // Without a visual effect nothing is animated and the action is not called.
    if (!visualEffect) return;
    if (vfxTween) vfxTween->kill();
    // Uses a tween of its own, so the particle edge can move while ShowSelf is still running. The
    // value is the end point, not an amount.
    vfxTween = tweens::value([this] { return currrentVFXParticleEdge; },
                             [this](float now) { currrentVFXParticleEdge = now; }, value, time);
    vfxTween->target = this;
    if (action) vfxTween->onComplete.add(*this, std::move(action));
}
void GameObjectDissolveController::SendVFXEvent(const std::string& eventName) {
    if (visualEffect) visualEffect->sendEvent(eventName);
}
void GameObjectDissolveController::SetMaterialMesh(SkinnedMeshRenderer* skin) {
    if (visualEffect && skin) visualEffect->surface = skin;
}

DESCRIBE_ENUM(GameObjectDissolveController::DissolveType, Verticle, Vertex);
DESCRIBE(GameObjectDissolveController, Component) {
    FIELDS(visualEffect);
    field<&Self::dissolveIndex>("dissolveIndex").isStored = false; // each copy gets its own value
    FIELDS(initOnEnable);
    // The list of materials is not stored either, so a loaded component has to collect its own
    // before the flag may be true.
    field<&Self::hasCollectMaterial>("hasCollectMaterial").isStored = false;
    FIELDS(createMaterial, showDelay, targets, type);
    field<&Self::type>("dissolveType"); // in content "type" names the class
    FIELDS(dissolveReverce, noiseTexture2D, dissolveColor, dissolveST, currentHeight, dissolveLerpDistance,
           dissolveVertexPower, currentColorIncrement, maxColorIncrement, currrentVFXParticleEdge, allControllers,
           currentDissolveIndex);
    method<&Self::ShowSelf>("ShowSelf").defaults(Value());
    METHODS(ShowSelfNow);
    method<&Self::ShowVFXEffect>("ShowVFXEffect").defaults(Value());
    METHODS(SendVFXEvent, SetMaterialMesh, CollectMaterials, StartDissolve);
}
