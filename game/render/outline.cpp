/*
 * Draws outlines by giving each mesh at or below the object a companion object that renders an
 * outline mesh with a mask and a fill material. The companions are built when the outline is first
 * enabled, hidden when it is disabled, and destroyed with the component or when needsUpdate asks
 * for a rebuild. Before each rendering they are brought in line with their sources: visibility, a
 * replaced mesh and blend shape weights. Color and width are set for each renderer, while render
 * queue and depth test are written to the shared materials. Companions are recognized by a suffix
 * in their names, which keeps them from being outlined themselves.
 */
#include "game/render/outline.h"

#include "engine/content/content.h"
#include "engine/graphics/companion.h"
#include "engine/graphics/drawing.h"
#include "engine/scene/world.h"

using namespace engine;

// These suffixes are the only mark of a companion. An ordinary object with one of them in its name
// gets no outline, and onCreate destroys it if it is a direct child.
static constexpr const char *meshSuffix = "_MeshOutline", *skinSuffix = "_SkinnedOutline";
static bool isOutline(const SceneObject& object) {
    return object.name().find(meshSuffix) != std::string::npos || object.name().find(skinSuffix) != std::string::npos;
}

void Outline::InitOutlineMaterials() {
    // A material that was already assigned is kept.
    if (!outlineMaskMaterial) outlineMaskMaterial = content().resource<Material>("Materials/OutlineMask");
    if (!outlineFillMaterial) outlineFillMaterial = content().resource<Material>("Materials/OutlineFill");
}

void Outline::onCreate() {
    // If this object is a copy, remove the copied companions, because no outline would ever hide them.
    for (SceneObject* child : std::vector(object().children()))
        if (isOutline(*child)) {
            // An object can still be found while it is being destroyed, so it is hidden right
            // away.
            child->setActive(false);
            child->destroy();
        }
    InitOutlineMaterials();
    for (auto& material : {outlineMaskMaterial, outlineFillMaterial})
        if (material) Drawing::current().prepare(*material);
    // Makes the first frame write the queue and the depth tests to the materials.
    needsUpdate = true;
    eachMesh([](SceneObject& shown, Renderer* source, Mesh* mesh) {
        bool isSkin = dynamic_cast<SkinnedMeshRenderer*>(source);
        // The scale follows the same rule as in build: 1 for skins, the world scale for other
        // meshes. Change both together, or the mesh prepared here is not the one asked for later.
        if (mesh && !isOutline(shown)) prepareOutlineMesh(*mesh, isSkin ? Vector3(1) : shown.worldScale());
    });
}

// Calls back with the object, its renderer and its mesh, first for mesh filters and then for
// skins. The renderer can be null for a filter that has none, and the mesh can be null too.
// Companions are also below the object, so callers must filter them out with isOutline.
template <class Call> void Outline::eachMesh(const Call& call) {
    for (MeshFilter* filter : object().allInChildren<MeshFilter>(true))
        call(filter->object(), filter->object().get<MeshRenderer>(), filter->sharedMesh);
    for (SkinnedMeshRenderer* skin : object().allInChildren<SkinnedMeshRenderer>(true))
        call(skin->object(), skin, skin->sharedMesh);
}

void Outline::onEnable() {
    CreateOrUpdateOutlineRenderers();
    if (debugStack) logStack(" outline enabled 调用堆栈:\n");
}

void Outline::onDisable() {
    // The companions are only hidden, so that enabling the outline again does not have to build
    // them.
    DestroyOutlineRenderer(false);
    if (debugStack) logStack(" outline on [Disable] 调用堆栈:\n");
}

void Outline::onDestroy() { DestroyOutlineRenderer(true); }

// Builds the companions on the first call and shows the existing ones on later calls. Meshes added
// to the object in between are not picked up until needsUpdate causes a rebuild.
void Outline::CreateOrUpdateOutlineRenderers() {
    if (outlineRenderersCreated) {
        for (OutlineMesh& companion : companions) {
            if (!companion.object) continue;
            companion.object->setActive(true);
            followShape(companion, true);
        }
        return UpdateOutlineProperties();
    }
    eachMesh([this](SceneObject& shown, Renderer* source, Mesh* mesh) { build(shown, source, mesh); });
    // Set even if no mesh was found, so later calls do not search again.
    outlineRenderersCreated = true;
}

static void takeBones(SkinnedMeshRenderer& skin, const SkinnedMeshRenderer& from) {
    skin.bones = from.bones, skin.rootBone = from.rootBone;
    skin.quality = from.quality, skin.updateWhenOffscreen = from.updateWhenOffscreen;
    skin.skinnedMotionVectors = from.skinnedMotionVectors, skin.localBounds = from.localBounds;
}

// Updates the outline's mesh when the source's mesh was replaced. Edits of the same mesh count only when the outline is
// switched on, because sculpting edits it in every frame.
void Outline::followShape(OutlineMesh& companion, bool includeEdits) {
    if (!companion.source || !companion.renderer) return;
    auto* from = dynamic_cast<SkinnedMeshRenderer*>(companion.source.get());
    // The cast holds because eachMesh passes on only skins and MeshRenderers as sources.
    Mesh* present = from ? from->sharedMesh.get() : static_cast<MeshRenderer&>(*companion.source).sharedMesh();
    // If the same mesh went from version 3 to 7, it counts as the same without includeEdits and as
    // changed with it. The stored version stays at 3 until then, so the edit is noticed when the
    // outline is next enabled.
    bool isSame =
        present && companion.sourceMesh == present && (!includeEdits || companion.sourceVersion == present->version());
    // A source that lost its mesh passes this once, which clears the outline's mesh; after that
    // there is nothing left to do.
    if (isSame || (!present && !companion.mesh)) return;
    companion.sourceMesh = Ref<Mesh>(present);
    companion.sourceVersion = present ? present->version() : 0;
    companion.mesh = present ? outlineMeshOf(*present, companion.scale) : nullptr;
    if (!from) return static_cast<MeshRenderer&>(*companion.renderer).setSharedMesh(companion.mesh);
    auto& skin = static_cast<SkinnedMeshRenderer&>(*companion.renderer);
    skin.sharedMesh = companion.mesh;
    // The new mesh may be bound to other bones than the old one.
    takeBones(skin, *from);
}

void Outline::build(SceneObject& shown, Renderer* source, Mesh* mesh) {
    if (!mesh || isOutline(shown) || shown.isBeingDestroyed()) return;
    // Keeps a source from getting two companions. Meshes without a renderer have nothing to
    // compare and are not checked.
    for (const OutlineMesh& companion : companions)
        if (source && companion.source == source) return;
    auto* from = dynamic_cast<SkinnedMeshRenderer*>(source);

    SceneObject& made = world().create(shown.name() + (from ? skinSuffix : meshSuffix));
    // Companions are direct children of the outlined object, wherever their source is in the
    // hierarchy. onCreate and companionsOf rely on this.
    made.setParent(&object());
    made.setPose(shown.pose());
    // Cancels the scale inherited from the parent: a part with world scale 3 below an object with
    // scale 2 gets 1.5, and 1.5 * 2 is 3 again. The lower limit avoids a division by zero for an
    // object scaled to nothing.
    made.setLocalScale(shown.worldScale() / glm::max(glm::abs(object().worldScale()), Vector3(1e-6f)));
    made.setLayer(shown.layer());
    // The last value remembers whether there was a source at all. A null source can then be told
    // apart later: destroyed if this is true, never present if it is false.
    OutlineMesh companion{made,    source,           nullptr,
                          mesh,    mesh->version(),  from ? Vector3(1) : shown.worldScale(),
                          nullptr, source != nullptr};
    companion.mesh = outlineMeshOf(*mesh, companion.scale);
    if (from) {
        auto& skin = made.add<CompanionSkin>();
        skin.source = source;
        skin.sharedMesh = companion.mesh;
        takeBones(skin, *from);
        companion.renderer = skin;
    } else {
        auto& renderer = made.add<CompanionMesh>();
        renderer.source = source;
        renderer.setSharedMesh(companion.mesh);
        companion.renderer = renderer;
    }
    companion.renderer->shadows = ShadowMode::Off;
    companion.renderer->setSharedMaterials({outlineMaskMaterial, outlineFillMaterial});
    SetOutlineProperties(companion.renderer);
    companions.push_back(std::move(companion));
}

// Without forceDestroy the companions stay in the list, hidden and ready to be shown again. With
// it the list is emptied and the flag reset, so the next CreateOrUpdateOutlineRenderers builds
// them from scratch.
void Outline::DestroyOutlineRenderer(bool forceDestroy) {
    for (OutlineMesh& companion : companions)
        if (companion.object) companion.object->setActive(false);
    if (!forceDestroy) return;
    for (OutlineMesh& companion : companions)
        if (companion.object) companion.object->destroy();
    companions.clear();
    outlineRenderersCreated = false;
}

// All outlines share the materials, so the last change applies to all of them.
void Outline::applyProperties() {
    UpdateRenderQueue();
    UpdateMaterialProperties();
    UpdateOutlineProperties();
}

void Outline::onFrame() {
    if (!std::exchange(needsUpdate, false)) return;
    if (outlineRenderersCreated) {
        auto previous = companions; // keeps the shared meshes alive, so that they are reused
        // The old companions may still be below the object while the new ones are built; their
        // names keep them from getting outlines.
        DestroyOutlineRenderer(true);
        CreateOrUpdateOutlineRenderers();
    }
    applyProperties();
}

void Outline::onBeforeRender() {
    // The flag is not cleared here, so onFrame still does the rebuild.
    if (needsUpdate) applyProperties();       // the first frame may be drawn before onFrame rebuilds the companions
    bool isPaused = world().clock.scale <= 0; // the outline would show through the pause menu
    for (OutlineMesh& companion : companions) {
        if (!companion.object) continue;
        // A part that was taken away, such as a pistol's magazine, is no longer outlined with the rest.
        bool isTaken = companion.source && !companion.source->object().isBelow(object());
        // Only the renderer is switched, not the object, so the outline returns by itself when the
        // game goes on or the part is put back.
        if (companion.renderer) companion.renderer->setEnabled(!isPaused && !isTaken);
        if (companion.hasSource && !companion.source) {
            companion.object->setActive(false);
            continue;
        }
        // Comes before the weights are copied, because a replaced mesh can have a different number
        // of blend shapes.
        followShape(companion, false);
        auto* skin = dynamic_cast<SkinnedMeshRenderer*>(companion.renderer.get());
        if (!skin || !companion.mesh) continue;
        // The source cannot be null here: a skinned companion is built only from a skin, and one
        // whose source was destroyed has been skipped above.
        auto& from = static_cast<SkinnedMeshRenderer&>(*companion.source);
        for (int i = 0; i < companion.mesh->blendShapeCount(); ++i)
            if (from.blendShapeWeight(i) != skin->blendShapeWeight(i))
                skin->setBlendShapeWeight(i, from.blendShapeWeight(i));
    }
}

void Outline::UpdateRenderQueue() {
    bool isDefault = outlineRenderQueue < 0; // of the shader
    // The mask goes one step before the fill, so that it is drawn first: a queue of 3000 gives
    // 2999 and 3000. At 0 both get 0, because a negative queue would select the shader's own.
    if (outlineMaskMaterial) outlineMaskMaterial->setRenderQueue(isDefault ? -1 : std::max(outlineRenderQueue - 1, 0));
    if (outlineFillMaterial) outlineFillMaterial->setRenderQueue(outlineRenderQueue);
}

void Outline::UpdateMaterialProperties() {
    // The numbers are depth comparisons as the shaders' _ZTest property expects them. LessEqual
    // draws where nothing is in front, Greater where something is, and Always in both cases.
    enum Test { LessEqual = 4, Greater = 5, Always = 8 };
    // Read by column, one for each mode. In column 1 the fill passes only where it is visible, in
    // column 2 only where it is hidden; in columns 3 and 4 the mask is limited to the visible
    // part.
    static constexpr Test mask[] = {Always, Always, Always, LessEqual, LessEqual},
                          fill[] = {Always, LessEqual, Greater, Always, Greater};
    // Values outside the enum use the last column. Negative ones do too, because they become very
    // large as size_t.
    size_t mode = std::min<size_t>(size_t(outlineMode), 4);
    if (outlineMaskMaterial) outlineMaskMaterial->setFloat("_ZTest", mask[mode]);
    if (outlineFillMaterial) outlineFillMaterial->setFloat("_ZTest", fill[mode]);
}

void Outline::UpdateOutlineProperties() {
    for (OutlineMesh& companion : companions) SetOutlineProperties(companion.renderer);
}

// Uses a property block and not the material, so that each outline can have its own color and
// width although the materials are shared. A null renderer is ignored, so callers need not check.
void Outline::SetOutlineProperties(Renderer* renderer) {
    if (!renderer) return;
    PropertyBlock block;
    block.setColor("_OutlineColor", outlineColor);
    block.setFloat("_OutlineWidth", outlineWidth);
    renderer->setBlock(block);
}

void Outline::logStack(const char* what) {
    std::string text = object().name() + what;
    int index = 0;
    // A line looks like "  at Hestan::Grabber::GrabGrabbable(…)", without file and line number.
    for (std::string line : split(callStack(), '\n')) {
        line = line.substr(std::min<size_t>(line.find("at ") + 3, line.size()));
        line = line.substr(0, line.find('('));
        size_t end = line.rfind("::");
        // Splits at the last "::", so the line above gives the owner "Hestan::Grabber" and the
        // operation "GrabGrabbable". It is logged as "Frame 0: Hestan::Grabber.GrabGrabbable() at
        // :0", with the place left empty.
        std::string owner = end == line.npos ? "" : line.substr(0, end),
                    operation = end == line.npos ? line : line.substr(end + 2);
        text += format("Frame {0}: {1}.{2}() at {3}:{4} \n", index++, owner, operation, "", 0);
    }
    logInfo("{0}", text);
}

// Reads the hierarchy and not the list of companions, so hidden ones are included, but not those
// being destroyed.
static std::vector<SceneObject*> companionsOf(Outline& outline) {
    std::vector<SceneObject*> found;
    for (SceneObject* child : outline.object().children())
        if (isOutline(*child) && !child->isBeingDestroyed()) found.push_back(child);
    return found;
}

// Provides the form without an argument, which leaves forceDestroy at its default.
static void hide(Outline& outline) { outline.DestroyOutlineRenderer(); }

DESCRIBE_ENUM(Outline::Mode, OutlineAll, OutlineVisible, OutlineHidden, OutlineAndSilhouette, SilhouetteOnly);
DESCRIBE(Outline, Component) {
    FIELDS(outlineMode, outlineColor, outlineWidth, outlineRenderQueue, outlineMaskMaterial, outlineFillMaterial,
           debugStack, needsUpdate);
    // Getter and setter are overloads of the same name, so Args picks each by its parameters.
    property<Args<>::of(&Self::OutlineMode), Args<Self::Mode>::of(&Self::OutlineMode)>("OutlineMode");
    property<Args<>::of(&Self::OutlineColor), Args<const Color&>::of(&Self::OutlineColor)>("OutlineColor");
    property<Args<>::of(&Self::OutlineWidth), Args<float>::of(&Self::OutlineWidth)>("OutlineWidth");
    property<Args<>::of(&Self::OutlineRenderQueue), Args<int>::of(&Self::OutlineRenderQueue)>("OutlineRenderQueue");
    property<Args<>::of(&Self::NeedsUpdate), Args<bool>::of(&Self::NeedsUpdate)>("NeedsUpdate");
    extension<companionsOf>("GetOutlineObjects");
    METHODS(CreateOutlineRenderer);
    extension<hide>("DestroyOutlineRenderer");
    METHODS(DestroyOutlineRenderer, InitOutlineMaterials, UpdateRenderQueue, UpdateMaterialProperties,
            UpdateOutlineProperties, SetOutlineProperties);
}
