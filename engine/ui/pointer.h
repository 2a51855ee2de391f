#pragma once

#include "engine/ui/rectangle.h"

namespace engine {

class Raycaster;

// An object at a pointer's position.
struct PointerHit {
    Ref<SceneObject> gameObject;
    Ref<Raycaster> module;
    float distance = 0;
    int depth = 0;        // index in the drawing order of its canvas
    int sortingOrder = 0; // sorting order of its canvas
    Vector3 worldPosition{0}, worldNormal{0};
    Vector2 screenPosition{0};
    bool isValid() const { return bool(gameObject); }
};

// Base of all events of pointers and keys. A pointer reuses the same object for all its events.
class UiEvent : public Counted {
public:
    bool used = false; // a listener has handled the event
    void Use() { used = true; }
    SceneObject* selectedObject() const;
};

enum class PointerButton { Left, Right, Middle };

class PointerEvent : public UiEvent {
public:
    int pointerId = 0; // 0 to 9 for fingers; -1, -2 and -3 for the mouse's left, right and middle button
    PointerButton button = PointerButton::Left;
    Vector2 position{0}, delta{0}, pressPosition{0}, scrollDelta{0}; // in pixels of the screen or of the hand's camera
    PointerHit pointerCurrentRaycast, pointerPressRaycast;
    Ref<SceneObject> pointerEnter, pointerPress, rawPointerPress, lastPress, pointerClick, pointerDrag;
    std::vector<Ref<SceneObject>> hovered; // the objects under the pointer, innermost first
    bool eligibleForClick = false, dragging = false, useDragThreshold = true;
    bool isCanceled = false; // the press was interrupted, for example because the window has lost the focus
    int clickCount = 0;
    double clickTime = 0; // in unscaled time
    Ref<SceneObject> lastClicked;
    double lastClickEnd = -1; // when `lastClicked` was clicked, in unscaled time
    int displayIndex = 0;
    // True for a mouse or a finger. Their rays start at the player's camera, those of a hand at the hand's camera.
    bool isOnScreen = false;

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

// --- Components that handle events inherit from these interfaces, after Component. `sendUpwards` sends an event to the
// nearest object with a matching component, starting with the object itself. All matching components of that object
// receive it.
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

// Calls each active component of an object that handles such events, until `call` returns false. Returns whether there
// are any.
template <class Handler, class Call> bool eachHandler(SceneObject* object, Call&& call) {
    if (!object || !object->isActive()) return false;
    bool any = false;
    auto components = object->components(); // a copy, because handlers may add or remove components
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

// Sends an event to this object only. Returns false if nothing on it handles such events. Exceptions are logged.
template <class Handler> bool send(SceneObject* object, typename Handler::Received& data) {
    return eachHandler<Handler>(object, [&](Handler& handler) {
        guarded("a pointer event", [&] { handler.receive(data); });
        return true;
    });
}

template <class Handler> SceneObject* handlerAbove(SceneObject* object) { // starts with the object itself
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
