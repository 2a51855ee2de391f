#pragma once

#include "engine/ui/image.h"
#include "engine/ui/pointer.h"
#include "game/controls/vr_ui_system.h"

// What the pointer takes a panel by. A background shows it: half lit under the pointer, fully while it is held.
class DragHandle : public engine::Component,
                   public engine::PointerEnterHandler,
                   public engine::PointerExitHandler,
                   public engine::PointerDownHandler,
                   public engine::PointerUpHandler,
                   public engine::BeginDragHandler,
                   public engine::DragHandler,
                   public engine::EndDragHandler {
public:
    engine::Ref<engine::SceneObject> showbg; // without it the handle takes no pointer
    engine::Ref<engine::Image> childImage;
    engine::Ref<Hestan::VRUISystem> eventsystem;
    engine::Ref<engine::Camera> mainCamera;
    int uprotate = 30, downrotate = -30; // the band that panels stay in, degrees above and below the eyes

    void onStart() override;
    void onDisable() override;

protected:
    explicit DragHandle(float fadeSeconds) : duration(fadeSeconds) {}
    DESCRIBED;
    static constexpr float idle = 0, hovered = 0.5f, held = 1;
    void fade(float from, float to);
    engine::Vector3 eye();                                  // where the player looks from
    engine::Ray rayOf(const engine::PointerEvent& pointer); // the hand's, or through the mouse or a finger
    float duration;

private:
    void show(float alpha);
    engine::Routine fadeImage(float from, float to);
    engine::RoutineHandle fading;
};

// How far a direction points above the horizon, in degrees; below it is negative.
float pitchOf(const engine::Vector3& direction);
