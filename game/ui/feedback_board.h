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

// One of the five faces for rating the game. The touch of a hand selects it.
class FeedbackFaceClick : public engine::Component {
public:
    FeedbackSmileFaceLv feedbackLevel = FeedbackSmileFaceLv::None;
    engine::Ref<engine::Image> faceImage; // filled while the face is selected
    engine::Ref<FeedbackManager> feedbackManager;
    void OnSelect() { select(true); }
    void CancelSelect() { select(false); }
    void onContactBegin(const engine::Contact& contact) override;

private:
    void select(bool selected);
    bool isSelected = false;
};

// A button that confirms the selected face, or one that opens the chosen platform.
class FeedbackClick : public engine::Component {
public:
    engine::Ref<FeedbackManager> feedbackManager;
    bool confirm = false, redirect = false;
    void onContactBegin(const engine::Contact& contact) override;
};

// Asks how the player likes the game, and then for a review or a visit to the community.
class FeedbackManager : public engine::Component {
public:
    engine::Ref<ExtensionsBehaviourTree> enc;
    engine::Ref<engine::Canvas> canvas;
    // The pages of the board.
    engine::Ref<engine::SceneObject> activateInterface, communityInterface, storeInterface, awardInterface;
    std::vector<engine::Ref<FeedbackFaceClick>> feedbackFaces;
    engine::Ref<engine::ParticleEffect> shakeEffect, tipEffect;
    engine::Ref<engine::Animator> shakeAnimator, tipAnimator;
    bool feedbackOk = false;    // true once feedback was given; the board then no longer asks for it
    float pressInterval = 0.6f; // minimum seconds between two accepted touches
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
    bool acceptsTouch(); // false for a touch too soon after the last one
    void showPage(const engine::Ref<engine::SceneObject>& page);
    void selectFace(FeedbackFaceClick* face);
    void tip(bool flag, int page, bool inJoinPage);
    void sound(const char* event);

    FeedbackState _state = FeedbackState::Inactive;
    FeedbackPlatform platform = FeedbackPlatform::Community;
    FeedbackSmileFaceLv level = FeedbackSmileFaceLv::None;
    double lastTouchTime = -1e9;                        // in unscaled time, because a menu may pause the game
    std::optional<engine::Vector3> originalTipPosition; // position of the tip in content
};
