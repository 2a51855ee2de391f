#pragma once

#include "engine/scene/singleton_component.h"
#include "engine/ui/pointer.h"

namespace engine {

// Finds the objects under a pointer.
class Raycaster : public Component {
public:
    virtual void raycast(PointerEvent& data, std::vector<PointerHit>& hits) = 0;
    virtual Camera* eventCamera() = 0;
    virtual int sortOrder() const { return 0; } // 1 for overlay canvases, which cover everything else
};

// Finds the graphics of the canvas on the same object. Pointers ignore a canvas without this component.
class GraphicRaycaster : public Raycaster {
public:
    bool ignoreReversedGraphics = true;
    void raycast(PointerEvent& data, std::vector<PointerHit>& hits) override;
    Camera* eventCamera() override;
    int sortOrder() const override;
};

// Finds colliders, as seen from the camera on the same object.
class PhysicsRaycaster : public Raycaster {
public:
    uint32_t eventMask = ~0u;
    void raycast(PointerEvent& data, std::vector<PointerHit>& hits) override;
    Camera* eventCamera() override;
};

class EventSystem;

// Turns the input of a device into pointer events, once a frame. Several modules can work in parallel.
class InputModule : public Component {
public:
    virtual void Process() = 0;
    virtual PointerEvent* pointer(int) const { return nullptr; } // the pointer with this id, or null
    virtual void releaseAll() {} // ends all presses; called when the module or the event system is disabled
    void onDisable() override { releaseAll(); }

    // Sends exit and enter events to an object and its parents when the object under the pointer changes.
    static void handlePointerExitAndEnter(PointerEvent& data, SceneObject* now);
    static const PointerHit* firstHit(const std::vector<PointerHit>& hits);

protected:
    // Sends a click and remembers it for `isDoubleClickOnAnother`.
    void click(SceneObject* object, PointerEvent& data);
    // The second press of a double click is meant for the clicked object. Returns true if that is gone, or covered by a
    // panel that the click has opened: the press must not reach the object that is now in the same place.
    bool isDoubleClickOnAnother(PointerEvent& data, const std::vector<PointerHit>& hits) const;
};

class EventSystem : public Component {
public:
    static inline SingletonComponent<EventSystem> current;
    static EventSystem& require(); // creates one on a new object "EventSystem" if there is none

    int pixelDragThreshold = 10;
    bool sendNavigationEvents = true;
    uint32_t coveringLayers = 0; // pointers on the screen don't reach panels behind colliders in these layers
    Ref<SceneObject> firstSelectedGameObject;

    SceneObject* currentSelectedGameObject() const { return selected; }
    void SetSelectedGameObject(SceneObject* object); // ignored while `isSelecting`
    bool isSelecting() const { return selecting; }   // the selection is changing, and its listeners are being called
    // Finds everything at the event's position, sorted from front to back.
    void RaycastAll(PointerEvent& data, std::vector<PointerHit>& hits);
    bool IsPointerOverGameObject(int pointerId) const; // `pointerId`: -1 for the mouse, 0 to 9 for fingers

    void onEnable() override;
    void onStart() override;
    void onFrame() override; // runs all modules on its object
    void onDisable() override;

private:
    void removeCovered(const PointerEvent& data, std::vector<PointerHit>& hits);
    std::vector<Ref<InputModule>> modules() const; // on its object
    Ref<SceneObject> selected;
    bool selecting = false;
};

// State of a pointer on the screen. It comes from a mouse, a finger, a recording or a test.
struct ScreenPointer {
    int id = -1;                        // -1 for the mouse, 0 to 9 for fingers
    Vector2 position{0};                // pixels from the lower left corner
    Vector2 scroll{0};                  // notches of the wheel
    uint32_t held = 0;                  // at the end of the frame; one bit per PointerButton
    uint32_t pressed = 0, released = 0; // in this frame; a quick tap has both
    bool isCanceled = false;            // the press was interrupted and is no click
    bool isGone = false;                // the finger left the screen
};

// Sends the events of the mouse, ten fingers and the keys. Their order is: down, begin drag, drag with each movement,
// up, click, end drag.
class ScreenInput : public InputModule {
public:
    // Provides the pointers of each frame. When empty, the world's mouse and touches are used.
    std::function<void(std::vector<ScreenPointer>&)> readPointers;
    float repeatDelay = 0.5f;  // seconds until a held arrow key repeats
    float movesPerSecond = 10; // repetitions of a held arrow key

    void Process() override;
    PointerEvent* pointer(int id) const override;
    void releaseAll() override;

private:
    PointerEvent& eventOf(int id);
    void process(const ScreenPointer& pointer, PointerButton button);
    void press(PointerEvent& data);
    void drag(PointerEvent& data);
    SceneObject* clickedBy(PointerEvent& data);
    void release(PointerEvent& data, bool canceled);
    void processKeys();

    std::map<int, Keep<PointerEvent>> events;
    std::vector<PointerHit> hits;
    std::vector<ScreenPointer> pointers;
    MoveDirection heldKey = MoveDirection::None;
    bool wasFocused = true; // whether the game had the focus in the previous frame
    double nextMove = 0;
};

}
