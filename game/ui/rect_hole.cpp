/*
 * Gives the graphics on and below the object their own copies of one material, whose parameters
 * describe the component's rectangle less the padding in each graphic's local space. UpdateHole
 * rebuilds the list `cut` after every change: from the setters, on enabling, disabling and tree
 * changes, and through onFrame when the size differs. IsRaycastLocationValid applies the same
 * padding to the pointer's position, but not the rounded corners or the soft edge.
 */
#include "game/ui/rect_hole.h"

#include "engine/content/content.h"
#include "engine/graphics/camera.h"

using namespace engine;

Material* RectHole2D::defaultMaterial() {
    if (originalMaterial) return originalMaterial;
    originalMaterial = content().resource<Material>("HoleUIMat");
    if (!originalMaterial) throw Error("there is no material HoleUIMat");
    originalMaterial->setKeyword("UI_CLIP_HOLE", true);
    return originalMaterial;
}

void RectHole2D::UpdateHole() {
    if (object().isBuilding()) return; // content is still being loaded
    // With the old list moved out, an inactive component or a missing rectangle leaves `cut`
    // empty, so the last loop treats all former graphics as uncut.
    auto former = std::exchange(cut, {});
    if (Rectangle* own = rectTransform(); own && isActive()) { // scripts may have destroyed it
        previousSize = own->size();
        auto corners = own->worldCorners();
        for (Graphic* graphic : object().allInChildren<Graphic>(true)) {
            auto known = std::find_if(former.begin(), former.end(), [&](auto& one) { return one.first == graphic; });
            // A graphic that already had a hole keeps its copy, and only the parameters change.
            Keep<Material> material = known != former.end() ? known->second : defaultMaterial()->copy();
            // Corners 0 and 2 are opposite. With low (-50, -20), high (50, 20) and padding (5, 5,
            // 10, 10) the hole spans (-45, -15) to (40, 10).
            Vector3 low = graphic->object().toLocal(corners[0]), high = graphic->object().toLocal(corners[2]);
            material->setVector("_HoleRect", {low.x + holePadding.x, low.y + holePadding.y, high.x - holePadding.z,
                                              high.y - holePadding.w});
            material->setFloat("_HoleRadius", holeCornerRadius);
            material->setFloat("_HoleSoftness", holeSoftness);
            if (graphic->material() != material) graphic->setMaterial(material);
            cut.emplace_back(graphic, material);
        }
    }
    for (auto& [graphic, material] : former) { // restore graphics that no longer have a hole
        bool isCut = std::any_of(cut.begin(), cut.end(), [&](auto& one) { return one.first == graphic; });
        // A material that other code has set in the meantime stays.
        if (graphic && !isCut && graphic->material() == material) graphic->setMaterial(nullptr);
    }
}

void RectHole2D::onFrame() {
    Rectangle* own = rectTransform();
    Vector2 grown = own ? own->size() - previousSize : Vector2(0);
    if (dot(Vector3(grown, 0), Vector3(grown, 0)) >= 1e-10f) UpdateHole();
}

bool RectHole2D::IsRaycastLocationValid(Vector2 screen, Camera* camera) {
    Rectangle* own = rectTransform();
    if (!own || !isActive()) return true;
    auto point = pointOn(*own, screen, camera);
    if (!point) return true;
    Rect r = own->rect();
    // The width loses both margins: 100 less 5 and 10 leaves 85.
    return !Rect{r.x + holePadding.x, r.y + holePadding.y, r.width - holePadding.x - holePadding.z,
                 r.height - holePadding.y - holePadding.w}
                .contains(*point);
}

DESCRIBE(RectHole2D, engine::Component) {
    property<&Self::padding, &Self::setPadding>("padding").isStored = true;
    property<&Self::softness, &Self::setSoftness>("softness").isStored = true;
    property<&Self::cornerRadius, &Self::setCornerRadius>("cornerRadius").isStored = true;
    PROPERTIES(rectTransform, defaultMaterial);
    METHODS(IsRaycastLocationValid);
}

DESCRIBE(RaycastOnly, engine::Image) {}
