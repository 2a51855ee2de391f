#pragma once

#include "game/player/pointed_key.h"

class CountryFlagsPanel;

class CountryFlagsItem : public Hestan::PointedKey {
public:
    engine::Ref<CountryFlagsPanel> panel;
    std::string Keycode; // passed to `OnPress`
    void EnterState(const std::string& state);
    void PlayClickSound() override;
    virtual void OnKeyHit() { OnKeyHit(Keycode); }
    virtual void OnKeyHit(const std::string& key);
};

class CountryFlagsRow : public engine::Component {
public:
    std::vector<engine::Ref<CountryFlagsItem>> items;
    engine::Ref<engine::Rectangle> rectTransform;
    bool IsInRect(engine::PointerEvent& data);
    CountryFlagsItem* GetKey(engine::PointerEvent& data);
    void onCreate() override;
};

// A panel of flags to choose from with a pointer. The last pressed flag stays marked.
class CountryFlagsPanel : public engine::Component {
public:
    static inline engine::PerWorld<engine::Ref<CountryFlagsPanel>> instance; // the panel that was started last
    std::string KeyPressSound; // no effect; scripts and content may set it
    std::string KeyEnterSound; // event path of the click sound
    bool inHover = false;
    engine::Callback<void(std::string)> OnPress;
    engine::Vector2 RayLocalPoint{0};
    engine::Ref<Hestan::VRUISystem> vrUISystem;
    std::vector<engine::Ref<CountryFlagsRow>> Rows;
    std::vector<engine::Ref<CountryFlagsItem>> Items;
    engine::Ref<engine::Rectangle> rectTransform;
    engine::Ref<CountryFlagsItem> hoveredItem, pressedItem, lastPressedItem;

    void Init(engine::Callback<void(std::string)> action);
    void PressKey(const std::string& key);
    // `by` is the pointer that causes the event. Without it, the hand's pointer is used.
    void OnEnterKeyBorder(engine::PointerEvent* by = nullptr);
    void OnExitKeyBorder();
    void OnMoveKeyBorder();
    void OnPressDownKeyBorder(engine::PointerEvent* by = nullptr);
    void OnPressUpKeyBorder();
    void onStart() override;
    void onFrame() override;
    void onDisable() override;

private:
    void removeHighlight();
    engine::Keep<engine::PointerEvent> pointer;
};
