#include "engine/ui/event_system.h"

#include "engine/graphics/camera.h"
#include "engine/physics/physics.h"
#include "engine/ui/panel_place.h"

#include <algorithm>
#include <tuple>

namespace engine {

SceneObject* UiEvent::selectedObject() const {
    EventSystem* system = *EventSystem::current;
    return system ? system->currentSelectedGameObject() : nullptr;
}

static Camera* cameraOf(const PointerHit& hit) { return hit.module ? hit.module->eventCamera() : nullptr; }
Camera* PointerEvent::cameraFor(Camera* own) const {
    return isOnScreen && own && !own->isEnabled() ? Camera::main() : own;
}
Camera* PointerEvent::enterEventCamera() const { return cameraFor(cameraOf(pointerCurrentRaycast)); }
Camera* PointerEvent::pressEventCamera() const { return cameraFor(cameraOf(pointerPressRaycast)); }

// --- finding the objects under a pointer

Camera* GraphicRaycaster::eventCamera() {
    auto* canvas = object().get<Canvas>();
    return canvas ? canvas->eventCamera() : nullptr;
}

int GraphicRaycaster::sortOrder() const {
    auto* canvas = object().get<Canvas>();
    return canvas && canvas->mode() == CanvasMode::Overlay ? 1 : 0;
}

void GraphicRaycaster::raycast(PointerEvent& data, std::vector<PointerHit>& hits) {
    auto* canvas = object().get<Canvas>();
    CanvasDrawing* drawing = canvas && canvas->isActive() ? world().part<Panels>().drawingOf(object()) : nullptr;
    if (!drawing || !drawing->root) return;
    Camera* camera = data.cameraFor(canvas->eventCamera());
    if (!camera && canvas->mode() == CanvasMode::World) return; // no camera shows the canvas

    // Most graphics lie in their canvas's plane. The pointer's position on this plane rules out nearly all of them.
    auto& plane = drawing->root->object().getOrAdd<Rectangle>();
    auto onPlane = pointOn(plane, data.position, camera);
    Ray ray = camera ? camera->screenPointToRay({data.position, 0}) : Ray{{data.position, 0}, forward};
    for (size_t i = drawing->items.size(); i-- > 0;) {
        const CanvasDrawing::Item& item = drawing->items[i];
        Graphic* graphic = item.graphic;
        if (!graphic || !graphic->raycastTarget || !item.receivesRaycasts || !graphic->isActive()) continue;
        if (item.isFlat && graphic->raycastPadding == Vector4(0) && !(onPlane && item.bounds.contains(*onPlane)))
            continue;
        if (ignoreReversedGraphics && dot(graphic->object().forward(), ray.direction) <= 0) continue;
        if (!graphic->isHit(data.position, camera) || graphic->canvas() != canvas) continue;
        auto point = worldPointOn(graphic->rectangle(), data.position, camera);
        if (!point) continue;
        PointerHit hit;
        hit.gameObject = graphic->object();
        hit.module = this;
        hit.distance = camera ? distance(ray.origin, *point) : 0;
        hit.depth = int(i);
        hit.sortingOrder = drawing->sortingOrder();
        hit.worldPosition = *point;
        hit.worldNormal = -graphic->object().forward();
        hit.screenPosition = data.position;
        hits.push_back(hit);
    }
}

namespace {
struct StruckPanel : PanelPlace {
    Vector3 point{0}; // of the nearest hit
};
}

// Sorts the canvases under a pointer like their picture. The nearest one is in front, except where canvases touch: of
// those in the same plane the later one, and of intersecting ones the one that covers the other in the player's view.
static void sortAsDrawn(Panels& panels, std::vector<StruckPanel>& struck) {
    const Camera* viewer = Camera::main();
    auto shown = [&](const PanelPlace& panel) {
        auto& places = panels.placesFor(*viewer);
        auto found = std::ranges::find(places, panel.drawing, &PanelPlace::drawing);
        return found == places.end() ? panel : *found;
    };
    bringForward(struck, [&](const StruckPanel& a, const StruckPanel& b) {
        if (a.isInPlaneOf(b)) return a.isLaterThan(b);
        return viewer && a.intersects(b) && a.hides(b.point, viewer->object().position()) &&
               shown(a).isDrawnAfter(shown(b));
    });
}

// Removes panels behind colliders; otherwise a player who points at a patient would press the button behind the
// patient. Menus, which have a higher sorting order, always stay within reach, because the game may be paused until
// they are closed.
void EventSystem::removeCovered(const PointerEvent& data, std::vector<PointerHit>& hits) {
    if (!coveringLayers || !data.isOnScreen) return;
    std::erase_if(hits, [&](const PointerHit& hit) {
        if (hit.sortingOrder > 0) return false;
        auto* canvas = hit.module->object().get<Canvas>();
        Camera* camera = canvas && canvas->mode() == CanvasMode::World ? data.cameraFor(cameraOf(hit)) : nullptr;
        if (!camera) return false;
        Vector3 eye = camera->object().position();
        return bool(world().part<Physics>().line(eye, hit.worldPosition, coveringLayers, Triggers::Ignore));
    });
}

void EventSystem::RaycastAll(PointerEvent& data, std::vector<PointerHit>& hits) {
    hits.clear();
    world().each<Raycaster>([&](Raycaster& caster) {
        if (caster.isActive()) caster.raycast(data, hits);
    });
    removeCovered(data, hits);
    Panels& panels = world().part<Panels>();
    auto drawingOf = [&](const PointerHit& hit) { return panels.drawingOf(hit.module->object()); };
    std::vector<StruckPanel> struck; // the canvases in the world
    auto find = [&](const CanvasDrawing* drawing) { return std::ranges::find(struck, drawing, &PanelPlace::drawing); };
    for (const PointerHit& hit : hits) {
        const CanvasDrawing* drawing = drawingOf(hit);
        if (!drawing || !drawing->mesh || drawing->isOverlay()) continue;
        auto known = find(drawing);
        if (known == struck.end()) known = struck.insert(known, {PanelPlace::of(*drawing)});
        else if (known->distance <= hit.distance) continue;
        known->distance = hit.distance, known->point = hit.worldPosition;
    }
    if (struck.size() > 1) sortAsDrawn(panels, struck);
    // Smaller keys are in front. At the same distance, later canvases and graphics cover earlier ones.
    std::ranges::stable_sort(hits, {}, [&](const PointerHit& hit) {
        const CanvasDrawing* drawing = drawingOf(hit);
        auto panel = find(drawing);
        return std::tuple(-hit.module->sortOrder(), -hit.sortingOrder,
                          panel == struck.end() ? hit.distance : panel->distance,
                          drawing ? -int64_t(drawing->number) : 0, -hit.depth);
    });
}

// --- the event system

EventSystem& EventSystem::require() {
    if (EventSystem* existing = *current) return *existing;
    SceneObject& object = World::current().create("EventSystem");
    object.add<ScreenInput>();
    return object.add<EventSystem>();
}

void EventSystem::onEnable() { current.take(*this); }

void EventSystem::onDisable() {
    if (*current && *current != this) return;
    SetSelectedGameObject(nullptr); // otherwise a text field would keep the keys
    current = nullptr;
    world().each<EventSystem>([&](EventSystem& other) {
        if (&other != this && other.isActive() && !other.isBeingDestroyed()) current.take(other);
    });
    for (auto& module : modules())
        if (module) module->releaseAll(); // otherwise a press would go on after its button was released
}

std::vector<Ref<InputModule>> EventSystem::modules() const {
    std::vector<Ref<InputModule>> found;
    for (Component* c : object().components())
        if (auto* module = dynamic_cast<InputModule*>(c)) found.emplace_back(module);
    return found;
}

void EventSystem::onStart() {
    if (firstSelectedGameObject) SetSelectedGameObject(firstSelectedGameObject);
}

void EventSystem::onFrame() {
    if (*current != this) return;
    for (auto& module : modules())
        if (module && module->isActive())
            guarded("the pointers of a " + classOf(*module).name, [&] { module->Process(); });
}

void EventSystem::SetSelectedGameObject(SceneObject* object) {
    if (selecting || selected == object) return;
    selecting = true;
    Keep<UiEvent> event = make<UiEvent>();
    send<DeselectHandler>(selected, *event);
    selected = object;
    send<SelectHandler>(selected, *event);
    selecting = false;
}

bool EventSystem::IsPointerOverGameObject(int pointerId) const {
    for (auto& module : modules())
        if (PointerEvent* event = module->pointer(pointerId); event && event->pointerEnter) return true;
    return false;
}

// --- entering and leaving

const PointerHit* InputModule::firstHit(const std::vector<PointerHit>& hits) {
    for (const PointerHit& hit : hits)
        if (hit.gameObject) return &hit;
    return nullptr;
}

void InputModule::handlePointerExitAndEnter(PointerEvent& data, SceneObject* now) {
    if (now && data.pointerEnter == now) {
        if (data.IsPointerMoving())
            for (size_t i = 0; i < data.hovered.size(); ++i) send<PointerMoveHandler>(data.hovered[i], data);
        return;
    }
    // First notify the objects that the pointer has left, from the innermost outwards, then those that it has entered.
    auto before = std::move(data.hovered);
    data.hovered.clear();
    data.pointerEnter = now;
    for (auto& object : before)
        if (object && !(now && now->isBelow(*object))) send<PointerExitHandler>(object, data);
    for (SceneObject* o = now; o; o = o->parent()) data.hovered.push_back(o);
    auto entered = data.hovered;
    for (auto& object : entered)
        if (object && std::find(before.begin(), before.end(), object) == before.end())
            send<PointerEnterHandler>(object, data);
}

// --- double clicks

void InputModule::click(SceneObject* object, PointerEvent& data) {
    if (!object) return;
    data.lastClicked = object;
    data.lastClickEnd = world().clock.unscaledTime;
    send<PointerClickHandler>(object, data);
    data.pressPosition = data.position; // compared with the next press
}

bool InputModule::isDoubleClickOnAnother(PointerEvent& data, const std::vector<PointerHit>& hits) const {
    constexpr double reactionTime = 0.3; // seconds: nobody presses a new button sooner on purpose
    constexpr float sway = 0.1f;         // of the screen's shorter side, between two taps of a finger
    double now = world().clock.unscaledTime;
    if (data.lastClickEnd < 0 || now - data.lastClickEnd > reactionTime) return false;
    if (data.lastClicked && data.lastClicked->isActive()) {
        auto isOnClicked = [&](const PointerHit& hit) {
            return hit.gameObject && hit.gameObject->isBelow(*data.lastClicked);
        };
        const PointerHit* front = firstHit(hits);
        bool isCovered = front && !isOnClicked(*front) && std::any_of(hits.begin(), hits.end(), isOnClicked);
        if (!isCovered) return false;
    } else if (distance(data.position, data.pressPosition) > sway * std::min(screenSize().x, screenSize().y)) {
        return false;
    }
    data.lastClickEnd = now; // some players click three times
    return true;
}

}

DESCRIBE(engine::PointerHit, engine::Record) {
    using Self = engine::PointerHit;
    FIELDS(gameObject, module, distance, depth, sortingOrder, worldPosition, worldNormal, screenPosition);
    PROPERTIES(isValid);
}

DESCRIBE(engine::UiEvent, engine::Object) {
    FIELDS(used);
    PROPERTIES(selectedObject);
    METHODS(Use);
}

DESCRIBE_ENUM(engine::PointerButton, Left, Right, Middle);
DESCRIBE(engine::PointerEvent, engine::UiEvent) {
    FIELDS(pointerId, button, position, delta, pressPosition, scrollDelta, pointerCurrentRaycast, pointerPressRaycast,
           pointerEnter, pointerPress, rawPointerPress, pointerClick, pointerDrag, hovered, eligibleForClick, dragging,
           useDragThreshold, clickCount, clickTime, displayIndex);
    PROPERTIES(enterEventCamera, pressEventCamera);
    METHODS(IsPointerMoving);
}

DESCRIBE_ENUM(engine::MoveDirection, Left, Up, Right, Down, None);
DESCRIBE(engine::MoveEvent, engine::UiEvent) { FIELDS(moveVector, moveDir); }

DESCRIBE(engine::Raycaster, engine::Component) { property<&Self::eventCamera>("eventCamera"); }
DESCRIBE(engine::GraphicRaycaster, engine::Raycaster) { FIELDS(ignoreReversedGraphics); }
DESCRIBE(engine::InputModule, engine::Component) { method<&Self::Process>("Process"); }
static engine::EventSystem* currentSystem() { return *engine::EventSystem::current; }

DESCRIBE(engine::EventSystem, engine::Component) {
    property<&currentSystem>("current");
    FIELDS(pixelDragThreshold, sendNavigationEvents, coveringLayers, firstSelectedGameObject);
    PROPERTIES(currentSelectedGameObject);
    method<&Self::RaycastAll>("RaycastAll"); // returns the list of hits
    METHODS(SetSelectedGameObject);
    method<&Self::IsPointerOverGameObject>("IsPointerOverGameObject").defaults(-1);
}
