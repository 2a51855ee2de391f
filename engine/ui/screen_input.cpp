#include "engine/graphics/camera.h"
#include "engine/input/input.h"
#include "engine/ui/event_system.h"
#include "engine/ui/selectable.h"

#include <algorithm>

namespace engine {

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

DESCRIBE(engine::ScreenInput, engine::InputModule) { FIELDS(repeatDelay, movesPerSecond); }
