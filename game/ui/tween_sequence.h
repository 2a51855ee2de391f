#pragma once

#include "engine/ui/selectable.h"
#include "game/ui/sequence_animation.h"

enum class PlayType { None, OnCreate, OnPointerEnter, OnPointExit, OnPointDown, OnPointUp };

// Plays animation steps that are defined in content: on pointer events, on creation, or when called.
class TweenSequence : public engine::Component,
                      public engine::PointerEnterHandler,
                      public engine::PointerExitHandler,
                      public engine::PointerDownHandler,
                      public engine::PointerUpHandler {
public:
    std::vector<SequenceAnimation> m_Sequence;
    std::string m_SequenceName;
    PlayType m_PlayType = PlayType::None;
    float m_Delay = 0;                           // seconds
    engine::Ease m_Ease = engine::Ease::OutQuad; // easing of the whole sequence
    int m_Loops = 1;
    engine::LoopKind m_LoopType = engine::LoopKind::Restart;
    engine::TweenUpdate m_UpdateType = engine::TweenUpdate::Frame;
    bool m_IgnoreTimeScale = false;
    engine::Event<> m_OnPlay, m_OnUpdate, m_OnComplete;
    // The control on the same object. Pointers start the sequence only while it is interactable.
    engine::Ref<engine::Selectable> m_Selectable;
    engine::Keep<engine::Sequence> m_Tween; // the sequence that was played last; a new one stops it

    engine::Sequence* PlayForward() { return play(false); }
    // Plays the steps from the last to the first, each from its end to its start.
    engine::Sequence* PlayReversed() { return play(true); }
    void Play() { PlayForward(); }
    void Complete(bool withCallback);
    void Kill();

    void OnPointerEnter(engine::PointerEvent&) override;
    void OnPointerExit(engine::PointerEvent&) override;
    void OnPointerDown(engine::PointerEvent&) override { playOn(PlayType::OnPointDown); }
    void OnPointerUp(engine::PointerEvent&) override { playOn(PlayType::OnPointUp); }
    void onCreate() override;
    void onDisable() override;

private:
    engine::Sequence* play(bool reverse);
    void playOn(PlayType type);
    bool isPointerInside = false;
};
