#include "engine/graphics/gl/scene_renderer.h"

#include "engine/graphics/decal.h"
#include "engine/graphics/line.h"
#include "engine/graphics/lod_group.h"

#include <algorithm>
#include <bit>

// Selects what a camera sees, and the order in which it is drawn.
namespace engine::gl {

static constexpr int lastQueue = 5000; // materials with a higher queue are not drawn

static void planesOf(const Matrix& m, Vector4 (&planes)[6]) {
    auto row = [&](int i) { return Vector4(m[0][i], m[1][i], m[2][i], m[3][i]); };
    for (int i = 0; i < 6; ++i) {
        Vector4 plane = row(3) + (i % 2 ? -row(i / 2) : row(i / 2));
        planes[i] = plane / std::max(glm::length(Vector3(plane)), 1e-9f);
    }
}

static bool isInside(const Vector4 (&planes)[6], const Bounds& box, float margin) {
    for (const Vector4& plane : planes)
        if (glm::dot(Vector3(plane), box.center) + glm::dot(glm::abs(Vector3(plane)), box.extents) + plane.w + margin <
            0)
            return false;
    return true;
}

void SceneRenderer::gatherItems(Camera& camera, PipelineAsset& pipeline, bool twoEyes) {
    ++viewNumber;
    items.clear(), objects.clear(), ownColors.clear();
    planesOf(camera.eyeProjectionMatrix(twoEyes ? Eye::Both : Eye::None) * camera.viewMatrix(), planes);
    gatherLights(camera);
    hasShadows = mainLight && mainLight->shadows != LightShadows::None && pipeline.shadows && camera.data.shadows;
    hasCloseShadows = hasShadows && pipeline.fineShadows;
    if (hasShadows) placeShadows(camera, pipeline);
    chooseLevels(camera);
    gatherRenderers(camera, twoEyes);
    if (hasShadows) shadows.forgetUnseen(), closeShadows.forgetUnseen();
    gatherOthers(camera);
    sortItems();
    makeCalls(shadowCalls, casters, true);
    makeCalls(closeShadowCalls, closeCasters, true);
    makeCalls(opaqueCalls, opaque, false);
    makeCalls(transparentCalls, transparent, false);
    gatherDecals(camera);
    uploadObjects();
}

void SceneRenderer::chooseLevels(Camera& camera) {
    world.each<LodGroup>([&](LodGroup& group) {
        if (group.isActive()) return;
        for (const LodLevel& level : group.levels) // an inactive group hides no renderers
            for (const Ref<Renderer>& renderer : level.renderers)
                if (renderer) renderer->hiddenInView = 0;
    });
    world.each<LodGroup>([&](LodGroup& group) {
        if (!group.isActive()) return;
        int shown = group.levelFor(camera);
        for (const LodLevel& level : group.levels)
            for (const Ref<Renderer>& renderer : level.renderers)
                if (renderer) renderer->hiddenInView = viewNumber;
        if (shown < 0) return;
        // A renderer in several levels is shown with each of them.
        for (const Ref<Renderer>& renderer : group.levels[size_t(shown)].renderers)
            if (renderer) renderer->hiddenInView = 0;
    });
}

// Larger objects cast good shadows into the coarse map.
static bool isSmall(const Bounds& bounds) {
    return std::max({bounds.extents.x, bounds.extents.y, bounds.extents.z}) < 0.35f;
}

void SceneRenderer::gatherRenderers(Camera& camera, bool twoEyes) {
    Vector3 eye = camera.object().position();
    float margin = twoEyes ? eyeDistance() / 2 : 0;
    world.each<Renderer>([&](Renderer& renderer) {
        if (!renderer.isActive() || renderer.hiddenInView == viewNumber ||
            !(renderer.object().layerBit() & camera.cullingMask))
            return;
        Bounds bounds = renderer.bounds();
        bool isSeen = renderer.shadows != ShadowMode::ShadowsOnly && isInside(planes, bounds, margin);
        bool mayCast = hasShadows && renderer.shadows != ShadowMode::Off && !isReflection(bounds);
        bool casts = mayCast && shadows.mustDraw(renderer, bounds);
        bool castsClose = mayCast && hasCloseShadows && isSmall(bounds) && closeShadows.mayReach(bounds) &&
                          closeShadows.mustDraw(renderer, bounds);
        if (!isSeen && !casts && !castsClose) {
            ++counts.culled;
            return;
        }
        Mesh* mesh = renderer.shownMesh(&camera);
        if (!mesh || mesh->vertices.empty()) return;
        if (isSeen) renderer.lastSeen = std::max<uint64_t>(world.clock.frame, 1);
        DrawItem item;
        item.mesh = mesh;
        item.matrix = renderer.shownMatrix();
        item.block = renderer.findBlock(-1);
        item.renderer = &renderer;
        item.sortingOrder = renderer.sortingOrder;
        item.layer = uint8_t(renderer.object().layer());
        item.renderingLayers = renderer.renderingLayers;
        item.receiveShadows = renderer.receiveShadows;
        // If there are more materials than submeshes, the last submesh is drawn again with each of the remaining
        // materials, for outlines and other shells.
        int submeshes = mesh->submeshCount(), materials = int(renderer.sharedMaterials().size());
        for (int slot = 0; slot < std::max(submeshes, materials); ++slot) {
            item.submesh = std::min(slot, submeshes - 1);
            item.material = renderer.sharedMaterial(slot);
            if (item.material && item.material->renderQueue() > lastQueue) continue;
            item.slotBlock = renderer.findBlock(slot);
            add(item, bounds, eye, isSeen, casts, castsClose);
        }
    });
}

void SceneRenderer::gatherOthers(Camera& camera) {
    others.items.clear();
    if (auto* sources = world.findPart<DrawSources>())
        for (DrawSource* source : sources->list) source->draw(camera, others);
    gatherDebugLines();
    for (const DrawItem& item : others.items)
        if (item.mesh && !item.mesh->vertices.empty() && (camera.cullingMask >> item.layer & 1)) {
            Bounds bounds = item.mesh->bounds.transformed(item.matrix);
            bool casts = item.castShadows && hasShadows;
            if (isInside(planes, bounds, eyeDistance()))
                add(item, bounds, camera.object().position(), true, casts, casts && hasCloseShadows);
        }
}

void SceneRenderer::gatherDebugLines() {
    auto* debug = world.findPart<DebugLines>();
    if (!debug || debug->lines.empty()) return;
    if (debug->shown) {
        if (!lineMesh) {
            lineMesh = make<Mesh>();
            lineMesh->isDynamic = true;
            lineMaterial = make<Material>(&Shader::unlit());
        }
        auto& vertices = lineMesh->vertices.write();
        auto& colors = lineMesh->colors.write();
        vertices.clear(), colors.clear();
        std::vector<uint32_t> indices;
        for (const DebugLines::Line& line : debug->lines)
            for (const Vector3& end : {line.from, line.to}) {
                indices.push_back(uint32_t(vertices.size()));
                vertices.push_back(end);
                colors.push_back(toLinear(line.color));
            }
        lineMesh->setIndices(indices, Topology::Lines);
        DrawItem item;
        item.mesh = lineMesh, item.material = lineMaterial;
        others.add(item);
    }
    std::erase_if(debug->lines, [&](auto& line) { return line.until <= world.clock.time; });
}

// Distance to the surface of the box; negative inside it. A box within another one is always farther away, so that a
// liquid is drawn before its bottle.
static float distanceTo(const Bounds& box, const Vector3& from) {
    Vector3 beyond = glm::abs(from - box.center) - box.extents;
    return glm::length(glm::max(beyond, Vector3(0))) + std::min(std::max({beyond.x, beyond.y, beyond.z}), 0.0f);
}

void SceneRenderer::add(const DrawItem& from, const Bounds& bounds, const Vector3& eye, bool isSeen, bool casts,
                        bool castsClose) {
    Item& item = items.emplace_back();
    static_cast<DrawItem&>(item) = from;
    if (!item.material) item.material = item.renderer ? &item.renderer->defaultMaterial() : &Material::standard();
    if (item.queue < 0) item.queue = item.material->renderQueue();
    item.bounds = bounds;
    item.isSeen = isSeen;
    item.castShadows = casts && item.queue <= lastOpaqueQueue;
    item.castsClose = castsClose && item.queue <= lastOpaqueQueue;
    item.away = from.distance >= 0 ? from.distance
                : from.keepsOrder  ? distance(Vector3(from.matrix[3]), eye)
                                   : distanceTo(bounds, eye);
    item.isMirrored = from.renderer ? from.renderer->isMirrored() : glm::determinant(glm::mat3(from.matrix)) < 0;
    Bounds lit = bounds; // of the original, if this is a reflection
    if (isReflection(bounds)) lit.center -= 2 * (dot(Vector3(mirror), bounds.center) + mirror.w) * Vector3(mirror);
    for (size_t i = 0; i < lightRanges.size(); ++i) {
        const LightRange& light = lightRanges[i];
        if (!(light.layers >> item.layer & 1) || !(light.renderingLayers & item.renderingLayers)) continue;
        if (light.isEverywhere || light.bounds.intersects(lit)) item.lights |= 1u << i;
    }
}

// --- lights

static float brightness(const Light& light) {
    Color color = toLinear(light.color);
    return (0.2f * color.r + 0.7f * color.g + 0.1f * color.b) * light.intensity;
}

// Strength at half the range. Where a small lamp shines, it is stronger than bright ones that light the whole room.
static float strengthWithinRange(const Light& light) {
    float distance = light.type == LightType::Directional ? 1 : light.range / 2;
    return brightness(light) / std::max(distance * distance, 0.01f);
}

void SceneRenderer::gatherLights(Camera& camera) {
    struct Found {
        Light* light;
        float strength, importance;
    };
    static thread_local std::vector<Found> found;
    found.clear();
    mainLight = nullptr;
    auto ofMain = [](Light& light) { return brightness(light) + (light.shadows != LightShadows::None ? 1000.0f : 0); };
    world.each<Light>([&](Light& light) {
        if (!light.isActive() || light.intensity <= 0) return;
        if (light.type == LightType::Directional && (!mainLight || ofMain(light) > ofMain(*mainLight)))
            mainLight = &light;
    });
    static const Property mirrorPlane("_MirrorPlane");
    mirror = Shader::globals().getVector(mirrorPlane);
    Vector3 eye = camera.object().position();
    world.each<Light>([&](Light& light) {
        if (!light.isActive() || light.intensity <= 0 || &light == mainLight) return;
        Vector3 place = light.object().position();
        bool isEverywhere = light.type == LightType::Directional;
        if (!isEverywhere && !isInside(planes, {place, Vector3(light.range)}, 0)) return;
        float away = isEverywhere ? 0 : std::max(distance(place, eye) - light.range, 0.0f);
        float strength = strengthWithinRange(light);
        found.push_back({&light, strength, strength / (1 + away * away)});
    });
    std::sort(found.begin(), found.end(), [](auto& a, auto& b) { return a.importance > b.importance; });
    found.resize(std::min<size_t>(found.size(), 32));
    std::sort(found.begin(), found.end(), [](auto& a, auto& b) { return a.strength > b.strength; });

    lights.clear(), lightRanges.clear();
    for (auto& [light, strength, importance] : found) {
        Color color = toLinear(light->color);
        Vector3 place = light->object().position(), direction = light->object().forward();
        LightValues values;
        bool isEverywhere = light->type == LightType::Directional;
        values.place =
            isEverywhere ? Vector4(-direction, 0) : Vector4(place, 1 / std::max(light->range * light->range, 1e-6f));
        values.color = Vector4(color.r, color.g, color.b, 0) * light->intensity;
        values.direction = Vector4(direction, -2);
        if (light->type == LightType::Spot) {
            float outer = std::cos(light->spotAngle * toRadians / 2),
                  inner = std::cos(std::min(light->innerSpotAngle, light->spotAngle) * toRadians / 2);
            values.direction.w = outer;
            values.cone.x = 1 / std::max(inner - outer, 0.001f);
        }
        lights.push_back(values);
        lightRanges.push_back(
            {{place, Vector3(light->range)}, light->cullingMask, light->renderingLayers, isEverywhere});
    }
}

void SceneRenderer::placeShadows(Camera& camera, PipelineAsset& pipeline) {
    if (!camera.target && (!shadowCacheCamera || !shadowCacheCamera->isActive())) shadowCacheCamera = camera;
    bool isCached = shadowCacheCamera.get() == &camera;
    constexpr float closeRadius = 1; // metres; covers what the hands can reach
    float radius = std::max(pipeline.shadowDistance, 1.0f) * 0.6f;
    shadows.place(camera, *mainLight, radius, pipeline.shadowMapSize, isCached);
    if (hasCloseShadows)
        closeShadows.place(camera, *mainLight, std::min(closeRadius, radius), pipeline.shadowMapSize * 2 / 3, isCached);
}

// --- order

void SceneRenderer::sortItems() {
    opaque.clear(), transparent.clear(), casters.clear(), closeCasters.clear();
    for (uint32_t i = 0; i < items.size(); ++i) {
        Item& item = items[i];
        bool isOpaque = item.queue <= lastOpaqueQueue;
        if (item.isSeen) (isOpaque ? opaque : transparent).push_back(i);
        if (item.castShadows) casters.push_back(i);
        if (item.castsClose) closeCasters.push_back(i);
        // Puts objects with the same material and mesh next to each other, so that they share a draw call.
        uint64_t mesh = uint64_t(uintptr_t(item.mesh) >> 5) + uint64_t(item.submesh) * 7919;
        item.order = uint64_t(std::clamp(item.queue, 0, 5000)) << 51 | (numberOf(*item.material) & 0xffffff) << 27 |
                     (mesh & 0x7ffffff);
    }
    std::sort(opaque.begin(), opaque.end(), [&](uint32_t a, uint32_t b) {
        return items[a].order != items[b].order ? items[a].order < items[b].order : a < b;
    });
    for (auto* order : {&casters, &closeCasters})
        std::sort(order->begin(), order->end(), [&](uint32_t a, uint32_t b) {
            uint64_t x = items[a].order & 0x7ffffff, y = items[b].order & 0x7ffffff;
            return x != y ? x < y : a < b;
        });
    std::sort(transparent.begin(), transparent.end(), [&](uint32_t a, uint32_t b) {
        const Item &x = items[a], &y = items[b];
        if (x.queue != y.queue) return x.queue < y.queue;
        if (x.sortingOrder != y.sortingOrder) return x.sortingOrder < y.sortingOrder;
        return x.away != y.away ? x.away > y.away : a < b;
    });
}

static int cameraPass(const Material& material) {
    if (!material.shader()) return 0; // the placeholder's pass
    return material.isPassEnabled("Forward") ? sideOf(*material.shader()).cameraPass : -1;
}

// --- overridden values: colours are stored for each object, so that objects of different colours share a draw call

static const PropertyBlock::Entry* findIn(std::initializer_list<const PropertyBlock*> blocks, Property property) {
    for (const PropertyBlock* block : blocks)
        if (auto found = block ? block->find(property) : nullptr) return found;
    return nullptr;
}

// True for colours that are stored for each object, and for those that the shader doesn't have.
static bool isPerObject(const PropertyBlock::Entry& entry, const Shader& shader) {
    if (entry.kind != PropertyBlock::Kind::Color) return false;
    auto& own = sideOf(shader).ownColors;
    return std::find(own.begin(), own.end(), entry.property) != own.end() || !shader.defaults.has(entry.property);
}

static bool areAllPerObject(const PropertyBlock* block, const Shader& shader) {
    return !block || std::all_of(block->all().begin(), block->all().end(),
                                 [&](auto& entry) { return isPerObject(entry, shader); });
}

static bool hasSameRest(const PropertyBlock* a, const PropertyBlock* b, const Shader& shader) {
    if (a == b) return true;
    if (!a || !b) return areAllPerObject(a, shader) && areAllPerObject(b, shader);
    auto next = [&](auto at, const PropertyBlock& block) {
        return std::find_if_not(at, block.all().end(), [&](auto& entry) { return isPerObject(entry, shader); });
    };
    auto x = next(a->all().begin(), *a), y = next(b->all().begin(), *b);
    for (; x != a->all().end() && y != b->all().end(); x = next(x + 1, *a), y = next(y + 1, *b))
        if (!holdSame(*x, *y)) return false;
    return x == a->all().end() && y == b->all().end();
}

bool SceneRenderer::addOwnColors(const Item& item, const Material& material) {
    const Shader* shader = material.shader();
    if (!shader) return false;
    auto& own = sideOf(*shader).ownColors;
    if (std::none_of(own.begin(), own.end(), [&](Property p) { return findIn({item.slotBlock, item.block}, p); }))
        return false;
    Vector4 colors[4];
    for (size_t i = 0; i < own.size(); ++i) {
        auto found =
            findIn({item.slotBlock, item.block, &material.values, &Shader::globals(), &shader->defaults}, own[i]);
        Color linear = toLinear({found->value.x, found->value.y, found->value.z, found->value.w});
        colors[i] = {linear.r, linear.g, linear.b, found->value.w};
    }
    ownColors.push_back(std::bit_cast<ObjectValues>(colors));
    return true;
}

void SceneRenderer::makeCalls(std::vector<DrawCall>& calls, const std::vector<uint32_t>& order, bool forShadows) {
    calls.clear();
    for (uint32_t index : order) {
        Item& item = items[index];
        ObjectValues object = ObjectValues::of(item.matrix);
        object.lights = item.lights;
        object.layers = item.renderingLayers;
        object.flags = item.receiveShadows;
        int number = int(objects.size());
        objects.push_back(object);
        Material* material = item.material;
        const PropertyBlock *block = item.block, *slotBlock = item.slotBlock;
        int pass = 0;
        if (forShadows && hasOwnShadowPass(*material)) pass = material->shader()->pass("Shadow");
        else if (forShadows) material = shadowMaterial, block = slotBlock = nullptr;
        else item.object = number, pass = cameraPass(*material);
        if (pass < 0) continue; // not drawn by cameras
        bool hasOwnColors = (block || slotBlock) && addOwnColors(item, *material);
        if (hasOwnColors) {
            objects[size_t(number)].colors = uint32_t(ownColors.size()); // `uploadObjects` turns this into an offset
            if (areAllPerObject(block, *material->shader())) block = nullptr;
            if (areAllPerObject(slotBlock, *material->shader())) slotBlock = nullptr;
        }
        if (!calls.empty() && material->instancing) {
            DrawCall& last = calls.back();
            bool isSame = last.mesh == item.mesh && last.submesh == item.submesh && last.material == material &&
                          last.pass == pass && last.isMirrored == item.isMirrored &&
                          last.hasOwnColors == hasOwnColors && last.firstObject + last.objects == number;
            bool hasSameValues = (!block && !slotBlock && !last.block && !last.slotBlock) ||
                                 (hasOwnColors && hasSameRest(last.block, block, *material->shader()) &&
                                  hasSameRest(last.slotBlock, slotBlock, *material->shader()));
            if (isSame && hasSameValues) {
                ++last.objects;
                continue;
            }
        }
        calls.push_back(
            {item.mesh, material, item.submesh, pass, block, slotBlock, number, 1, item.isMirrored, hasOwnColors});
    }
}

// Draws the meshes under a decal again with its material, so that it doesn't show on other rendering layers. On the
// skin to which the decal is attached, only the covered triangles are drawn.
void SceneRenderer::gatherDecals(Camera& camera) {
    decalCalls.clear();
    usedSheets = 0;
    static thread_local std::vector<DecalProjector*> decals;
    decals.clear();
    world.each<DecalProjector>([&](DecalProjector& decal) {
        if (decal.isActive() && decal.material && decal.fadeFactor > 0 &&
            (camera.cullingMask & decal.object().layerBit()) &&
            distance(decal.object().position(), camera.object().position()) <= decal.drawDistance)
            insertOrdered(decals, &decal, [](DecalProjector* a, DecalProjector* b) {
                return a->material->renderQueue() < b->material->renderQueue();
            });
    });
    if (decals.empty()) return;
    static thread_local std::vector<SkinnedMeshRenderer*> skins;
    static thread_local std::vector<uint32_t> skinItems; // one item for each skin
    skins.clear(), skinItems.clear();
    for (uint32_t index : opaque)
        if (auto* skin = dynamic_cast<SkinnedMeshRenderer*>(items[index].renderer))
            if (std::ranges::find(skins, skin) == skins.end()) skins.push_back(skin), skinItems.push_back(index);
    for (DecalProjector* decal : decals) {
        int pass = decal->material->shader() ? decal->material->shader()->pass("Decal") : -1;
        if (pass < 0) continue;
        auto& pieces = decal->coverOn(skins);
        bool isOnSkin = !pieces.empty();
        for (size_t i = 0; i < pieces.size(); ++i)
            if (const Item& skin = items[skinItems[i]]; pieces[i] && (skin.renderingLayers & decal->renderingLayers))
                addToSheet(skin, *decal, pass, pieces[i]);
        Bounds box = Bounds{Vector3(0), Vector3(0.5f)}.transformed(decal->boxMatrix());
        const PropertyBlock* values = nullptr;
        for (uint32_t index : opaque) {
            const Item& item = items[index];
            if (!(item.renderingLayers & decal->renderingLayers) || !item.bounds.intersects(box)) continue;
            if (isOnSkin && (!item.renderer || dynamic_cast<SkinnedMeshRenderer*>(item.renderer) ||
                             !decal->isOnSameBody(item.renderer->object())))
                continue; // otherwise a sticker would show on the floor under an arm
            for (Sheet& sheet : std::span(sheets).first(usedSheets)) sheet.isCovered |= sheet.skin == item.mesh;
            if (!values) values = &decal->values();
            decalCalls.push_back(
                {item.mesh, decal->material, item.submesh, pass, values, nullptr, item.object, 1, item.isMirrored});
        }
    }
    for (Sheet& sheet : std::span(sheets).first(usedSheets)) sheet.marks.bend(*sheet.skin);
}

// Collects marks with the same look into one mesh, unless other marks lie between them.
void SceneRenderer::addToSheet(const Item& skin, DecalProjector& decal, int pass, const SkinPatch::Cutting& cutting) {
    static const PropertyBlock onSkin = [] {
        PropertyBlock block;
        block.setFloat("_DecalOnSkin", 1);
        block.setMatrix("_DecalMatrix", Matrix(1)); // not needed: the mesh has the positions in each mark's box
        return block;
    }();
    DrawCall call{nullptr, decal.material, 0, pass, &decal.values(), &onSkin, skin.object, 1, skin.isMirrored};
    for (size_t i = usedSheets; i-- > 0;) {
        Sheet& sheet = sheets[i];
        if (sheet.skin != skin.mesh) continue;
        if (sheet.isCovered) break;
        if (looksSame(sheet.call, call)) return sheet.marks.add(cutting);
        if (sheet.marks.mayOverlap(*cutting)) break;
    }
    if (usedSheets == sheets.size()) sheets.emplace_back();
    Sheet& sheet = sheets[usedSheets++];
    sheet.marks.restart();
    sheet.marks.add(cutting);
    call.mesh = sheet.marks.mesh;
    sheet.call = call, sheet.skin = skin.mesh, sheet.isCovered = false;
    decalCalls.push_back(call);
}

void SceneRenderer::uploadObjects() {
    for (size_t i = 0; i < objects.size(); ++i)
        if (uint32_t& colors = objects[i].colors) colors += uint32_t(objects.size() - i) - 1;
    objects.insert(objects.end(), ownColors.begin(), ownColors.end());
    int first = Painter::get().objects.add(objects.data(), objects.size());
    for (auto* calls : {&shadowCalls, &closeShadowCalls, &opaqueCalls, &transparentCalls, &decalCalls})
        for (DrawCall& call : *calls) call.firstObject += first;
    for (Item& item : items) item.object += first;
}

}
