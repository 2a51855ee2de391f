#include "engine/graphics/gl/shadows.h"

#include <algorithm>
#include <typeinfo>
#include <utility>

namespace engine::gl {

static constexpr int widest = 4096; // texels that every GPU has
static constexpr int mostSlots = 32;

bool castsItsOwnWay(const Material& material) {
    static const Property clip("_AlphaClip"), dissolve("_UseDissolve");
    return (material.getFloat(clip) > 0.5f || material.getFloat(dissolve) > 0.5f) && material.shader() &&
           material.shader()->pass("Shadow") >= 0;
}

// --- where it lies; it moves in whole texels, so that edges stand still

static Vector3 onGrid(Vector3 point, float texel) {
    return {std::round(point.x / texel) * texel, std::round(point.y / texel) * texel, point.z};
}

void ShadowMap::place(const Camera& camera, const Light& light, const PipelineAsset& pipeline, bool keeps) {
    size = std::clamp(pipeline.shadowMapSize, 256, widest) / 2 *
           2; // its middle lies between two texels, as that of the wider map
    radius = std::max(pipeline.shadowDistance, 1.0f) * 0.6f;
    texel = 2 * radius / float(size);
    turned = inverse(light.object().rotation());
    Vector3 eye = camera.object().position();
    middle = onGrid(turned * (eye + camera.object().forward() * (radius * 0.6f)), texel);
    keepsStill = keeps && size * 2 <= widest;
    if (keepsStill) placeStill(turned * eye);
    view = placement(-middle, turned, Vector3(1));
    projection = orthographic(radius, 1, -depth, depth);
    ++turn;
}

// Around the player: as he turns, what lies ahead of him stays on it.
void ShadowMap::placeStill(const Vector3& eye) {
    bool isSame = stillTurned == turned && stillTexel == texel && stillSize == size;
    if (!isSame) {
        stillTurned = turned, stillTexel = texel, stillSize = size;
        for (auto& [renderer, one] : still)
            one.isDrawn = false, one.stoodFor = 0; // a light that turns never lets them be still
    }
    Vector3 reach(radius, radius, depth / 5), off = glm::abs(middle - stillMiddle);
    if (!isSame || off.x > reach.x || off.y > reach.y || off.z > reach.z) {
        stillMiddle = onGrid(glm::clamp(eye, middle - reach * 0.9f, middle + reach * 0.9f),
                             texel); // with room for the next steps
        soil(all());
    }
    middle.z = stillMiddle.z;
}

// --- what stands still

static uint32_t castingSlots(const Renderer& renderer, const Mesh& mesh) { // none where one casts its own way
    int count = std::max(mesh.submeshCount(), int(renderer.sharedMaterials().size()));
    if (count > mostSlots) return 0;
    uint32_t slots = 0;
    for (int slot = 0; slot < count; ++slot) {
        const Material* material = renderer.sharedMaterial(slot);
        if (!material) material = &renderer.usualMaterial();
        if (castsItsOwnWay(*material)) return 0;
        if (material->renderQueue() <= lastOpaqueQueue) slots |= 1u << slot;
    }
    return slots;
}

bool ShadowMap::isStill(Renderer& renderer, const Bounds& bounds) {
    if (typeid(renderer) != typeid(MeshRenderer)) return false; // others bend
    Mesh* mesh = renderer.shownMesh();
    if (!mesh || mesh->vertices.empty()) return false;
    const SceneObject& object = renderer.object();
    uint32_t slots = castingSlots(renderer, *mesh), version = mesh->version();
    Still& one = still[&renderer];
    one.turn = turn;
    bool isSame = one.renderer.get() == &renderer && one.mesh.get() == mesh && one.meshVersion == version &&
                  one.slots == slots && (one.placeVersion == object.placeVersion() || one.matrix == object.matrix());
    one.placeVersion = object.placeVersion();
    if (!isSame) {
        if (one.isDrawn)
            soil(one.place), one.patience = std::min(one.patience * 2, 480); // a clock's hand rests between its steps
        one.renderer = renderer, one.mesh = mesh, one.meshVersion = version, one.slots = slots,
        one.matrix = object.matrix();
        one.stoodFor = 0, one.isDrawn = false;
    }
    if (!one.isDrawn && slots && ++one.stoodFor > one.patience) {
        one.place = bounds.transformed(placement(Vector3(0), turned, Vector3(1)));
        soil(one.place);
        one.isDrawn = true;
    }
    return one.isDrawn;
}
void ShadowMap::soil(const Bounds& place) {
    if (std::exchange(isSoiled, true)) soiled.include(place);
    else soiled = place;
}
void ShadowMap::forgetOthers() {
    if (!keepsStill) return;
    hasStill = false;
    std::erase_if(still, [&](auto& entry) {
        const Still& one = entry.second;
        if (one.turn != turn && one.isDrawn) soil(one.place);
        hasStill |= one.turn == turn && one.isDrawn;
        return one.turn != turn;
    });
}

bool ShadowMap::wants(Renderer& renderer, const Bounds& bounds) {
    if (keepsStill && isStill(renderer, bounds)) return false;
    return bounds.transformed(view).intersects({Vector3(0), {radius, radius, depth}});
}

// --- drawing

bool ShadowMap::Map::resize(int wanted, bool isRead) {
    if (texture && size == wanted) return false;
    texture = Name(Kind::Texture), framebuffer = Name(Kind::Framebuffer);
    size = wanted;
    glActiveTexture(GL_TEXTURE0 + shadowUnit);
    glBindTexture(GL_TEXTURE_2D, texture);
    glTexStorage2D(GL_TEXTURE_2D, 1, GL_DEPTH_COMPONENT24, size, size);
    auto set = [](GLenum what, GLenum value) { glTexParameteri(GL_TEXTURE_2D, what, GLint(value)); };
    if (isRead) {
        set(GL_TEXTURE_MIN_FILTER, GL_LINEAR), set(GL_TEXTURE_MAG_FILTER, GL_LINEAR);
        set(GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE), set(GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
        set(GL_TEXTURE_COMPARE_MODE, GL_COMPARE_REF_TO_TEXTURE), set(GL_TEXTURE_COMPARE_FUNC, GL_LEQUAL);
    }
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, texture, 0);
    return true;
}

void ShadowMap::draw(const std::vector<DrawCall>& moving, Material& shadow) {
    Painter& painter = Painter::get();
    bool takesStill = keepsStill && hasStill;
    map.resize(size, true);
    painter.setShadowMap(0); // nobody may read it now
    if (takesStill) drawStill(shadow);
    glBindFramebuffer(GL_FRAMEBUFFER, map.framebuffer);
    if (takesStill) {
        int x = int(std::lround((middle.x - stillMiddle.x) / texel)) + size / 2,
            y = int(std::lround((middle.y - stillMiddle.y) / texel)) + size / 2;
        glBindFramebuffer(GL_READ_FRAMEBUFFER, stillMap.framebuffer);
        glBlitFramebuffer(x, y, x + size, y + size, 0, 0, size, size, GL_DEPTH_BUFFER_BIT, GL_NEAREST);
    }
    painter.setViewport({0, 0, float(size), float(size)});
    if (!takesStill) painter.clear(false, true, {});
    painter.setView(view, projection);
    for (const DrawCall& call : moving) painter.draw(call);
    painter.setShadowMap(map.texture);
}

// Only where something came, went or changed.
void ShadowMap::drawStill(Material& shadow) {
    if (stillMap.resize(size * 2, false)) soil(all());
    if (!isSoiled) return;
    Bounds part{soiled.center, {soiled.extents.x + 2 * texel, soiled.extents.y + 2 * texel, 1000}};
    std::vector<const Still*> wanted; // the same ones side by side, to be drawn at once
    for (auto& [renderer, one] : still)
        if (one.isDrawn && one.place.intersects(part) && one.place.intersects(all())) wanted.push_back(&one);
    std::ranges::sort(wanted, {}, [](const Still* one) { return std::pair(one->mesh.get(), one->slots); });
    std::vector<ObjectValues> objects;
    for (const Still* one : wanted) objects.push_back(ObjectValues::of(one->matrix));
    stillObjects.restart();
    stillObjects.add(objects.data(), objects.size());

    Painter& painter = Painter::get();
    auto texels = [&](float from, float to) { // with one more around them
        int first = std::clamp(int(std::floor(from / texel)) - 1, 0, stillMap.size),
            last = std::clamp(int(std::ceil(to / texel)) + 1, 0, stillMap.size);
        return std::pair(first, last - first);
    };
    Vector3 corner = all().min();
    auto [x, width] = texels(soiled.min().x - corner.x, soiled.max().x - corner.x);
    auto [y, height] = texels(soiled.min().y - corner.y, soiled.max().y - corner.y);
    glBindFramebuffer(GL_FRAMEBUFFER, stillMap.framebuffer);
    painter.setViewport({0, 0, float(stillMap.size), float(stillMap.size)});
    glEnable(GL_SCISSOR_TEST);
    glScissor(x, y, width, height);
    painter.clear(false, true, {});
    painter.setView(placement(-stillMiddle, turned, Vector3(1)), orthographic(radius * 2, 1, -depth, depth));
    for (size_t i = 0, end; i < wanted.size(); i = end) {
        const Still& one = *wanted[i];
        for (end = i + 1; end < wanted.size() && wanted[end]->mesh == one.mesh && wanted[end]->slots == one.slots;)
            ++end;
        for (int slot = 0; slot < mostSlots; ++slot) {
            if (!(one.slots >> slot & 1)) continue;
            int submesh = std::min(slot, one.mesh->submeshCount() - 1);
            painter.draw({one.mesh.get(), &shadow, submesh, 0, nullptr, nullptr, int(i), int(end - i)}, stillObjects);
        }
    }
    glDisable(GL_SCISSOR_TEST);
    isSoiled = false;
}

}
