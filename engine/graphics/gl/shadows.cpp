/*
 * Fits the main light's shadow map to a camera and fills it with depth, partly by copying from a
 * larger cached map of objects that have stayed unchanged for a while. In each view, `place` comes
 * first, then `mustDraw` for the objects, then `forgetUnseen`, and finally `draw`. `mustDraw`
 * moves unchanged objects into the cache and leaves the others to its caller, whose draw calls go
 * to `draw`. Additions, changes and removals only widen `staleArea`, which `drawStill` redraws in
 * one go. Both maps share rotation, texel size and depth range, so that cached depth can be copied
 * as it is.
 */
#include "engine/graphics/gl/shadows.h"

#include <algorithm>
#include <typeinfo>
#include <utility>

namespace engine::gl {

static constexpr int maxSize = 4096; // texels; supported by every GPU
// One bit for each slot in the 32-bit mask `Still::slots`.
static constexpr int maxSlots = 32;

bool hasOwnShadowPass(const Material& material) {
    static const Property clip("_AlphaClip"), dissolve("_UseDissolve");
    // Both properties act as switches, hence 0.5. A cut-out material whose shader has no "Shadow"
    // pass counts as an ordinary one and may enter the cached map.
    return (material.getFloat(clip) > 0.5f || material.getFloat(dissolve) > 0.5f) && material.shader() &&
           material.shader()->pass("Shadow") >= 0;
}

// --- placement, in steps of whole texels, so that shadows don't flicker

static Vector3 onGrid(Vector3 point, float texel) {
    // With texels of 0.5, x = 1.3 becomes round(2.6) * 0.5 = 1.5. Depth isn't divided into texels,
    // so z stays as it is.
    return {std::round(point.x / texel) * texel, std::round(point.y / texel) * texel, point.z};
}

void ShadowMap::place(const Camera& camera, const Light& light, float wantedRadius, int wantedSize, bool keeps) {
    // An even size, so that the centre lies between two texels, like that of the cached map.
    size = std::clamp(wantedSize, 256, maxSize) / 2 * 2;
    radius = wantedRadius;
    texel = 2 * radius / float(size);
    turned = inverse(light.object().rotation());
    Vector3 eye = camera.object().position();
    // For a camera that looks across the light, the map reaches 1.6 radii ahead and 0.4 radii
    // behind.
    middle = onGrid(turned * (eye + camera.object().forward() * (radius * 0.6f)), texel);
    // The cached map has twice as many texels per side, so views of more than 2048 texels do
    // without it.
    keepsStill = keeps && size * 2 <= maxSize;
    // Has to come before `view`, because it replaces the depth of `middle`.
    if (keepsStill) placeStill(turned * eye);
    view = placement(-middle, turned, Vector3(1));
    projection = orthographic(radius, 1, -depth, depth);
    ++viewNumber;
}

Matrix ShadowMap::matrix() const { return placement(Vector3(0.5f), noRotation, Vector3(0.5f)) * projection * view; }

bool ShadowMap::mayReach(const Bounds& bounds) const {
    // The cached map reaches 2 radii from its centre, which lies within 1 radius of `middle` on
    // each axis: 3 in total. The length of the extents covers the object however the light is
    // turned.
    Vector3 off = glm::abs(turned * bounds.center - middle);
    return std::max(off.x, off.y) <= radius * 3 + glm::length(bounds.extents); // the cached map extends to 3 radii
}

// Centres the cached map on the player, so that it still covers the view when they turn.
void ShadowMap::placeStill(const Vector3& eye) {
    bool isSame = stillTurned == turned && stillTexel == texel && stillSize == size;
    if (!isSame) {
        stillTurned = turned, stillTexel = texel, stillSize = size;
        for (auto& [renderer, one] : still)
            one.isDrawn = false, one.unchangedViews = 0; // while the light turns, no object becomes static
    }
    // The view has to lie within the cached map. With a radius of 20, that map reaches 40 from its
    // centre, and a view that is 20 off to the side ends at 40 as well.
    Vector3 reach(radius, radius, depth / 5), off = glm::abs(middle - stillMiddle);
    if (!isSame || off.x > reach.x || off.y > reach.y || off.z > reach.z) {
        stillMiddle = onGrid(glm::clamp(eye, middle - reach * 0.9f, middle + reach * 0.9f),
                             texel); // 0.9 leaves a margin, so that a few steps don't move the map again
        // After a mere move, objects remain in the cache: `place` doesn't depend on the centre, so
        // `drawStill` can draw them again without a new wait.
        invalidate(all());
    }
    // Copied depth is only valid if both maps measure it from the same plane.
    middle.z = stillMiddle.z;
}

// --- static objects

static uint32_t castingSlots(const Renderer& renderer, const Mesh& mesh) { // 0 if a material has its own shadow pass
    // Materials may outnumber submeshes; `drawStill` then draws the last submesh for the surplus
    // slots.
    int count = std::max(mesh.submeshCount(), int(renderer.sharedMaterials().size()));
    if (count > maxSlots) return 0;
    uint32_t slots = 0;
    for (int slot = 0; slot < count; ++slot) {
        const Material* material = renderer.sharedMaterial(slot);
        if (!material) material = &renderer.defaultMaterial();
        if (hasOwnShadowPass(*material)) return 0;
        if (material->renderQueue() <= lastOpaqueQueue) slots |= 1u << slot;
    }
    return slots;
}

// Call this once per renderer and view, because each call counts as one unchanged view.
bool ShadowMap::isStill(Renderer& renderer, const Bounds& bounds) {
    if (typeid(renderer) != typeid(MeshRenderer)) return false; // other renderers change their shape
    Mesh* mesh = renderer.shownMesh();
    if (!mesh || mesh->vertices.empty()) return false;
    const SceneObject& object = renderer.object();
    uint32_t slots = castingSlots(renderer, *mesh), version = mesh->version();
    Still& one = still[&renderer];
    one.viewNumber = viewNumber;
    // A new transform version alone isn't a change: an object that was set to the same pose again
    // has an equal matrix.
    bool isSame = one.renderer.get() == &renderer && one.mesh.get() == mesh && one.meshVersion == version &&
                  one.slots == slots &&
                  (one.transformVersion == object.transformVersion() || one.matrix == object.matrix());
    one.transformVersion = object.transformVersion();
    // The old place is marked before the entry is overwritten, or the former shadow would remain.
    // Patience grows from 30 to 60, 120, 240 and at last 480.
    if (!isSame) {
        // Waits longer for objects that move now and then, such as a clock's hand.
        if (one.isDrawn) invalidate(one.place), one.patience = std::min(one.patience * 2, 480);
        one.renderer = renderer;
        one.mesh = mesh;
        one.meshVersion = version;
        one.slots = slots;
        one.matrix = object.matrix();
        one.unchangedViews = 0;
        one.isDrawn = false;
    }
    // With a patience of 30, the view that saw the change counts as the first, and the 31st puts
    // the object into the cache. Without casting slots it never gets there.
    if (!one.isDrawn && slots && ++one.unchangedViews > one.patience) {
        one.place = bounds.transformed(placement(Vector3(0), turned, Vector3(1)));
        invalidate(one.place);
        one.isDrawn = true;
    }
    return one.isDrawn;
}

void ShadowMap::invalidate(const Bounds& place) {
    // `staleArea` has a meaning only while `isStale` is set: the first call replaces it, and later
    // ones extend it to a box around all changes.
    if (std::exchange(isStale, true)) staleArea.include(place);
    else staleArea = place;
}

void ShadowMap::forgetUnseen() {
    // Views without the cache don't stamp the entries, so going on would drop them all.
    if (!keepsStill) return;
    hasStill = false;
    std::erase_if(still, [&](auto& entry) {
        const Still& one = entry.second;
        if (one.viewNumber != viewNumber && one.isDrawn) invalidate(one.place);
        hasStill |= one.viewNumber == viewNumber && one.isDrawn;
        return one.viewNumber != viewNumber;
    });
}

bool ShadowMap::mustDraw(Renderer& renderer, const Bounds& bounds) {
    if (keepsStill && isStill(renderer, bounds)) return false;
    // `view` moves `middle` to the origin, so the map's box is centred there.
    return bounds.transformed(view).intersects({Vector3(0), {radius, radius, depth}});
}

// --- drawing

bool ShadowMap::Map::resize(int wanted, bool isRead) {
    if (texture && size == wanted) return false;
    // `glTexStorage2D` fixes a texture's size for good, so another size needs a new texture.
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
    if (takesStill) drawStill(shadow);
    glBindFramebuffer(GL_FRAMEBUFFER, map.framebuffer);
    if (takesStill) {
        // Both centres lie on the texel grid, so their distance is a whole number of texels. With
        // a size of 1024 and a view 100 texels to the right, x = 100 + 512 = 612, and texels 612
        // to 1636 of 2048 are copied.
        int x = int(std::lround((middle.x - stillMiddle.x) / texel)) + size / 2,
            y = int(std::lround((middle.y - stillMiddle.y) / texel)) + size / 2;
        glBindFramebuffer(GL_READ_FRAMEBUFFER, stillMap.framebuffer);
        glBlitFramebuffer(x, y, x + size, y + size, 0, 0, size, size, GL_DEPTH_BUFFER_BIT, GL_NEAREST);
    }
    painter.setViewport({0, 0, float(size), float(size)});
    // The copy replaces every texel; without it, the previous view's depth has to be cleared.
    if (!takesStill) painter.clear(false, true, {});
    painter.setView(view, projection);
    for (const DrawCall& call : moving) painter.draw(call);
}

// Updates the cached map, but only where a static object was added, removed or changed.
void ShadowMap::drawStill(Material& shadow) {
    if (stillMap.resize(size * 2, false)) invalidate(all());
    if (!isStale) return;
    // The scissor rectangle below extends up to 2 texels beyond the area, so objects there lose
    // depth too and must be redrawn. The large z takes in every depth, since clearing does the
    // same.
    Bounds part{staleArea.center, {staleArea.extents.x + 2 * texel, staleArea.extents.y + 2 * texel, 1000}};
    std::vector<const Still*> wanted; // sorted, so that equal objects share a draw call
    for (auto& [renderer, one] : still)
        if (one.isDrawn && one.place.intersects(part) && one.place.intersects(all())) wanted.push_back(&one);
    std::ranges::sort(wanted, {}, [](const Still* one) { return std::pair(one->mesh.get(), one->slots); });
    std::vector<ObjectValues> objects;
    // Follows the order of `wanted`, so that an index there is also the index in `stillObjects`.
    for (const Still* one : wanted) objects.push_back(ObjectValues::of(one->matrix));
    stillObjects.restart();
    stillObjects.add(objects.data(), objects.size());

    Painter& painter = Painter::get();
    auto texels = [&](float from, float to) { // with a margin of one texel
        // From 10.3 to 12.6 texels gives 9 to 14, thus a width of 5. An area outside of the map is
        // clamped to a width of 0.
        int first = std::clamp(int(std::floor(from / texel)) - 1, 0, stillMap.size),
            last = std::clamp(int(std::ceil(to / texel)) + 1, 0, stillMap.size);
        return std::pair(first, last - first);
    };
    Vector3 corner = all().min();
    auto [x, width] = texels(staleArea.min().x - corner.x, staleArea.max().x - corner.x);
    auto [y, height] = texels(staleArea.min().y - corner.y, staleArea.max().y - corner.y);
    glBindFramebuffer(GL_FRAMEBUFFER, stillMap.framebuffer);
    painter.setViewport({0, 0, float(stillMap.size), float(stillMap.size)});
    // The scissor test limits the clearing as well, while the viewport stays whole, so that
    // redrawn objects hit the same texels as before.
    glEnable(GL_SCISSOR_TEST);
    glScissor(x, y, width, height);
    painter.clear(false, true, {});
    painter.setView(placement(-stillMiddle, turned, Vector3(1)), orthographic(radius * 2, 1, -depth, depth));
    for (size_t i = 0, end; i < wanted.size(); i = end) {
        const Still& one = *wanted[i];
        for (end = i + 1; end < wanted.size() && wanted[end]->mesh == one.mesh && wanted[end]->slots == one.slots;)
            ++end;
        for (int slot = 0; slot < maxSlots; ++slot) {
            if (!(one.slots >> slot & 1)) continue;
            // With 2 submeshes and 3 materials, slot 2 draws submesh 1 again.
            int submesh = std::min(slot, one.mesh->submeshCount() - 1);
            painter.draw({one.mesh.get(), &shadow, submesh, 0, nullptr, nullptr, int(i), int(end - i)}, stillObjects);
        }
    }
    // The scissor test would also clip the copy that follows in `draw`.
    glDisable(GL_SCISSOR_TEST);
    isStale = false;
}

}
