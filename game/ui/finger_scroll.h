#pragma once

#include "engine/physics/collider.h"
#include "engine/ui/image.h"
#include "game/hands/interaction_finger.h"
#include "game/ui/achievements.h"

// Scrolls the content of a panel with a fingertip in the trigger in front of it.
class FingerScroll : public engine::Component {
public:
    engine::Ref<engine::Rectangle> ScrollContent, ScrollViewport;
    float scrollSensitivity = 0.1f;   // 1: the content moves exactly with the finger
    float minScrollThreshold = 5e-4f; // minimum movement between two samples, in units of the panel
    bool useSmoothing = true;
    float smoothingFactor = 0.2f;  // fraction of the remaining distance that the content moves in each frame
    float velocityDecay = 0.95f;   // fraction of the speed that remains after each frame
    float maxScrollSpeed = 1000;   // units per second
    float scrollInterval = 0.016f; // seconds between two samples

    engine::Vector2 targetScrollPosition() const { return targetPosition; }
    void setTargetScrollPosition(engine::Vector2 position) { targetPosition = position, hasTarget = true; }
    bool IsHandSideTouching(bool isRightHand) const {
        return touchingFinger && touchingFinger->IsRightHand == isRightHand;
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
    float clamped(float position) const;   // limited to the range of the content
    void jumpTo(engine::Vector2 position); // moves the content immediately and stops scrolling

private:
    void touch(engine::Collider& other);
    void leave();
    void follow(engine::Vector3 point);
    void coast(); // continues scrolling after the finger has left, with decreasing speed
    const int axis;
    const float sign;
    engine::Vector3 lastPenPosition{0};
    engine::Vector2 contentStartPosition{0}, targetPosition{0}, scrollVelocity{0};
    // The position that this component has set. If the content is elsewhere, something else has moved it.
    engine::Vector2 lastSetPosition{0};
    engine::Ref<Hestan::InteractionFinger> touchingFinger;
    double lastUpdateTime = 0;
    bool isStickScrolling = false; // true while a thumbstick scrolls
    bool hasTarget = false;        // true once a target position was set, maybe before the first frame
};

class ScrollHelper : public FingerScroll {
public:
    ScrollHelper() : FingerScroll(1, 1) {}
};

// Switches between the two pages of the achievement board. A tab with a button also opens its page, for players with a
// mouse.
class HorizontalScrollHelper : public FingerScroll {
public:
    HorizontalScrollHelper() : FingerScroll(0, -1) {} // the x axis of the trigger points to the player's left
    engine::Ref<AchievementController> achievementController;
    engine::Ref<engine::Image> Left_imgar, Right_imgar; // tabs of the two pages
    int CurrentIndex = 1;
    float itemWidth = 100, itemSpacing = 20; // no effect; scripts and content may set them
    float minSnapDistance = 50;

    void JumpToTargetachievement() { turnTo(2); }
    void onStart() override;

private:
    static constexpr float firstPagePosition = 295; // position of the content on the first page
    void begin() override { scrollStartX = ScrollContent->anchoredPosition().x; }
    void end() override;
    bool eases() const override { return useSmoothing && targetX == firstPagePosition; }
    void turnBack() { turnTo(1); }
    void turnTo(int page);
    void showTabs();
    void showPage();
    float targetX = 0, scrollStartX = 0;
};
