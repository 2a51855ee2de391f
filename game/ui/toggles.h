#pragma once

#include "engine/animation/animator.h"
#include "engine/animation/tween.h"
#include "engine/ui/image.h"
#include "engine/ui/label.h"
#include "engine/ui/slider.h"
#include "engine/ui/toggle.h"
#include "game/player/player_rotation.h"

// A switch whose knob slides to the mark for its state. The mark is then attached to the knob.
class Switch : public engine::Component {
public:
    engine::Ref<engine::Image> canclick;      // the knob
    engine::Ref<engine::Image> bgimg;         // the track of the knob
    engine::Ref<engine::Graphic> off, on;     // the marks for both states
    engine::Color offnormalcolor{1, 1, 1, 1}; // colour of the mark "off" while the switch is off
    engine::Color offselectcolor{1, 1, 1, 1}; // colour of the mark "off" while the switch is on
    engine::Color onnormalcolor{1, 1, 1, 1};  // colour of the mark "on" while the switch is off
    engine::Color onselectcolor{1, 1, 1, 1};  // colour of the mark "on" while the switch is on
    engine::Color offcolor{1, 1, 1, 1};       // colour of the track while the switch is off
    engine::Color oncolor{1, 1, 1, 1};        // colour of the track while the switch is on
    bool isOn = false, isAnimating = false;
    void SetSwitch(bool flag);
    void Toggle();
    void onDisable() override;

private:
    void attachMark();
    engine::Keep<engine::Tween> slide;
};

// Sets the colour of a toggle's label and image, and the state of its animator.
class ToggleExtend : public engine::Component,
                     public engine::PointerEnterHandler,
                     public engine::PointerExitHandler,
                     public engine::PointerDownHandler,
                     public engine::PointerUpHandler {
public:
    enum class ToggleState { Normal, Highlighted, Pressed, Selected };
    engine::Ref<engine::Label> text;
    engine::Ref<engine::Image> image;
    engine::Color checktextColor{1, 1, 1, 1}, normalcolor{1, 1, 1, 1};
    ToggleState state = ToggleState::Normal;
    engine::Event<bool> onValueChanged;

    void OnSelectClicked(bool isOn);
    void OnChangeIsOnFasle(bool isOn);
    void SetTrigger(const std::string& name);
    void OnPointerEnter(engine::PointerEvent&) override { SetTrigger("Highlighted"); }
    void OnPointerExit(engine::PointerEvent&) override { rest(); }
    void OnPointerDown(engine::PointerEvent&) override {}
    void OnPointerUp(engine::PointerEvent&) override { rest(); }
    void Awake(); // connects the toggle; called again by scripts that have set its label
    void onCreate() override { Awake(); }
    void onFrame() override;
    void onDisable() override { // a closed panel isn't notified when the pointer leaves
        if (state == ToggleState::Highlighted) rest();
    }

private:
    void rest();
    void forward(bool isOn) { onValueChanged.raise(isOn); }
    engine::Ref<engine::Toggle> toggle;
    engine::Ref<engine::Animator> animator;
};

// Shows the next of several sprites with each call of `Switch`.
class ToggleImage : public engine::Component {
public:
    std::vector<engine::Keep<engine::Sprite>> sprites;
    engine::Ref<engine::Image> image;
    int index = 0;
    float codeTime = 0.5f; // minimum seconds between two changes
    void Switch();
    void Init(int index);

private:
    double lastTime = -1e9;
};

class ToggleAnimatorTrigger : public engine::Component {
public:
    std::string m_OnTrigger = "Selected", m_OffTrigger = "Normal";
    void onStart() override;
    void onEnable() override;

private:
    void change(bool isOn);
    engine::Ref<engine::Animator> m_Animator;
    engine::Ref<engine::Toggle> m_Toggle;
};

// Moves a slider's handle to the pointer.
class CustomSlider : public engine::Component,
                     public engine::PointerDownHandler,
                     public engine::PointerUpHandler,
                     public engine::DragHandler {
public:
    void OnPointerDown(engine::PointerEvent& data) override;
    void OnPointerUp(engine::PointerEvent&) override { isDragging = false; }
    void OnDrag(engine::PointerEvent& data) override;
    void onCreate() override { slider = object().get<engine::Slider>(); }
    void onDisable() override { isDragging = false; }

private:
    void follow(const engine::PointerEvent& data);
    engine::Ref<engine::Slider> slider;
    bool isDragging = false;
};

// Lets the right thumbstick change the slider while the pointer is over it. Meanwhile, the thumbstick doesn't turn the
// player.
class SliderJoystick : public engine::Component, public engine::PointerEnterHandler, public engine::PointerExitHandler {
public:
    float speed = 3; // units per second; set to a tenth of the slider's range at the start
    void OnPointerEnter(engine::PointerEvent&) override;
    void OnPointerExit(engine::PointerEvent& data) override;
    void onStart() override;
    void onFrame() override;
    void onDisable() override { allowTurning(); }

private:
    void set(float value);
    void allowTurning();
    engine::Ref<engine::Slider> slider;
    // Set only while this component prevents the player from turning.
    engine::Ref<Hestan::PlayerRotation> playerRotation;
    bool isPointerInside = false;
    float addValue = 0, lastValue = 0;
};
