#include "engine/ui/selectable.h"

#include "engine/animation/animator.h"
#include "engine/ui/panels.h"

#include <cmath>

namespace engine {

void Selectable::setInteractable(bool interactable) {
    if (mayInteract == interactable) return;
    mayInteract = interactable;
    EventSystem* system = *EventSystem::current;
    if (!interactable && system && system->currentSelectedGameObject() == &object())
        system->SetSelectedGameObject(nullptr);
    refreshState();
}

bool Selectable::IsInteractable() const { return mayInteract && CanvasGroup::at(object()).interactable; }

Selectable::State Selectable::state() const {
    if (!IsInteractable()) return State::Disabled;
    if (isPointerDown) return State::Pressed;
    if (isPointerInside) return State::Highlighted; // even if the last click selected it
    return isSelected ? State::Selected : State::Normal;
}

void Selectable::refreshState(bool atOnce) {
    if (!isActive()) return;
    State now = state();
    if (shown == now && !atOnce) return;
    shown = now;
    shownColors = colors;
    show(now, atOnce);
}

void Selectable::refreshColors() {
    if (shown && std::exchange(shownColors, colors) != colors) show(*shown, false);
}

Graphic* Selectable::target() const { return targetGraphic ? targetGraphic.get() : object().get<Graphic>(); }

void Selectable::show(State state, bool atOnce) {
    Graphic* graphic = target();
    if (transition == Transition::ColorTint && graphic) {
        const Color* tints[] = {&colors.normalColor, &colors.highlightedColor, &colors.pressedColor,
                                &colors.selectedColor, &colors.disabledColor};
        Color tint = *tints[int(state)];
        float m = colors.colorMultiplier;
        graphic->fadeTo({tint.r * m, tint.g * m, tint.b * m, tint.a * m}, atOnce ? 0 : colors.fadeDuration);
    }
    if (auto* image = dynamic_cast<Image*>(graphic); transition == Transition::SpriteSwap && image) {
        const Keep<Sprite> sprites[] = {nullptr, spriteState.highlightedSprite, spriteState.pressedSprite,
                                        spriteState.selectedSprite, spriteState.disabledSprite};
        image->setOverrideSprite(sprites[int(state)]);
    }
    auto* animator = transition == Transition::Animation ? object().get<Animator>() : nullptr;
    if (!animator || !animator->controller) return;
    const std::string* triggers[] = {&animationTriggers.normalTrigger, &animationTriggers.highlightedTrigger,
                                     &animationTriggers.pressedTrigger, &animationTriggers.selectedTrigger,
                                     &animationTriggers.disabledTrigger};
    for (const std::string* trigger : triggers)
        if (!trigger->empty()) animator->resetTrigger(*trigger);
    if (!triggers[int(state)]->empty()) animator->setTrigger(*triggers[int(state)]);
}

// --- pointers and selection

bool Selectable::mayBePressed(const PointerEvent& data) const {
    return data.button == PointerButton::Left && isActive() && IsInteractable();
}

void Selectable::OnPointerEnter(PointerEvent&) {
    isPointerInside = true;
    refreshState();
}

void Selectable::OnPointerExit(PointerEvent&) {
    isPointerInside = false;
    refreshState();
}

void Selectable::OnPointerDown(PointerEvent& data) {
    if (data.button != PointerButton::Left) return;
    if (IsInteractable() && navigation.mode != Navigation::Mode::None && !KeepsSelection::at(&object())) Select();
    isPointerDown = true;
    refreshState();
}

void Selectable::OnPointerUp(PointerEvent& data) {
    if (data.button != PointerButton::Left) return;
    isPointerDown = false;
    refreshState();
}

void Selectable::OnSelect(UiEvent&) {
    isSelected = true;
    refreshState();
}

void Selectable::OnDeselect(UiEvent&) {
    isSelected = false;
    refreshState();
}

void Selectable::Select() {
    if (EventSystem* system = *EventSystem::current) system->SetSelectedGameObject(&object());
}

void Selectable::onCreate() { object().getOrAdd<Rectangle>(); }

void Selectable::onEnable() {
    EventSystem* system = *EventSystem::current;
    isSelected = system && system->currentSelectedGameObject() == &object();
    isPointerDown = false;
    refreshState(true);
}

void Selectable::onDisable() {
    isPointerInside = isPointerDown = isSelected = false;
    EventSystem* system = *EventSystem::current;
    if (system && system->currentSelectedGameObject() == &object()) system->SetSelectedGameObject(nullptr);
    shown.reset();
    if (object().isBeingDestroyed()) return;
    if (Graphic* graphic = target(); graphic && transition == Transition::ColorTint) graphic->fadeTo({1, 1, 1, 1}, 0);
    if (auto* image = dynamic_cast<Image*>(target()); image && transition == Transition::SpriteSwap)
        image->setOverrideSprite(nullptr);
}

void Selectable::onTreeChange() { refreshState(); }

// --- moving the selection by keys

void Selectable::OnMove(MoveEvent& data) {
    Selectable* next = nullptr;
    switch (data.moveDir) {
    case MoveDirection::Left: next = FindSelectableOnLeft(); break;
    case MoveDirection::Right: next = FindSelectableOnRight(); break;
    case MoveDirection::Up: next = FindSelectableOnUp(); break;
    case MoveDirection::Down: next = FindSelectableOnDown(); break;
    case MoveDirection::None: return;
    }
    if (next && next->isActive()) next->Select();
}

Selectable* Selectable::neighbour(MoveDirection direction) {
    bool upright = direction == MoveDirection::Up || direction == MoveDirection::Down;
    if (navigation.mode == Navigation::Mode::Explicit) {
        const Ref<Selectable>* chosen[] = {&navigation.selectOnLeft, &navigation.selectOnUp, &navigation.selectOnRight,
                                           &navigation.selectOnDown};
        return *chosen[int(direction)];
    }
    bool searches = navigation.mode == Navigation::Mode::Automatic ||
                    navigation.mode == (upright ? Navigation::Mode::Vertical : Navigation::Mode::Horizontal);
    if (!searches) return nullptr;
    static constexpr Vector3 directions[] = {{-1, 0, 0}, {0, 1, 0}, {1, 0, 0}, {0, -1, 0}};
    return FindSelectable(object().directionToWorld(directions[int(direction)]));
}

Selectable* Selectable::FindSelectable(Vector3 direction) const {
    direction = normalized(direction);
    auto centerOf = [](const SceneObject& o) {
        auto* rectangle = o.get<Rectangle>();
        Rect r = rectangle ? rectangle->rect() : Rect{};
        return o.toWorld({r.x + r.width / 2, r.y + r.height / 2, 0});
    };
    // Distances are measured from the middle of this control's edge in the given direction.
    Vector3 local = object().directionToLocal(direction);
    Rect r = object().getOrAdd<Rectangle>().rect();
    float longest = std::max({std::abs(local.x), std::abs(local.y), 1e-6f});
    Vector3 start = object().toWorld(
        {r.x + r.width / 2 * (1 + local.x / longest), r.y + r.height / 2 * (1 + local.y / longest), 0});
    Selectable* best = nullptr;
    float bestScore = 0;
    world().each<Selectable>([&](Selectable& other) {
        if (&other == this || !other.isActive() || other.navigation.mode == Navigation::Mode::None ||
            !other.IsInteractable())
            return;
        Vector3 offset = centerOf(other.object()) - start;
        float towards = dot(direction, offset);
        if (towards <= 0) return;
        // Prefers near controls that are straight ahead.
        float score = towards / std::max(lengthSquared(offset), 1e-12f);
        if (score > bestScore) best = &other, bestScore = score;
    });
    return best;
}

}

using engine::Selectable;
DESCRIBE_ENUM(engine::Selectable::Transition, None, ColorTint, SpriteSwap, Animation);
DESCRIBE_ENUM(engine::Selectable::State, Normal, Highlighted, Pressed, Selected, Disabled);
DESCRIBE_ENUM(engine::Selectable::Navigation::Mode, None, Horizontal, Vertical, Automatic, Explicit);
DESCRIBE(engine::KeepsSelection, engine::Component) {}
DESCRIBE(engine::Selectable::Colors, engine::Record) {
    FIELDS(normalColor, highlightedColor, pressedColor, selectedColor, disabledColor, colorMultiplier, fadeDuration);
}

DESCRIBE(engine::Selectable::Sprites, engine::Record) {
    FIELDS(highlightedSprite, pressedSprite, selectedSprite, disabledSprite);
}

DESCRIBE(engine::Selectable::Triggers, engine::Record) {
    FIELDS(normalTrigger, highlightedTrigger, pressedTrigger, selectedTrigger, disabledTrigger);
}

DESCRIBE(engine::Selectable::Navigation, engine::Record) {
    FIELDS(mode, selectOnUp, selectOnDown, selectOnLeft, selectOnRight);
}

DESCRIBE(engine::Selectable, engine::Component) {
    FIELDS(transition, colors, spriteState, animationTriggers, navigation, targetGraphic);
    property<&Self::interactable, &Self::setInteractable>("interactable").isStored = true;
    property<&Self::state>("currentSelectionState");
    METHODS(IsInteractable, Select, FindSelectable);
}
