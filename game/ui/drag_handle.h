#pragma once

#include "engine/ui/image.h"
#include "engine/ui/pointer.h"
#include "game/controls/vr_ui_system.h"

// A handle for dragging a panel. Its background is half visible under the pointer, and fully visible while the handle
// is held.
class DragHandle : public engine::Component,
                   public engine::PointerEnterHandler,
                   public engine::PointerExitHandler,
                   public engine::PointerDownHandler,
                   public engine::PointerUpHandler,
                   public engine::BeginDragHandler,
                   public engine::DragHandler,
                   public engine::EndDragHandler {
public:
    engine::Ref<engine::SceneObject> showbg; // the background; without it, the handle ignores pointers
    engine::Ref<engine::Image> childImage;
    engine::Ref<Hestan::VRUISystem> eventsystem;
    engine::Ref<engine::Camera> mainCamera;
    int uprotate = 30;    // upper limit for panels, in degrees above the player's eyes
    int downrotate = -30; // lower limit for panels, in degrees above the player's eyes

    void OnPointerEnter(engine::PointerEvent&) override;
    void OnPointerExit(engine::PointerEvent&) override;
    void onStart() override;
    void onDisable() override;

protected:
    explicit DragHandle(float fadeSeconds) : duration(fadeSeconds) {}
    DESCRIBED;
    static constexpr float idle = 0, hovered = 0.5f, held = 1;
    void fade(float from, float to);
    void release();
    engine::Vector3 eye();                                  // position of the player's eyes
    engine::Ray rayOf(const engine::PointerEvent& pointer); // the ray of a hand, a mouse or a finger
    float duration;
    bool isdown = false; // the pointer holds the handle

private:
    bool isenter = false; // the pointer is over the handle
    void show(float alpha);
    engine::Routine fadeImage(float from, float to);
    engine::RoutineHandle fading;
};

// Returns the angle of a direction above the horizon in degrees, negative below it.
float pitchOf(const engine::Vector3& direction);
