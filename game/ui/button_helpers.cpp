/*
 * Turns touches, selection and pointer movement into effects on controls, with three components
 * that share no state and keep their own flags or timer.
 */
#include "game/ui/button_helpers.h"

#include <algorithm>

using namespace engine;

void ButtonHelper::onCreate() {
    if (!button) button = object().get<Button>();
}
void ButtonHelper::onFrame() {
    if (click_time > 0) click_time -= world().clock.frameTime;
}

void ButtonHelper::onTriggerEnter(Collider& other) {
    if (!isActive() || !other.object().get<Hestan::InteractionFinger>()) return;
    // Drops fingertips that vanished or were switched off inside the trigger; a leftover entry
    // would keep isFirst false and block clicks.
    std::erase_if(fingers, [](auto& finger) { return !finger || !finger->isActive(); });
    if (std::find(fingers.begin(), fingers.end(), &other) != fingers.end()) return;
    bool isFirst = fingers.empty();
    fingers.push_back(other);
    // A finger that enters during the wait is still recorded, so it has to leave and enter again
    // to click. With 0.5 s, one that enters after 0.3 s and stays doesn't click later.
    if (!isFirst || click_time > 0 || !button) return;
    click_time = detal_time;
    button->Press();
}

void ButtonHelper::onTriggerExit(Collider& other) { std::erase(fingers, &other); }

void ButtonNormal::show(bool selected) {
    isSelected = selected;
    for (auto& graphic : graphicList)
        if (graphic) graphic->setColor(selected ? selectColor : normalColor);
}

void ButtonShowState::onFrame() {
    if (!isPressed || isPointerInside) return;
    isPressed = false;
    Keep<PointerEvent> event = make<PointerEvent>();
    send<PointerUpHandler>(&object(), *event);
}

DESCRIBE(ButtonHelper, Component) { FIELDS(button, detal_time); }

DESCRIBE(ButtonNormal, Component) {
    FIELDS(graphicList, normalColor, selectColor);
    field<&Self::isSelected>("isSelected").isStored = false;
}

DESCRIBE(ButtonShowState, Component) {}
