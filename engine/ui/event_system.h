#pragma once

#include "engine/scene/the_one.h"
#include "engine/ui/pointer.h"

namespace engine {

// Finds what lies under a pointer.
class Raycaster : public Component {
public:
    virtual void raycast(PointerEvent& data, std::vector<PointerHit>& hits) = 0;
    virtual Camera* eventCamera() = 0;
    virtual int sortOrder() const { return 0; } // the canvas's, for one that lies over all others
};

// The graphics of the canvas on the same object; a canvas without one lets all pointers pass.
class GraphicRaycaster : public Raycaster {
public:
    bool ignoreReversedGraphics = true;
    void raycast(PointerEvent& data, std::vector<PointerHit>& hits) override;
    Camera* eventCamera() override;
    int sortOrder() const override;
};

// Colliders, seen from the camera on the same object.
class PhysicsRaycaster : public Raycaster {
public:
    uint32_t eventMask = ~0u;
    void raycast(PointerEvent& data, std::vector<PointerHit>& hits) override;
    Camera* eventCamera() override;
};

class EventSystem;

// Turns a device into pointer events, once a frame. Several work side by side.
class InputModule : public Component {
public:
    virtual void Process() = 0;
    virtual PointerEvent* pointer(int) const { return nullptr; } // by its id, where this module has it

    // Sends enter and exit along the tree when what is under the pointer has changed.
    static void handlePointerExitAndEnter(PointerEvent& data, SceneObject* now);
    static const PointerHit* firstHit(const std::vector<PointerHit>& hits);
};

class EventSystem : public Component {
public:
    static inline TheOne<EventSystem> current;
    static EventSystem& require(); // makes one on a new object "EventSystem" when there is none

    int pixelDragThreshold = 10;
    bool sendNavigationEvents = true;
    Ref<SceneObject> firstSelectedGameObject;

    SceneObject* currentSelectedGameObject() const { return selected; }
    void SetSelectedGameObject(SceneObject* object);
    // All that lies under the event's position, the nearest to the player first.
    void RaycastAll(PointerEvent& data, std::vector<PointerHit>& hits);
    bool IsPointerOverGameObject(int pointerId) const; // the mouse, or a finger

    void onEnable() override;
    void onStart() override;
    void onFrame() override; // all modules on its object
    void onDisable() override;

private:
    Ref<SceneObject> selected;
    bool isSelecting = false;
};

// What a mouse, a finger, a recording or a test tells of a pointer on the screen.
struct ScreenPointer {
    int id = -1;                        // the mouse -1, fingers 0 to 9
    Vector2 position{0};                // pixels from the lower left corner
    Vector2 scroll{0};                  // notches of the wheel
    uint32_t held = 0;                  // a bit for each PointerButton
    uint32_t pressed = 0, released = 0; // in this frame; a quick tap has both
    bool isCanceled = false;            // released without meaning it
    bool isGone = false;                // the finger left the screen
};

// Mouse, ten fingers and keys: down, begin-drag, drag at each move, up, click, end-drag.
class ScreenInput : public InputModule {
public:
    // Where the pointers of this frame come from: at first the world's mouse and touches.
    std::function<void(std::vector<ScreenPointer>&)> readPointers;
    float repeatDelay = 0.5f, movesPerSecond = 10; // of a held arrow key

    void Process() override;
    PointerEvent* pointer(int id) const override;
    void onDisable() override;

private:
    PointerEvent& eventOf(int id);
    void process(const ScreenPointer& pointer, PointerButton button);
    void press(PointerEvent& data);
    void drag(PointerEvent& data);
    void release(PointerEvent& data, bool canceled);
    void processKeys();

    std::map<int, Keep<PointerEvent>> events;
    std::vector<PointerHit> hits;
    std::vector<ScreenPointer> pointers;
    MoveDirection heldKey = MoveDirection::None;
    double nextMove = 0;
};

}
