#pragma once

#include "engine/physics/collider.h"
#include "engine/ui/image.h"
#include "game/hands/interaction_finger.h"
#include "game/ui/achievements.h"

// A fingertip in the trigger before a panel pushes its content along.
class FingerScroll : public engine::Component {
public:
    engine::Ref<engine::Rectangle> ScrollContent, ScrollViewport;
    float scrollSensitivity = 0.1f;   // 1: what the finger touches stays under it
    float minScrollThreshold = 5e-4f; // units of the panel, between two samples
    bool useSmoothing = true;
    float smoothingFactor = 0.2f;  // part of the way to its place that the content goes in each frame
    float velocityDecay = 0.95f;   // what is left of the speed after each frame
    float maxScrollSpeed = 1000;   // units a second
    float scrollInterval = 0.016f; // seconds between two samples

    engine::Vector2 targetScrollPosition() const { return _targetScrollPosition; }
    void setTargetScrollPosition(engine::Vector2 position) { _targetScrollPosition = position, isAsked = true; }
    bool IsHandSideTouching(bool isRightHand) const {
        return _interactionFinger && _interactionFinger->IsRightHand == isRightHand;
    }

    void onStart() override;
    void onFrame() override;
    void onDisable() override;
    void onTriggerEnter(engine::Collider& other) override { touch(other); }
    void onTriggerStay(engine::Collider& other) override;
    void onTriggerExit(engine::Collider& other) override;

protected:
    FingerScroll(int axis, float sign) : axis(axis), sign(sign) {}
    virtual void begin() {}
    virtual void end() {}
    virtual bool eases() const { return useSmoothing; }
    float clamped(float position) const;  // to where the content may be
    void putAt(engine::Vector2 position); // at once, and there it stays

private:
    void touch(engine::Collider& other);
    void follow(engine::Vector3 point);
    void roll();
    const int axis;
    const float sign;
    engine::Vector3 lastPenPosition{0};
    engine::Vector2 contentStartPosition{0}, _targetScrollPosition{0}, scrollVelocity{0};
    engine::Vector2 leftAt{0}; // by us; elsewhere it is when something else has moved it
    engine::Ref<Hestan::InteractionFinger> _interactionFinger;
    double lastUpdateTime = 0;
    bool raySmoothing = false; // a thumbstick scrolls
    bool isAsked = false;      // for a place, maybe before the first frame
};

class ScrollHelper : public FingerScroll {
public:
    ScrollHelper() : FingerScroll(1, 1) {}
};

// Turns between the two pages of the achievements' board. A tab that is a button turns to its page, too: a mouse has no
// finger.
class HorizontalScrollHelper : public FingerScroll {
public:
    HorizontalScrollHelper() : FingerScroll(0, -1) {} // its trigger's x points to the player's left
    engine::Ref<AchievementController> achievementController;
    engine::Ref<engine::Image> Left_imgar, Right_imgar; // the pages' tabs
    int CurrentIndex = 1;
    float itemWidth = 100, itemSpacing = 20; // kept for content
    float minSnapDistance = 50;

    void JumpToTargetachievement() { turnTo(2); }
    void onStart() override;

private:
    static constexpr float firstPage = 295; // where the content is then
    void begin() override { scrollStartX = ScrollContent->anchoredPosition().x; }
    void end() override;
    bool eases() const override { return useSmoothing && end_x == firstPage; }
    void turnBack() { turnTo(1); }
    void turnTo(int page);
    void showTabs();
    void showPage();
    float end_x = 0, scrollStartX = 0;
};
