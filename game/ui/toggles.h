#pragma once

#include "engine/animation/animator.h"
#include "engine/animation/tween.h"
#include "engine/ui/image.h"
#include "engine/ui/label.h"
#include "engine/ui/slider.h"
#include "engine/ui/toggle.h"
#include "game/player/player_rotation.h"

// A switch whose knob slides from one mark to the other, and takes that mark along.
class Switch : public engine::Component {
public:
    engine::Ref<engine::Image> canclick, bgimg; // the knob and its track
    engine::Ref<engine::Graphic> off, on;       // the marks
    engine::Color offnormalcolor{1, 1, 1, 1},
        offselectcolor{1, 1, 1, 1}; // of the mark "off" while it is off, and while on
    engine::Color onnormalcolor{1, 1, 1, 1}, onselectcolor{1, 1, 1, 1};
    engine::Color offcolor{1, 1, 1, 1}, oncolor{1, 1, 1, 1}; // of the track
    bool isOn = false, isAnimating = false;
    void SetSwitch(bool flag);
    void Toggle();
    void onDisable() override;

private:
    void arrive();
    engine::Keep<engine::Tween> slide;
};

// Colours a toggle's label and picture, and tells its animator.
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
    void Awake(); // again, for scripts that have set its label
    void onCreate() override { Awake(); }
    void onFrame() override;
    void onDisable() override { // nobody tells that the pointer has left a panel that closes
        if (state == ToggleState::Highlighted) rest();
    }

private:
    void rest();
    void forward(bool isOn) { onValueChanged.raise(isOn); }
    engine::Ref<engine::Toggle> toggle;
    engine::Ref<engine::Animator> animator;
};

// Shows one picture after the other.
class ToggleImage : public engine::Component {
public:
    std::vector<engine::Keep<engine::Sprite>> sprites;
    engine::Ref<engine::Image> image;
    int index = 0;
    float codeTime = 0.5f; // seconds between two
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

// Brings the slider to where the pointer is.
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

// While the pointer rests on its slider, the right thumbstick changes it and does not turn the player.
class SliderJoystick : public engine::Component, public engine::PointerEnterHandler, public engine::PointerExitHandler {
public:
    float speed = 3; // units a second; a tenth of the slider's range once it has started
    void OnPointerEnter(engine::PointerEvent&) override;
    void OnPointerExit(engine::PointerEvent& data) override;
    void onStart() override;
    void onFrame() override;
    void onDisable() override { letTurn(); }

private:
    void set(float value);
    void letTurn();
    engine::Ref<engine::Slider> slider;
    engine::Ref<Hestan::PlayerRotation> playerRotation; // only while this one keeps it from turning
    bool isEnter = false;
    float addValue = 0, lastValue = 0;
};
