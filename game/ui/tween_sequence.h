#pragma once

#include "engine/ui/selectable.h"
#include "game/ui/sequence_animation.h"

enum class PlayType { None, OnCreate, OnPointerEnter, OnPointExit, OnPointDown, OnPointUp };

// Movements and fades that content lists step by step, played by pointers, by its creation, or on request.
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
    engine::Ease m_Ease = engine::Ease::OutQuad; // of the time line as a whole
    int m_Loops = 1;
    engine::LoopKind m_LoopType = engine::LoopKind::Restart;
    engine::TweenUpdate m_UpdateType = engine::TweenUpdate::Frame;
    bool m_IgnoreTimeScale = false;
    engine::Event<> m_OnPlay, m_OnUpdate, m_OnComplete;
    engine::Ref<engine::Selectable> m_Selectable; // on the same object: pointers play only while it is interactable
    engine::Keep<engine::Sequence> m_Tween;       // the latest play, which ends the one before

    engine::Sequence* PlayForward() { return play(false); }
    engine::Sequence* PlayReversed() {
        return play(true);
    } // from the last step to the first, each from its end to its start
    void Play() { PlayForward(); }
    void Complete(bool withCallback);
    void Kill();

    void OnPointerEnter(engine::PointerEvent&) override { playOn(PlayType::OnPointerEnter); }
    void OnPointerExit(engine::PointerEvent&) override { playOn(PlayType::OnPointExit); }
    void OnPointerDown(engine::PointerEvent&) override { playOn(PlayType::OnPointDown); }
    void OnPointerUp(engine::PointerEvent&) override { playOn(PlayType::OnPointUp); }
    void onCreate() override;

private:
    engine::Sequence* play(bool reverse);
    void playOn(PlayType type);
};
