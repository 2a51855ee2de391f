/*
 * Turns the touches of a hand into a rating, and the rating into an offer to visit the community
 * or the store. Faces and buttons only detect the touch and pass it to the manager, whose handlers
 * share one timer, so a touch on one control also delays the next. A face sets `level`, confirming
 * derives `platform` from it, and redirecting reports that platform to the scripts.
 */
#include "game/ui/feedback_board.h"

#include "game/hands/hand_physics.h"
#include "game/sound/audio_manager.h"

using namespace engine;

static bool isHand(const Contact& contact) {
    return contact.object && contact.object->inParents<Hestan::HandPhysics>();
}

// A face that is already selected ignores further touches, so a hand brushing it again doesn't
// restart the wait for the other controls.
void FeedbackFaceClick::onContactBegin(const Contact& contact) {
    if (isActive() && !isSelected && feedbackManager && isHand(contact)) feedbackManager->OnSmileFaceClick(this);
}

void FeedbackFaceClick::select(bool selected) {
    isSelected = selected;
    if (faceImage) faceImage->setFillAmount(selected ? 1 : 0);
}

void FeedbackClick::onContactBegin(const Contact& contact) {
    if (!isActive() || !feedbackManager || !isHand(contact)) return;
    if (confirm) feedbackManager->OnConfirmClick();
    else if (redirect) feedbackManager->OnRedirect();
}

// --- the board

void FeedbackManager::onStart() {
    if (canvas) canvas->sortingOrder = 1;
}

void FeedbackManager::showPage(const Ref<SceneObject>& page) {
    // Null entries are skipped, so a null page matches none of them and hides all four.
    for (auto& one : {activateInterface, communityInterface, storeInterface, awardInterface})
        if (one) one->setActive(one == page);
}

void FeedbackManager::selectFace(FeedbackFaceClick* face) {
    for (auto& one : feedbackFaces)
        if (one) one == face ? one->OnSelect() : one->CancelSelect();
}

void FeedbackManager::sound(const char* event) {
    AudioManager::Instance().Play(event, &object(), AudioManager::PlayMode::Single);
}

// Prevents repeated presses by a trembling hand or by several fingers.
bool FeedbackManager::acceptsTouch() {
    // A rejected touch leaves the time alone, so trembling doesn't prolong the wait. An accepted
    // one starts a new wait, so call this once per touch.
    double now = world().clock.unscaledTime;
    if (now - lastTouchTime <= pressInterval) return false;
    lastTouchTime = now;
    return true;
}

void FeedbackManager::OnSmileFaceClick(FeedbackFaceClick* face) {
    if (!face || !acceptsTouch()) return;
    level = face->feedbackLevel;
    selectFace(face);
    tip(false, 1, false);
    sound("event:/gameplay/item_attach");
}

// Confirming at 10 s with an interval of 0.6 s stores 10 + 3 - 0.6 = 12.4 as the last touch, so
// touches are refused until 13 s have passed, including those on the redirect button.
void FeedbackManager::OnConfirmClick() {
    if (!acceptsTouch() || level == FeedbackSmileFaceLv::None) return;
    // Relies on the order of the enumerators: Bad, Poor and Okay lead to the community, Good and
    // Great to the store.
    platform = level <= FeedbackSmileFaceLv::Okay ? FeedbackPlatform::Community : FeedbackPlatform::Store;
    showPage(platform == FeedbackPlatform::Community ? communityInterface : storeInterface);
    // Ignore touches for three seconds, to give the player time to read.
    lastTouchTime = world().clock.unscaledTime + 3 - pressInterval;
    sound("event:/gameplay/cabinet_button");
    if (!feedbackOk) tip(true, 2, true);
}

void FeedbackManager::OnRedirect() {
    if (!acceptsTouch()) return;
    // Scripts receive 1 for the community and 2 for the store.
    if (auto table = enc ? enc->scriptTable() : nullptr) table->call("redirect_to_feedback", int(platform));
}

void FeedbackManager::SetActive() {
    // Only the change from Inactive clears the old rating. A repeated call keeps the page and the
    // selected face and just starts the effects again.
    if (_state == FeedbackState::Inactive) {
        _state = FeedbackState::Active;
        level = FeedbackSmileFaceLv::None;
        selectFace(nullptr);
        showPage(activateInterface);
    }
    if (_state == FeedbackState::Finish || feedbackOk) return;
    Shake(true);
    tip(true, 1, false);
}

void FeedbackManager::SetInactive() {
    _state = FeedbackState::Inactive;
    showPage(nullptr);
    HideEffect();
}

void FeedbackManager::ShowAward() { showPage(awardInterface); }

// --- effects that attract attention

static void play(const Ref<ParticleEffect>& effect, bool plays) {
    if (!effect) return;
    effect->object().setActive(plays);
    if (plays) effect->play();
    else effect->stop();
}

void FeedbackManager::HideEffect() {
    Shake(false);
    tip(false, 1, false);
}

void FeedbackManager::Shake(bool flag) {
    if (shakeAnimator) shakeAnimator->setBool("shake", flag);
    play(shakeEffect, flag);
}

void FeedbackManager::tip(bool flag, int page, bool inJoinPage) {
    if (tipEffect) {
        // Recorded before the first move, otherwise the tip could not return from its place on the
        // join page.
        if (!originalTipPosition) originalTipPosition = tipEffect->object().localPosition();
        tipEffect->object().setLocalPosition(inJoinPage ? tipPosInJoinPage : *originalTipPosition);
    }
    if (tipAnimator) {
        tipAnimator->setBool("tip", flag);
        tipAnimator->setInteger("page", flag ? page : 0);
    }
    play(tipEffect, flag);
}

DESCRIBE_ENUM(FeedbackSmileFaceLv, None, Bad, Poor, Okay, Good, Great);
DESCRIBE_ENUM(FeedbackState, Inactive, Active, Finish);
DESCRIBE_ENUM(FeedbackPlatform, Community, Store);
DESCRIBE(FeedbackFaceClick, Component) {
    FIELDS(feedbackLevel, faceImage, feedbackManager);
    METHODS(OnSelect, CancelSelect);
}

DESCRIBE(FeedbackClick, Component) { FIELDS(feedbackManager, confirm, redirect); }

DESCRIBE(FeedbackManager, Component) {
    FIELDS(enc, canvas, activateInterface, communityInterface, storeInterface, awardInterface, feedbackFaces,
           shakeEffect, shakeAnimator, tipEffect, tipAnimator, _state, feedbackOk, pressInterval, tipPosInJoinPage);
    METHODS(SetActive, SetInactive, ShowAward, HideEffect, Shake, OnConfirmClick, OnRedirect, OnSmileFaceClick);
}
