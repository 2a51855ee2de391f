/*
 * Caches the meshes of canvas elements, fades their tint and tests whether a pointer hits them. A
 * new colour or size clears isBuilt and tells Panels, and the next call of meshes runs the virtual
 * build once and keeps its result. The tint is not part of the meshes, so a fade reports a redraw
 * without building anything again.
 */
#include "engine/ui/graphic.h"

#include "engine/scene/lists.h"
#include "engine/ui/layout.h"
#include "engine/ui/panels.h"

namespace engine {

void UiMesh::addQuad(const Rect& place, const Rect& uvs, const Color& color) {
    // Indices count from the vertices already present, so that many quads can share one mesh.
    auto first = uint32_t(vertices.size());
    for (auto [x, y] : {std::pair{0, 0}, {0, 1}, {1, 1}, {1, 0}})
        vertices.push_back({{place.x + place.width * float(x), place.y + place.height * float(y), 0},
                            color,
                            {uvs.x + uvs.width * float(x), uvs.y + uvs.height * float(y)},
                            {}});
    for (uint32_t i : {0, 1, 2, 2, 3, 0}) indices.push_back(first + i);
}

Rectangle& Graphic::rectangle() const { return object().getOrAdd<Rectangle>(); }

void Graphic::setColor(const Color& color) {
    if (theColor == color) return;
    theColor = color;
    redraw();
}

void Graphic::setMaterial(Material* material) {
    theMaterial = material;
    Panels::changed(object());
}

void Graphic::build(std::vector<UiMesh>& meshes) {
    meshes.emplace_back().addQuad(rectangle().rect(), {0, 0, 1, 1}, theColor);
}

const std::vector<UiMesh>& Graphic::meshes() {
    if (isBuilt) return built;
    built.clear();
    // Set before the build, so that a redraw called during it clears the flag again and the next
    // call rebuilds.
    isBuilt = true;
    guarded("the picture of a " + classOf(*this).name, [&] { build(built); });
    return built;
}

void Graphic::redraw() {
    isBuilt = false;
    if (isActive()) Panels::redrawn(*this);
}

void Graphic::relayout() {
    if (isActive()) engine::relayout(object());
}

// --- tint

void Graphic::fadeTo(const Color& target, float seconds) {
    if (seconds <= 0) {
        fadeLength = 0;
        if (tint == target) return;
        tint = target;
        Panels::redrawn(*this);
        return;
    }
    // Starts from the tint shown now, so a fade that interrupts another one does not jump.
    tintFrom = tint;
    tintTo = target;
    fadeTime = 0;
    addOnce(world().part<Panels>().fading, Ref<Graphic>(this));
    fadeLength = seconds;
}

bool Graphic::stepFade(float passed) {
    if (fadeLength <= 0) return false;
    fadeTime += passed;
    // After 0.1 of 0.4 seconds, the tint is a quarter of the way. The clamp makes a late last step
    // end exactly on the target.
    tint = lerp(tintFrom, tintTo, clamp01(fadeTime / fadeLength));
    Panels::redrawn(*this);
    if (fadeTime >= fadeLength) fadeLength = 0;
    return fadeLength > 0;
}

// --- rays

bool Graphic::isHit(Vector2 screen, Camera* camera) const {
    auto point = pointOn(rectangle(), screen, camera);
    if (!point) return false;
    Rect r = rectangle().rect();
    const Vector4& inset = raycastPadding;
    // Positive padding shrinks the area and negative padding enlarges it: a width of 100 with 10
    // on the left and 30 on the right leaves 60.
    if (!Rect{r.x + inset.x, r.y + inset.y, r.width - inset.x - inset.z, r.height - inset.y - inset.w}.contains(*point))
        return false;
    bool ignoresGroups = false;
    for (const SceneObject* o = &object(); o; o = o->parent()) {
        for (Component* c : o->components()) {
            if (!c->isActive()) continue;
            if (auto* group = dynamic_cast<CanvasGroup*>(c)) {
                // A group that ignores its parents silences the groups further up, but masks and
                // filters up there still count.
                if (!ignoresGroups && !group->blocksRaycasts) return false;
                ignoresGroups |= group->ignoreParentGroups;
            }
            // A mask on the graphic's own object does not limit it, only those on objects above.
            if (c != this && maskable && (dynamic_cast<RectMask*>(c) || dynamic_cast<Mask*>(c)) && o != &object()) {
                auto* area = o->get<Rectangle>();
                if (area && !isOver(*area, screen, camera)) return false;
            }
            if (auto* filter = dynamic_cast<RaycastFilter*>(c);
                filter && !filter->IsRaycastLocationValid(screen, camera))
                return false;
        }
        // Tested after the components of this object, so a canvas that draws itself still applies
        // its own groups, masks and filters before the walk ends.
        if (auto* canvas = o->get<Canvas>(); canvas && canvas->drawsItself()) break;
    }
    return true;
}

void Graphic::onEnable() {
    rectangle();
    isBuilt = false;
    Panels::changed(object());
    relayout();
}

void Graphic::onDisable() {
    Panels::changed(object());
    // The free function is called because the member does nothing once the graphic is inactive.
    engine::relayout(object());
}

void Graphic::onSizeChange() {
    isBuilt = false;
    if (isActive()) Panels::changed(object());
}

void Graphic::onTreeChange() {
    onSizeChange();
    relayout();
}

void RectMask::onEnable() {
    object().getOrAdd<Rectangle>();
    Panels::changed(object());
}

void RectMask::onDisable() { Panels::changed(object()); }

void Mask::onEnable() {
    object().getOrAdd<Rectangle>();
    Panels::changed(object());
}

void Mask::onDisable() { Panels::changed(object()); }

}

DESCRIBE(engine::Graphic, engine::Component) {
    property<&Self::color, &Self::setColor>("color").isStored = true;
    property<&Self::material, &Self::setMaterial>("material").isStored = true;
    method<&Self::ownMaterial>("GetOwnMaterial");
    FIELDS(raycastTarget, raycastPadding, maskable);
    method<&Self::redraw>("SetVerticesDirty");
    method<&Self::relayout>("SetLayoutDirty");
    method<&Self::fadeTo>("CrossFadeColor");
    method<&Self::fadeAlphaTo>("CrossFadeAlpha");
}

DESCRIBE(engine::RectMask, engine::Component) { FIELDS(padding, softness); }

DESCRIBE(engine::Mask, engine::Component) { field<&Self::showMaskGraphic>("showMaskGraphic"); }
