/*
 * Draws the model's offsets into a floating-point texture and hands that texture, with the longest
 * offset, to the renderer. requestBake() sets a flag and starts one loop, which runs
 * StartBakeAsync() until no request is left. Each round measures the longest offset, draws a copy
 * of the mesh whose vertices were replaced by the offsets, and sets the renderer's properties a
 * frame later.
 */
#include "game/sculpt/bake_heightmap.h"

#include "engine/core/files.h"
#include "engine/graphics/drawing.h"
#include "game/sculpt/plastrel_thread.h"

using namespace engine;

bool Plastrel_BakeHeightmap::PreInit() {
    if (!mode) mode = object().get<Plastrel_Model>();
    if (!computeShader) computeShader = content().resource<TextAsset>("BakeHeightmap");
    if (mode && computeShader) return true;
    logError("Missing Plastrel_Model or compute shader");
    return false;
}

void Plastrel_BakeHeightmap::onEnable() {
    renderer = object().get<Renderer>();
    if (!PreInit()) return;
    if (!heightmap) makeTarget();
    BlitMaterial();
    if (isRequested) requestBake(); // while the object was inactive
}

void Plastrel_BakeHeightmap::makeTarget() {
    heightmap = make<RenderTexture>(textureSize, textureSize, 0, PixelFormat::RGBAFloat, true);
    ReadExr();
}

void Plastrel_BakeHeightmap::ReadExr() {
    if (heightmapTexture && heightmap) Drawing::current().blit(heightmapTexture, heightmap);
}

Material* Plastrel_BakeHeightmap::BlitMaterial() {
    if (!blitMaterial) blitMaterial = content().resource<Material>("CommonBlit");
    return blitMaterial;
}

void Plastrel_BakeHeightmap::CopyMesh() {
    if (!meshFilter) meshFilter = object().get<MeshFilter>();
    if (!skinnedMeshRenderer) skinnedMeshRenderer = object().get<SkinnedMeshRenderer>();
    // A MeshFilter takes precedence; without either component the copy becomes null and the bake
    // draws nothing.
    Mesh* source = meshFilter            ? meshFilter->sharedMesh.get()
                   : skinnedMeshRenderer ? skinnedMeshRenderer->sharedMesh.get()
                                         : nullptr;
    copyMesh = source ? source->copy() : nullptr;
}

void Plastrel_BakeHeightmap::requestBake() {
    isRequested = true;
    // A running loop picks the flag up itself, and an inactive object leaves it for onEnable().
    if (!isBaking && isActive()) start(bakeWhileRequested());
}

Routine Plastrel_BakeHeightmap::bakeWhileRequested() {
    // The destructor also runs if the routine is destroyed while it waits, so `isBaking` can't
    // stay set and block later requests.
    struct Baking {
        Plastrel_BakeHeightmap& owner;
        bool isDone = false;
        explicit Baking(Plastrel_BakeHeightmap& owner) : owner(owner) { owner.isBaking = true; }
        ~Baking() {
            owner.isBaking = false;
            if (!isDone) owner.isRequested = true; // deactivated meanwhile
        }
    } baking(*this);
    // The flag is cleared before the bake, so a request that arrives meanwhile causes one more
    // round; ten such requests still cause only one.
    while (std::exchange(isRequested, false)) {
        auto one = start(StartBakeAsync());
        co_await one;
    }
    baking.isDone = true;
}

Routine Plastrel_BakeHeightmap::StartBakeAsync() {
    if (!PreInit()) co_return;
    {
        // Both steps need the same offsets, since the longest one must belong to the vertices that
        // are drawn. The pause ends before the wait for the next frame.
        SculptingPause pause(world()); // a pass with a shape changes the offsets
        maxDeformation = CalculateMaxDeformation(mode);
        BakeDeformationByBlit(maxDeformation);
    }
    co_await nextFrame();
    SetHeightmapPropertyBlock();
}

float Plastrel_BakeHeightmap::CalculateMaxDeformation(const Plastrel_Model* model) const {
    // Compares squares and takes a single root at the end: (0.03, 0, 0.04) gives 0.0025 and then
    // 0.05. Without offsets the result is 0.
    float longestSquared = 0;
    if (model)
        for (const Vector3& offset : model->hairModelData)
            longestSquared = std::max(longestSquared, dot(offset, offset));
    return std::sqrt(longestSquared);
}

void Plastrel_BakeHeightmap::BakeDeformationByBlit(float longest) {
    if (!mode || !mode->workingModelData) return;
    size_t count = mode->workingModelData->m_vertices.size();
    // The copy is made anew only if the number of vertices changed, since its positions are
    // overwritten below anyway.
    if (!copyMesh || copyMesh->vertices.size() != count) CopyMesh();
    if (!copyMesh) return;
    if (!heightmap || heightmap->width() != textureSize || heightmap->height() != textureSize) makeTarget();
    if (mode->hairModelData.empty()) {
        mode->hairModelData.assign(copyMesh->vertices.size(), Vector3(0));
        return;
    }
    copyMesh->vertices = mode->hairModelData;
    Material* material = BlitMaterial();
    Drawing& drawing = Drawing::current();
    if (!material || !drawing.works()) return;
    material->setFloat("_MaxDef", longest);
    // The former target is restored after drawing, because later drawing would otherwise go into
    // the heightmap.
    RenderTexture* former = drawing.target();
    drawing.setTarget(heightmap);
    drawing.clear(true, false);
    drawing.drawMesh(*copyMesh, Matrix(1), *material);
    drawing.setTarget(former);
}

void Plastrel_BakeHeightmap::SetHeightmapPropertyBlock() {
    if (!renderer) return;
    PropertyBlock& block = renderer->writeBlock();
    block.setTexture("_OriginBakeMap", heightmap);
    block.setFloat("_MaxDeformation", maxDeformation);
}

void Plastrel_BakeHeightmap::SaveHeightmap(const std::string& path) {
    auto picture = make<Texture>(textureSize, textureSize, PixelFormat::RGBAFloat, false, true);
    if (heightmap) Drawing::current().read(heightmap, *picture);
    files::write(path, picture->toPng());
    logInfo("Heightmap saved to {0}", path);
}

void Plastrel_BakeHeightmap::ReleaseResources() {
    copyMesh = nullptr;
    heightmap = nullptr;
}

DESCRIBE(Plastrel_BakeHeightmap, Component) {
    FIELDS(renderer, heightmapTexture, textureSize, maxDeformation, mode);
    readOnly<&Self::heightmap>("heightmap");
}
