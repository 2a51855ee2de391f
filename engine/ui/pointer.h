#pragma once

#include "engine/ui/rectangle.h"

namespace engine {

class Raycaster;

// What a pointer points at.
struct PointerHit {
    Ref<SceneObject> gameObject;
    Ref<Raycaster> module;
    float distance = 0;
    int depth = 0, sortingOrder = 0; // in the drawing order of its canvas, and of that canvas
    Vector3 worldPosition{0}, worldNormal{0};
    Vector2 screenPosition{0};
    bool isValid() const { return bool(gameObject); }
};

// One record a pointer, reused for as long as there is the mouse, the finger, the hand.
class UiEvent : public Counted {
public:
    bool used = false; // a listener has dealt with it
    void Use() { used = true; }
    SceneObject* selectedObject() const;
};

enum class PointerButton { Left, Right, Middle };

class PointerEvent : public UiEvent {
public:
    int pointerId = 0; // fingers 0 to 9, the mouse -1, -2, -3 by its button
    PointerButton button = PointerButton::Left;
    Vector2 position{0}, delta{0}, pressPosition{0}, scrollDelta{0}; // pixels of the screen or of the hand's camera
    PointerHit pointerCurrentRaycast, pointerPressRaycast;
    Ref<SceneObject> pointerEnter, pointerPress, rawPointerPress, lastPress, pointerClick, pointerDrag;
    std::vector<Ref<SceneObject>> hovered; // innermost first
    bool eligibleForClick = false, dragging = false, useDragThreshold = true;
    int clickCount = 0;
    double clickTime = 0; // unscaled
    int displayIndex = 0;
    bool isOnScreen =
        false; // a mouse or a finger: it sees panels as the player does, whatever a hand's camera looks at

    Camera* cameraFor(Camera* canvasCamera) const;
    Camera* enterEventCamera() const;
    Camera* pressEventCamera() const;
    bool IsPointerMoving() const { return delta != Vector2(0); }
};

enum class MoveDirection { Left, Up, Right, Down, None };
class MoveEvent : public UiEvent {
public:
    Vector2 moveVector{0};
    MoveDirection moveDir = MoveDirection::None;
};

// --- Components that want to hear of pointers inherit these, after Component. An event goes to the nearest object
// upwards that has such a component, and there to all of them.
#define ENGINE_UI_HANDLER(Handler, Operation, Data)   \
    struct Handler {                                  \
        using Received = Data;                        \
        virtual void Operation(Data& data) = 0;       \
        void receive(Data& data) { Operation(data); } \
                                                      \
    protected:                                        \
        ~Handler() = default;                         \
    }
ENGINE_UI_HANDLER(PointerEnterHandler, OnPointerEnter, PointerEvent);
ENGINE_UI_HANDLER(PointerExitHandler, OnPointerExit, PointerEvent);
ENGINE_UI_HANDLER(PointerDownHandler, OnPointerDown, PointerEvent);
ENGINE_UI_HANDLER(PointerUpHandler, OnPointerUp, PointerEvent);
ENGINE_UI_HANDLER(PointerClickHandler, OnPointerClick, PointerEvent);
ENGINE_UI_HANDLER(PointerMoveHandler, OnPointerMove, PointerEvent);
ENGINE_UI_HANDLER(PotentialDragHandler, OnInitializePotentialDrag, PointerEvent);
ENGINE_UI_HANDLER(BeginDragHandler, OnBeginDrag, PointerEvent);
ENGINE_UI_HANDLER(DragHandler, OnDrag, PointerEvent);
ENGINE_UI_HANDLER(EndDragHandler, OnEndDrag, PointerEvent);
ENGINE_UI_HANDLER(DropHandler, OnDrop, PointerEvent);
ENGINE_UI_HANDLER(ScrollHandler, OnScroll, PointerEvent);
ENGINE_UI_HANDLER(SelectHandler, OnSelect, UiEvent);
ENGINE_UI_HANDLER(DeselectHandler, OnDeselect, UiEvent);
ENGINE_UI_HANDLER(UpdateSelectedHandler, OnUpdateSelected, UiEvent);
ENGINE_UI_HANDLER(SubmitHandler, OnSubmit, UiEvent);
ENGINE_UI_HANDLER(CancelHandler, OnCancel, UiEvent);
ENGINE_UI_HANDLER(MoveHandler, OnMove, MoveEvent);
#undef ENGINE_UI_HANDLER

// The active components of an object that handle such an event.
template <class Handler, class Call> bool eachHandler(SceneObject* object, Call&& call) {
    if (!object || !object->isActive()) return false;
    bool any = false;
    auto components = object->components(); // a handler may add or end some
    std::vector<Ref<Component>> alive(components.begin(), components.end());
    for (auto& c : alive)
        if (auto* handler = dynamic_cast<Handler*>(c.get()); handler && c->isActive()) {
            any = true;
            if (!call(*handler)) break;
        }
    return any;
}
template <class Handler> bool handles(SceneObject* object) {
    return eachHandler<Handler>(object, [](Handler&) { return false; });
}
// Sends to this object only; false when nothing on it handles such events. One that fails is logged.
template <class Handler> bool send(SceneObject* object, typename Handler::Received& data) {
    return eachHandler<Handler>(object, [&](Handler& handler) {
        guarded("a pointer event", [&] { handler.receive(data); });
        return true;
    });
}
template <class Handler> SceneObject* handlerAbove(SceneObject* object) { // itself first
    for (; object; object = object->parent())
        if (handles<Handler>(object)) return object;
    return nullptr;
}
template <class Handler> SceneObject* sendUpwards(SceneObject* object, typename Handler::Received& data) {
    SceneObject* taker = handlerAbove<Handler>(object);
    if (taker) send<Handler>(taker, data);
    return taker;
}

}
