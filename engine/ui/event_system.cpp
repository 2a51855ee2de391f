#include "engine/ui/event_system.h"

#include "engine/graphics/camera.h"
#include "engine/input/input.h"
#include "engine/physics/physics.h"
#include "engine/ui/panel_place.h"
#include "engine/ui/selectable.h"

#include <algorithm>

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

// Otherwise a player who points at a patient would press the button behind the patient. Menus, which have a higher
// sorting order, always stay within reach, because the game may be paused until they are closed.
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
    std::stable_sort(hits.begin(), hits.end(), [&](const PointerHit& a, const PointerHit& b) {
        if (a.module != b.module) {
            if (int x = a.module->sortOrder(), y = b.module->sortOrder(); x != y) return x > y;
        }
        if (a.sortingOrder != b.sortingOrder) return a.sortingOrder > b.sortingOrder;
        const CanvasDrawing *x = drawingOf(a), *y = drawingOf(b);
        if (x == y && a.depth != b.depth) return a.depth > b.depth;
        auto nearest = find(x), other = find(y);
        float near = nearest == struck.end() ? a.distance : nearest->distance,
              far = other == struck.end() ? b.distance : other->distance;
        if (near != far) return near < far;
        return x && (!y || x->number > y->number); // canvases on the screen cover those with lower numbers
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

// --- the screen's pointers

// `isFocusLost`: the mouse buttons read as released in this frame, although the player may still hold them.
static void readDevices(World& world, std::vector<ScreenPointer>& pointers, bool isFocusLost) {
    Input& input = world.part<Input>();
    const auto& touches = input.allTouches();
    if (input.hasMouse && !(input.mouseTouches && !touches.empty())) {
        ScreenPointer mouse;
        mouse.scroll = input.scroll;
        mouse.isCanceled = isFocusLost;
        static constexpr std::pair<MouseButton, PointerButton> buttons[] = {
            {MouseButton::Left, PointerButton::Left},
            {MouseButton::Right, PointerButton::Right},
            {MouseButton::Middle, PointerButton::Middle}};
        for (auto [from, to] : buttons) {
            // While the cursor is locked, the other buttons turn the view and press nothing.
            bool turnsView = input.locksCursor && to != PointerButton::Left;
            mouse.pressed |= uint32_t(input.mouse.wentDown(from) && !turnsView) << int(to);
            mouse.released |= uint32_t(input.mouse.wentUp(from)) << int(to);
            mouse.held |= uint32_t(input.mouse.isHeld(from)) << int(to);
        }
        // A locked cursor points at the centre of the screen, and a hidden one outside of it until a button is pressed.
        bool isHidden = !input.showsCursor && !(mouse.pressed | mouse.released | mouse.held);
        mouse.position = input.locksCursor ? screenSize() * 0.5f : isHidden ? Vector2(-1) : input.mousePosition;
        pointers.push_back(mouse);
    }
    for (const Touch& touch : touches) {
        ScreenPointer finger;
        finger.id = touch.finger;
        finger.position = touch.position;
        finger.pressed = touch.phase == TouchPhase::Began;
        finger.released = finger.isGone = touch.isOver();
        finger.isCanceled = touch.phase == TouchPhase::Canceled;
        pointers.push_back(finger);
    }
}

PointerEvent* ScreenInput::pointer(int id) const {
    auto found = events.find(id);
    return found == events.end() ? nullptr : found->second.get();
}

PointerEvent& ScreenInput::eventOf(int id) {
    auto& event = events[id];
    if (!event) {
        event = make<PointerEvent>();
        event->pointerId = id;
        event->isOnScreen = true;
    }
    return *event;
}

void ScreenInput::Process() {
    pointers.clear();
    bool isFocusLost = std::exchange(wasFocused, world().isFocused) && !wasFocused;
    if (readPointers) readPointers(pointers);
    else readDevices(world(), pointers, isFocusLost);
    for (const ScreenPointer& pointer : pointers) {
        process(pointer, PointerButton::Left);
        if (pointer.id >= 0) continue;
        for (PointerButton button : {PointerButton::Right, PointerButton::Middle}) process(pointer, button);
    }
    if (!readPointers) processKeys(); // another module on the same object sends them
}

static constexpr float unitsPerNotch = 20; // of the mouse wheel; equals one frame of a fully tilted thumbstick

// The mouse has an event object for each button, a finger has one.
void ScreenInput::process(const ScreenPointer& pointer, PointerButton button) {
    PointerEvent& data = eventOf(pointer.id - int(button));
    Keep<PointerEvent> held(&data); // a listener may disable this module
    bool isFirst = data.position == Vector2(0) && !data.pointerEnter;
    data.button = button;
    data.delta = isFirst ? Vector2(0) : pointer.position - data.position;
    data.position = pointer.position;
    data.used = false;
    if (button == PointerButton::Left) {
        if (EventSystem* system = *EventSystem::current) system->RaycastAll(data, hits);
        const PointerHit* hit = firstHit(hits);
        data.pointerCurrentRaycast = hit ? *hit : PointerHit{};
        handlePointerExitAndEnter(data, data.pointerCurrentRaycast.gameObject);
        data.scrollDelta = pointer.scroll * unitsPerNotch;
        if (pointer.scroll != Vector2(0)) sendUpwards<ScrollHandler>(data.pointerCurrentRaycast.gameObject, data);
    } else {
        data.pointerCurrentRaycast = eventOf(pointer.id).pointerCurrentRaycast;
    }
    uint32_t bit = 1u << int(button);
    bool isPressedAgain = pointer.pressed & pointer.released & pointer.held & bit; // released first, then pressed
    if (isPressedAgain) release(data, pointer.isCanceled);
    if (pointer.pressed & bit) press(data);
    if (data.IsPointerMoving()) drag(data);
    if (pointer.released & bit && !isPressedAgain) release(data, pointer.isCanceled);
    if (pointer.isGone) {
        handlePointerExitAndEnter(data, nullptr);
        data.position = Vector2(0);
    }
}

void ScreenInput::press(PointerEvent& data) {
    if (isDoubleClickOnAnother(data, hits)) return;
    SceneObject* over = data.pointerCurrentRaycast.gameObject;
    data.eligibleForClick = true;
    data.dragging = data.isCanceled = false;
    data.useDragThreshold = true;
    data.pressPosition = data.position;
    data.delta = Vector2(0);
    data.pointerPressRaycast = data.pointerCurrentRaycast;

    if (EventSystem* system = *EventSystem::current;
        system && !KeepsSelection::at(over) && handlerAbove<SelectHandler>(over) != system->currentSelectedGameObject())
        system->SetSelectedGameObject(nullptr);

    Ref<SceneObject> clicks = handlerAbove<PointerClickHandler>(over), drags = handlerAbove<DragHandler>(over);
    Ref<SceneObject> pressed = handlerAbove<PointerDownHandler>(over);
    if (!pressed) pressed = clicks;
    double now = world().clock.unscaledTime;
    data.clickCount = pressed && pressed == data.lastPress && now - data.clickTime < 0.3 ? data.clickCount + 1 : 1;
    data.clickTime = now;
    data.rawPointerPress = over;
    data.pointerPress = data.lastPress = pressed;
    data.pointerClick = clicks;
    data.pointerDrag = drags;
    send<PointerDownHandler>(pressed, data);
    send<PotentialDragHandler>(data.pointerDrag, data);
}

void ScreenInput::drag(PointerEvent& data) {
    if (!data.pointerDrag) return;
    if (!data.dragging) {
        EventSystem* system = *EventSystem::current;
        float threshold = data.useDragThreshold && system ? float(system->pixelDragThreshold) : 0;
        // A finger wobbles by a millimetre, which is more pixels on a finer screen.
        if (threshold > 0 && data.pointerId >= 0)
            threshold = std::max(threshold, 0.02f * std::min(screenSize().x, screenSize().y));
        if (distance(data.pressPosition, data.position) < threshold) return;
        data.dragging = true;
        send<BeginDragHandler>(data.pointerDrag, data);
    }
    // Dragging a list by one of its rows doesn't press that row.
    if (data.pointerPress != data.pointerDrag && data.pointerPress) {
        send<PointerUpHandler>(data.pointerPress, data);
        data.eligibleForClick = false;
        data.pointerPress = data.rawPointerPress = nullptr;
    }
    send<DragHandler>(data.pointerDrag, data);
}

// Returns what a release clicks. A broad thumb that rolls off a small button while it is lifted still clicks this
// button, unless something has covered it.
SceneObject* ScreenInput::clickedBy(PointerEvent& data) {
    constexpr float roll = 0.05f; // of the screen's shorter side
    SceneObject* over = handlerAbove<PointerClickHandler>(data.pointerCurrentRaycast.gameObject);
    bool hasRolled = data.pointerId >= 0 && data.pointerClick && data.pointerClick != over &&
                     distance(data.pressPosition, data.position) <= roll * std::min(screenSize().x, screenSize().y);
    EventSystem* system = *EventSystem::current;
    if (!hasRolled || !system) return over;
    Vector2 lifted = std::exchange(data.position, data.pressPosition);
    system->RaycastAll(data, hits);
    data.position = lifted;
    const PointerHit* hit = firstHit(hits);
    return hit ? handlerAbove<PointerClickHandler>(hit->gameObject) : nullptr;
}

void ScreenInput::release(PointerEvent& data, bool canceled) {
    data.isCanceled = canceled;
    Ref<SceneObject> clicked = canceled ? nullptr : clickedBy(data);
    // Null while the events are sent, because a listener may end all presses, which releases this one a second time.
    Ref<SceneObject> pressed = std::exchange(data.lastPress, nullptr);
    if (pressed) send<PointerUpHandler>(data.pointerPress, data);
    if (clicked && data.eligibleForClick && data.pointerClick == clicked) click(clicked, data);
    if (data.dragging && !canceled) sendUpwards<DropHandler>(data.pointerCurrentRaycast.gameObject, data);
    data.eligibleForClick = false;
    data.pointerPress = data.rawPointerPress = data.pointerClick = nullptr;
    if (std::exchange(data.dragging, false)) send<EndDragHandler>(data.pointerDrag, data);
    data.pointerDrag = nullptr;
    data.lastPress = pressed;
}

void ScreenInput::releaseAll() {
    auto all = std::move(events);
    events.clear();
    for (auto& [id, event] : all) {
        release(*event, true);
        handlePointerExitAndEnter(*event, nullptr);
    }
}

// --- keys: the selected object handles them first; arrows that it doesn't use select its neighbours

void ScreenInput::processKeys() {
    Ref<EventSystem> system = *EventSystem::current;
    if (!system || !system->currentSelectedGameObject()) return;
    Keep<UiEvent> event = make<UiEvent>();
    send<UpdateSelectedHandler>(system->currentSelectedGameObject(), *event);
    if (event->used || !system || !system->sendNavigationEvents) return;

    const auto& keys = world().part<Input>().keys;
    if (keys.wentDown(Key::Enter) || keys.wentDown(Key::Space))
        send<SubmitHandler>(system->currentSelectedGameObject(), *event);
    // Escape is sent upwards, because the lines of a dropdown don't handle it themselves.
    if (system && keys.wentDown(Key::Escape)) sendUpwards<CancelHandler>(system->currentSelectedGameObject(), *event);

    static constexpr std::pair<Key, MoveDirection> arrows[] = {{Key::LeftArrow, MoveDirection::Left},
                                                               {Key::UpArrow, MoveDirection::Up},
                                                               {Key::RightArrow, MoveDirection::Right},
                                                               {Key::DownArrow, MoveDirection::Down}};
    static constexpr Vector2 vectors[] = {{-1, 0}, {0, 1}, {1, 0}, {0, -1}};
    MoveDirection held = MoveDirection::None;
    for (auto [key, direction] : arrows)
        if (keys.isHeld(key) || keys.wentDown(key)) held = direction;
    double now = world().clock.unscaledTime;
    bool isFresh = held != heldKey;
    heldKey = held;
    if (held == MoveDirection::None || (!isFresh && now < nextMove) || !system) return;
    nextMove = now + (isFresh ? repeatDelay : 1 / std::max(movesPerSecond, 0.1f));
    Keep<MoveEvent> move = make<MoveEvent>();
    move->moveDir = held;
    move->moveVector = vectors[int(held)];
    send<MoveHandler>(system->currentSelectedGameObject(), *move);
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

DESCRIBE(engine::ScreenInput, engine::InputModule) { FIELDS(repeatDelay, movesPerSecond); }
