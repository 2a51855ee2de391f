#pragma once

#include "engine/animation/animator.h"
#include "engine/graphics/particles.h"
#include "engine/physics/contact.h"
#include "engine/ui/canvas.h"
#include "engine/ui/image.h"
#include "game/patient/extensions_behaviour_tree.h"

enum class FeedbackSmileFaceLv { None, Bad, Poor, Okay, Good, Great };
enum class FeedbackState { Inactive, Active, Finish };
enum class FeedbackPlatform { Community = 1, Store };

class FeedbackManager;

// One of the five faces: a hand that touches it chooses it.
class FeedbackFaceClick : public engine::Component {
public:
    FeedbackSmileFaceLv feedbackLevel = FeedbackSmileFaceLv::None;
    engine::Ref<engine::Image> faceImage; // filled while it is chosen
    engine::Ref<FeedbackManager> feedbackManager;
    void OnSelect() { select(true); }
    void CancelSelect() { select(false); }
    void onContactBegin(const engine::Contact& contact) override;

private:
    void select(bool selected);
    bool _beSelected = false;
};

// The button that confirms the choice, or the one that leads to a platform.
class FeedbackClick : public engine::Component {
public:
    engine::Ref<FeedbackManager> feedbackManager;
    bool confirm = false, redirect = false;
    void onContactBegin(const engine::Contact& contact) override;
};

// Asks how the player likes the game, and then for a word about it elsewhere.
class FeedbackManager : public engine::Component {
public:
    engine::Ref<ExtensionsBehaviourTree> enc;
    engine::Ref<engine::Canvas> canvas;
    engine::Ref<engine::SceneObject> activateInterface, communityInterface, storeInterface, awardInterface; // its pages
    std::vector<engine::Ref<FeedbackFaceClick>> feedbackFaces;
    engine::Ref<engine::ParticleEffect> shakeEffect, tipEffect;
    engine::Ref<engine::Animator> shakeAnimator, tipAnimator;
    bool feedbackOk = false;    // it has been given: nothing asks for it any more
    float pressInterval = 0.6f; // seconds between two touches that count
    engine::Vector3 tipPosInJoinPage{-0.1287f, 0.0722f, 0.3612f};

    void SetActive();
    void SetInactive();
    void ShowAward();
    void HideEffect();
    void Shake(bool flag);
    void OnConfirmClick();
    void OnRedirect();
    void OnSmileFaceClick(FeedbackFaceClick* face);
    void onStart() override;

private:
    DESCRIBED;
    bool accepts(); // this touch
    void showPage(const engine::Ref<engine::SceneObject>& page);
    void choose(FeedbackFaceClick* face);
    void tip(bool flag, int page, bool inJoinPage);
    void sound(const char* event);

    FeedbackState _state = FeedbackState::Inactive;
    FeedbackPlatform _platform = FeedbackPlatform::Community;
    FeedbackSmileFaceLv _lv = FeedbackSmileFaceLv::None;
    double _lastPressAt = -1e9;                   // unscaled: a menu may hold the game
    std::optional<engine::Vector3> _originTipPos; // where content has put it
};
