/*
 * Turns clicks, pointer movement and thumbstick input into changes of switches, toggles, pictures
 * and sliders. `Switch` slides its knob with a tween and ignores `SetSwitch` until `attachMark`
 * has run at the end. `ToggleExtend` passes the toggle's changes through its own event, to which
 * it also listens, so that colours and animator follow. `CustomSlider` computes a value from the
 * pointer's position, while `SliderJoystick` adds up thumbstick input during hovering and gives
 * turning back to the player afterwards.
 */
#include "game/ui/toggles.h"

#include "game/ui/pointer_call.h"

using namespace engine;

// --- a switch

void Switch::SetSwitch(bool flag) {
    // A request during the slide is dropped, not queued: `SetSwitch(false)` shortly after
    // `SetSwitch(true)` leaves the switch on.
    if (flag == isOn || isAnimating) return;
    isOn = flag;
    Toggle();
}

// Shows the state that is already in `isOn`, without flipping it, so `SetSwitch` has to store the
// new state first. If a part is missing, `isAnimating` stays false and later calls still get
// through.
void Switch::Toggle() {
    auto& to = isOn ? on : off;
    auto& from = isOn ? off : on;
    if (!canclick || !bgimg || !to) return;
    isAnimating = true;
    // `attachMark` made the old mark a child of the knob. It has to return to the track first, or
    // it would slide along with the knob.
    if (from) from->object().setParent(&bgimg->object());
    bgimg->setColor(isOn ? oncolor : offcolor);
    if (off) off->setColor(isOn ? offselectcolor : offnormalcolor);
    if (on) on->setColor(isOn ? onselectcolor : onnormalcolor);
    Ref<Rectangle> knob = canclick->rectangle();
    float x = to->object().localPosition().x;
    // The functions hold the knob rather than the switch, and read y anew at each step, so that
    // only x is animated.
    slide = tweens::value([knob] { return knob->anchoredPosition().x; },
                          [knob](float at) {
                              knob->setAnchoredPosition({at, knob->anchoredPosition().y});
                          },
                          x, 0.5f);
    slide->target = knob;
    slide->unscaled = true; // the switch may be on the pause menu
    // `attachMark` is where this class clears `isAnimating`. A slide that never completed would
    // block `SetSwitch` for good.
    slide->onComplete.add(*this, &Switch::attachMark);
}

void Switch::attachMark() {
    isAnimating = false;
    slide = nullptr;
    if (auto& mark = isOn ? on : off) mark->object().setParent(&canclick->object());
}

void Switch::onDisable() { // finish the movement, so that the knob is in place when the panel opens again
    // Completing the tween runs `attachMark`, which clears `slide`. The extra `Keep` holds the
    // tween until its own call has returned.
    if (slide) Keep<Tween>(slide)->complete();
}

// --- a toggle's looks

void ToggleExtend::Awake() {
    toggle = object().get<engine::Toggle>();
    animator = object().get<Animator>();
    // Removing before adding keeps a single registration, however often this runs.
    onValueChanged.remove(*this, &ToggleExtend::OnSelectClicked); // scripts may call this again
    onValueChanged.add(*this, &ToggleExtend::OnSelectClicked);
    // Without a label the toggle stays unconnected. A later call, once the label is set, connects
    // it.
    if (!toggle || !text) return;
    toggle->onValueChanged.remove(*this, &ToggleExtend::forward);
    toggle->onValueChanged.add(*this, &ToggleExtend::forward);
}

void ToggleExtend::OnSelectClicked(bool isOn) {
    Color color = isOn ? checktextColor : normalcolor;
    if (text) text->setColor(color);
    if (image) image->setColor(color);
    if (animator) SetTrigger(isOn ? "Selected" : "Normal");
}

void ToggleExtend::OnChangeIsOnFasle(bool isOn) {
    if (!toggle) Awake(); // its panel has never been open
    // Still null if the object has no toggle; the call then does nothing.
    if (toggle) toggle->setIsOn(isOn);
}

void ToggleExtend::SetTrigger(const std::string& name) {
    static constexpr const char* names[] = {"Normal", "Highlighted", "Pressed", "Selected"};
    auto known = std::find(std::begin(names), std::end(names), name);
    // The position in `names` becomes the state, so both lists need the same order: "Pressed" has
    // index 2 and gives `ToggleState(2)`. An unknown name leaves `state` alone and resets nothing,
    // but is still sent to the animator.
    if (known != std::end(names)) state = ToggleState(known - names);
    if (!animator) return;
    // An earlier trigger may still be set, and would end the new state at once.
    for (const char* other : names)
        if (known != std::end(names) && animator->hasParameter(other, ParameterKind::Trigger))
            animator->resetTrigger(other);
    animator->setTrigger(name);
}

void ToggleExtend::rest() { SetTrigger(toggle && toggle->isOn() ? "Selected" : "Normal"); }

void ToggleExtend::onFrame() { // a group may have switched the toggle off while its animator was busy
    if (!animator || !toggle || toggle->isOn()) return;
    std::string now = animator->currentState().name;
    // "Highlighted" is left alone while `state` agrees, because the pointer is then over the
    // toggle. With `state` at `Normal`, the animator has missed the change and gets the trigger
    // again.
    if (now == "Selected" || (now == "Highlighted" && state == ToggleState::Normal)) SetTrigger("Normal");
}

// --- pictures and triggers

void ToggleImage::Switch() {
    if (!image || sprites.empty()) return;
    double now = world().clock.unscaledTime;
    // `lastTime` starts far in the past, so the first call gets through. `Init` neither checks nor
    // changes it.
    if (now - lastTime < codeTime) return logWarning("Switch: now - codeTime < 0.5f");
    lastTime = now;
    // Wraps around: with three sprites, index 2 leads to (2 + 1) % 3 = 0.
    Init((index + 1) % int(sprites.size()));
}

void ToggleImage::Init(int to) {
    if (to < 0 || size_t(to) >= sprites.size()) return;
    index = to;
    if (image) image->setSprite(sprites[size_t(to)]);
}

void ToggleAnimatorTrigger::onStart() {
    m_Animator = object().get<Animator>();
    m_Toggle = object().get<engine::Toggle>();
    if (!m_Animator || !m_Toggle) return;
    // `onEnable` has no effect until both references are set, so it is repeated here for a toggle
    // that starts switched on.
    onEnable();
    m_Toggle->onValueChanged.add(*this, &ToggleAnimatorTrigger::change);
}

void ToggleAnimatorTrigger::onEnable() {
    if (m_Animator && m_Toggle && m_Toggle->isOn()) m_Animator->setTrigger(m_OnTrigger);
}

void ToggleAnimatorTrigger::change(bool isOn) {
    if (!m_Animator) m_Animator = object().get<Animator>();
    if (!m_Animator) return;
    // Both triggers are cleared, because one left over from a quick earlier change could otherwise
    // fire after the new one.
    m_Animator->resetTrigger(m_OnTrigger);
    m_Animator->resetTrigger(m_OffTrigger);
    m_Animator->setTrigger(isOn ? m_OnTrigger : m_OffTrigger);
}

// --- sliders

void CustomSlider::OnPointerDown(PointerEvent& data) {
    isDragging = true;
    follow(data);
}

void CustomSlider::OnDrag(PointerEvent& data) {
    // Drags count only between a press on this object and its release or the closing of the panel.
    if (isDragging) follow(data);
}

void CustomSlider::follow(const PointerEvent& data) {
    auto* area = object().get<Rectangle>();
    auto point = area && slider ? pointOn(*area, data.position, data.pressEventCamera()) : std::nullopt;
    if (!point) return;
    Rect rect = area->rect();
    // `rect.x` is the left edge. With x = -100 and width 200, a point at 50 gives 150 / 200 =
    // 0.75, which is 7.5 on a slider from 0 to 10. Points beyond the edges give the minimum or
    // maximum.
    float fraction = rect.width > 0 ? clamp01((point->x - rect.x) / rect.width) : 0;
    slider->setValue(slider->minValue() + fraction * (slider->maxValue() - slider->minValue()));
}

void SliderJoystick::onStart() {
    slider = object().get<Slider>();
    if (slider) speed = (slider->maxValue() - slider->minValue()) / 10;
}

void SliderJoystick::OnPointerEnter(PointerEvent&) {
    if (!slider) return;
    addValue = 0;
    isPointerInside = true;
    lastValue = slider->value();
    auto* rotation = Hestan::InputBridge::Instance().object().inChildren<Hestan::PlayerRotation>(true);
    // If turning is already disabled, the scripts have done it and will enable it again.
    if (!playerRotation && rotation && rotation->AllowInput) {
        playerRotation = rotation;
        logInfo("AllowInput: {0}  {1}", object().name(), rotation->AllowInput);
        rotation->AllowInput = false;
    }
}

// Restores only what `OnPointerEnter` took away. A second call, such as closing the panel after
// the pointer has left, changes nothing.
void SliderJoystick::allowTurning() {
    isPointerInside = false;
    if (playerRotation) playerRotation->AllowInput = true;
    playerRotation = nullptr;
}

void SliderJoystick::OnPointerExit(PointerEvent& data) {
    // Has to be computed before `allowTurning`, which clears `isPointerInside`.
    bool hasChanged = isPointerInside && slider && slider->value() != lastValue;
    allowTurning();
    if (hasChanged) send<EndDragHandler>(&object(), data); // as if the slider had been dragged
}

void SliderJoystick::onFrame() {
    if (!isPointerInside || !slider || !slider->IsInteractable()) return;
    float x = Hestan::InputBridge::Instance().RightThumbstickAxis.x;
    // Beyond this dead zone only the direction counts: 0.4 and 1.0 move the slider equally fast.
    if (std::abs(x) < 0.3f) return;
    addValue += (x > 0 ? speed : -speed) * world().clock.unscaledFrameTime;
    // A slider with whole numbers moves in full units and the rest waits in `addValue`. At 5 units
    // per second and 0.02 seconds per frame, each frame adds 0.1, so a step comes about every ten
    // frames; -1.2 moves by -1 and keeps -0.2.
    float whole = slider->wholeNumbers() ? std::trunc(addValue) : addValue;
    if (whole == 0) return;
    addValue -= whole;
    set(slider->value() + whole);
}

void SliderJoystick::set(float value) {
    slider->setValue(value);
    // Listeners get the value read back from the slider, which may differ from the requested one.
    slider->onValueChanged.raise(slider->value());
}

DESCRIBE(Switch, Component) {
    FIELDS(canclick, off, offnormalcolor, offselectcolor, on, onnormalcolor, onselectcolor, bgimg, offcolor, oncolor,
           isOn);
    // A stored true would block `SetSwitch`, with no slide running to clear it.
    field<&Self::isAnimating>("isAnimating").isStored = false;
    METHODS(SetSwitch, Toggle);
}

DESCRIBE_ENUM(ToggleExtend::ToggleState, Normal, Highlighted, Pressed, Selected);
DESCRIBE(ToggleExtend, Component) {
    FIELDS(text, image, checktextColor, normalcolor, state);
    EVENTS(onValueChanged);
    METHODS(OnSelectClicked, OnChangeIsOnFasle, SetTrigger);
    extension<&pointerCall<Self, &Self::OnPointerEnter>>("OnPointerEnter").defaults(nullptr);
    extension<&pointerCall<Self, &Self::OnPointerExit>>("OnPointerExit").defaults(nullptr);
    extension<&pointerCall<Self, &Self::OnPointerDown>>("OnPointerDown").defaults(nullptr);
    extension<&pointerCall<Self, &Self::OnPointerUp>>("OnPointerUp").defaults(nullptr);
    METHODS(Awake);
}

DESCRIBE(ToggleImage, Component) {
    FIELDS(sprites, image, index, codeTime);
    METHODS(Switch, Init);
}

DESCRIBE(ToggleAnimatorTrigger, Component) { FIELDS(m_OnTrigger, m_OffTrigger); }

DESCRIBE(CustomSlider, Component) {}
DESCRIBE(SliderJoystick, Component) { field<&Self::speed>("speed"); }
