#include "engine/ui/canvas.h"

#include "engine/graphics/camera.h"
#include "engine/ui/label.h"
#include "engine/ui/panels.h"
#include "engine/ui/screen_density.h"

#include <cmath>

namespace engine {

Canvas* Canvas::above(const SceneObject& object) { return object.inParents<Canvas>(); }

Canvas& Canvas::root() const {
    const Canvas* top = this;
    while (SceneObject* parent = top->object().parent()) {
        Canvas* outer = above(*parent);
        if (!outer) break;
        top = outer;
    }
    return const_cast<Canvas&>(*top);
}

Camera* Canvas::eventCamera() const {
    Canvas& top = root();
    if (top.renderMode == CanvasMode::Overlay) return nullptr;
    if (top.worldCamera) return top.worldCamera.get();
    return top.renderMode == CanvasMode::World ? Camera::main() : nullptr;
}

Rectangle& Canvas::rectangle() { return object().getOrAdd<Rectangle>(); }

Rect Canvas::pixelRect() const {
    Canvas& top = root();
    if (top.renderMode == CanvasMode::Camera && top.worldCamera) return top.worldCamera->pixelRect();
    return {0, 0, screenSize().x, screenSize().y};
}

void Canvas::placeOnScreen() {
    if (auto* scaler = object().get<CanvasScaler>(); scaler && scaler->isActive()) scaler->apply(*this);
    if (renderMode == CanvasMode::World || !isRoot() || scaleFactor <= 0) return;
    Rect pixels = pixelRect();
    Rectangle& rectangle = this->rectangle();
    Vector3 outer = object().parent() ? object().parent()->worldScale() : Vector3(1);
    float unit = scaleFactor;
    Pose pose{{pixels.width / 2, pixels.height / 2, 0}, noRotation};
    if (Camera* camera = renderMode == CanvasMode::Camera ? worldCamera.get() : nullptr) {
        SceneObject& eye = camera->object();
        float height = camera->orthographic ? 2 * camera->orthographicSize
                                            : 2 * planeDistance * std::tan(camera->fieldOfView * toRadians / 2);
        unit *= height / std::max(pixels.height, 1.0f);
        pose = {eye.position() + eye.forward() * planeDistance, eye.rotation()};
    }
    if (object().position() != pose.position || object().rotation() != pose.rotation) object().setPose(pose);
    Vector3 scale(unit);
    for (int axis = 0; axis < 3; ++axis)
        if (outer[axis] != 0) scale[axis] /= outer[axis]; // the parent of a hidden panel may have a scale of 0
    if (object().localScale() != scale) object().setLocalScale(scale);
    rectangle.driven = ~0u;
    if (rectangle.pivot() != Vector2(0.5f)) rectangle.setPivot(Vector2(0.5f));
    rectangle.setSizeDelta(Vector2(pixels.width, pixels.height) / scaleFactor);
}

void Canvas::forceUpdate() {
    auto& panels = World::current().part<Panels>();
    panels.layOut();
    panels.prepare();
}

// Makes the graphics below search for their canvas again.
static void redrawBelow(SceneObject& object) {
    for (Graphic* graphic : object.allInChildren<Graphic>()) graphic->onSizeChange();
}
void Canvas::onCreate() { rectangle(); }

void Canvas::onEnable() {
    world().part<Panels>().canvasesChanged = true;
    placeOnScreen();
    redrawBelow(object());
}

void Canvas::onDisable() {
    world().part<Panels>().canvasesChanged = true;
    Panels::changed(object());
}

void Canvas::onTreeChange() { redrawBelow(object()); }

struct Density {
    float value = 96;
};
static PerWorld<Density> density;
float& screenDensity() { return density->value; }

void CanvasScaler::apply(Canvas& canvas) {
    canvas.referencePixelsPerUnit = referencePixelsPerUnit;
    if (canvas.mode() == CanvasMode::World) {
        if (appliedPixelsPerUnit == dynamicPixelsPerUnit) return;
        appliedPixelsPerUnit = dynamicPixelsPerUnit;
        // The font size of plain labels depends on `dynamicPixelsPerUnit`.
        for (auto* label : object().allInChildren<PlainLabel>()) label->ForceMeshUpdate();
        return;
    }
    canvas.scaleFactor = scaleFactor;
    // A unit is a point, 1/72 inch. Sprites are made for 96 pixels per inch.
    if (uiScaleMode == Mode::ConstantPhysicalSize) {
        canvas.scaleFactor = screenDensity() / 72;
        canvas.referencePixelsPerUnit = referencePixelsPerUnit * 72 / 96;
    }
    if (uiScaleMode != Mode::ScaleWithScreenSize) return;
    Rect pixels = canvas.pixelRect();
    float across = pixels.width / std::max(referenceResolution.x, 1.0f),
          upright = pixels.height / std::max(referenceResolution.y, 1.0f);
    if (across <= 0 || upright <= 0) return;
    if (screenMatchMode == Match::Expand) canvas.scaleFactor = std::min(across, upright);
    else if (screenMatchMode == Match::Shrink) canvas.scaleFactor = std::max(across, upright);
    else canvas.scaleFactor = std::exp2(lerp(std::log2(across), std::log2(upright), matchWidthOrHeight));
}

void CanvasScaler::onEnable() {
    appliedPixelsPerUnit = 0;
    if (auto* canvas = object().get<Canvas>()) canvas->placeOnScreen();
}

void CanvasScaler::onDisable() {
    auto* canvas = object().get<Canvas>();
    if (canvas && canvas->mode() != CanvasMode::World) canvas->scaleFactor = 1;
}

CanvasGroup::Effect CanvasGroup::at(const SceneObject& object) {
    Effect effect;
    for (const SceneObject* o = &object; o; o = o->parent()) {
        auto* group = o->get<CanvasGroup>();
        if (!group || !group->isEnabled()) continue;
        effect.alpha *= group->alpha;
        effect.interactable &= group->interactable;
        effect.blocksRaycasts &= group->blocksRaycasts;
        if (group->ignoreParentGroups) break;
    }
    return effect;
}

static void groupChanged(SceneObject& object) {
    Panels::changed(object);
    for (Canvas* canvas : object.allInChildren<Canvas>()) Panels::changed(canvas->object());
}

void CanvasGroup::onEnable() { groupChanged(object()); }
void CanvasGroup::onDisable() { groupChanged(object()); }

// --- screen points

static Ray rayThrough(Vector2 screen, Camera* camera) {
    return camera ? camera->screenPointToRay({screen, 0}) : Ray{{screen, -1000}, forward};
}

std::optional<Vector3> worldPointOn(const Rectangle& rectangle, Vector2 screen, Camera* camera) {
    Ray ray = rayThrough(screen, camera);
    Vector3 normal = rectangle.object().forward();
    float towards = dot(ray.direction, normal);
    if (std::abs(towards) < 1e-6f) return {};
    float distance = dot(rectangle.object().position() - ray.origin, normal) / towards;
    if (distance < 0) return {};
    return ray.at(distance);
}

std::optional<Vector2> pointOn(const Rectangle& rectangle, Vector2 screen, Camera* camera) {
    auto point = worldPointOn(rectangle, screen, camera);
    if (!point) return {};
    return Vector2(rectangle.object().toLocal(*point));
}

bool isOver(const Rectangle& rectangle, Vector2 screen, Camera* camera) {
    auto point = pointOn(rectangle, screen, camera);
    return point && rectangle.rect().contains(*point);
}

Vector2 screenPoint(const Vector3& world, Camera* camera) {
    return camera ? Vector2(camera->worldToScreenPoint(world)) : Vector2(world);
}

}

DESCRIBE_ENUM(engine::CanvasMode, Overlay, Camera, World);
DESCRIBE(engine::Canvas, engine::Component) {
    FIELDS(renderMode, worldCamera, planeDistance, sortingOrder, overrideSorting, pixelPerfect, targetDisplay,
           scaleFactor, referencePixelsPerUnit);
    method<&Self::forceUpdate>("ForceUpdateCanvases");
}

DESCRIBE_ENUM(engine::CanvasScaler::Mode, ConstantPixelSize, ScaleWithScreenSize, ConstantPhysicalSize);
DESCRIBE_ENUM(engine::CanvasScaler::Match, WidthOrHeight, Expand, Shrink);
DESCRIBE(engine::CanvasScaler, engine::Component) {
    FIELDS(uiScaleMode, scaleFactor, referenceResolution, screenMatchMode, matchWidthOrHeight, referencePixelsPerUnit,
           dynamicPixelsPerUnit);
}

DESCRIBE(engine::CanvasGroup, engine::Component) { FIELDS(alpha, interactable, blocksRaycasts, ignoreParentGroups); }
