#include "game/ui/feedback_board.h"

#include "game/hands/hand_physics.h"
#include "game/sound/audio_manager.h"

using namespace engine;

static bool isHand(const Contact& contact) {
    return contact.object && contact.object->inParents<Hestan::HandPhysics>();
}

void FeedbackFaceClick::onContactBegin(const Contact& contact) {
    if (isActive() && !_beSelected && feedbackManager && isHand(contact)) feedbackManager->OnSmileFaceClick(this);
}
void FeedbackFaceClick::select(bool selected) {
    _beSelected = selected;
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
    for (auto& one : {activateInterface, communityInterface, storeInterface, awardInterface})
        if (one) one->setActive(one == page);
}
void FeedbackManager::choose(FeedbackFaceClick* face) {
    for (auto& one : feedbackFaces)
        if (one) one == face ? one->OnSelect() : one->CancelSelect();
}
void FeedbackManager::sound(const char* event) {
    AudioManager::Instance().Play(event, &object(), AudioManager::PlayMode::Single);
}

// A hand touches with several fingers, and trembles.
bool FeedbackManager::accepts() {
    double now = world().clock.unscaledTime;
    if (now - _lastPressAt <= pressInterval) return false;
    _lastPressAt = now;
    return true;
}
void FeedbackManager::OnSmileFaceClick(FeedbackFaceClick* face) {
    if (!face || !accepts()) return;
    _lv = face->feedbackLevel;
    choose(face);
    tip(false, 1, false);
    sound("event:/gameplay/item_attach");
}
void FeedbackManager::OnConfirmClick() {
    if (!accepts() || _lv == FeedbackSmileFaceLv::None) return;
    _platform = _lv <= FeedbackSmileFaceLv::Okay ? FeedbackPlatform::Community : FeedbackPlatform::Store;
    showPage(_platform == FeedbackPlatform::Community ? communityInterface : storeInterface);
    _lastPressAt = world().clock.unscaledTime + 3 - pressInterval; // time to read
    sound("event:/gameplay/cabinet_button");
    if (!feedbackOk) tip(true, 2, true);
}
void FeedbackManager::OnRedirect() {
    if (!accepts()) return;
    if (auto table = enc ? enc->scriptTable() : nullptr) table->call("redirect_to_feedback", int(_platform));
}

void FeedbackManager::SetActive() {
    if (_state == FeedbackState::Inactive) {
        _state = FeedbackState::Active;
        _lv = FeedbackSmileFaceLv::None;
        choose(nullptr);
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

// --- what draws the eye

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
        if (!_originTipPos) _originTipPos = tipEffect->object().localPosition();
        tipEffect->object().setLocalPosition(inJoinPage ? tipPosInJoinPage : *_originTipPos);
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
    field<&Self::feedbackLevel>("feedbackLevel");
    field<&Self::faceImage>("faceImage");
    field<&Self::feedbackManager>("feedbackManager");
    method<&Self::OnSelect>("OnSelect");
    method<&Self::CancelSelect>("CancelSelect");
}
DESCRIBE(FeedbackClick, Component) {
    field<&Self::feedbackManager>("feedbackManager");
    field<&Self::confirm>("confirm");
    field<&Self::redirect>("redirect");
}
DESCRIBE(FeedbackManager, Component) {
    field<&Self::enc>("enc");
    field<&Self::canvas>("canvas");
    field<&Self::activateInterface>("activateInterface");
    field<&Self::communityInterface>("communityInterface");
    field<&Self::storeInterface>("storeInterface");
    field<&Self::awardInterface>("awardInterface");
    field<&Self::feedbackFaces>("feedbackFaces");
    field<&Self::shakeEffect>("shakeEffect");
    field<&Self::shakeAnimator>("shakeAnimator");
    field<&Self::tipEffect>("tipEffect");
    field<&Self::tipAnimator>("tipAnimator");
    field<&Self::_state>("_state");
    field<&Self::feedbackOk>("feedbackOk");
    field<&Self::pressInterval>("pressInterval");
    field<&Self::tipPosInJoinPage>("tipPosInJoinPage");
    method<&Self::SetActive>("SetActive");
    method<&Self::SetInactive>("SetInactive");
    method<&Self::ShowAward>("ShowAward");
    method<&Self::HideEffect>("HideEffect");
    method<&Self::Shake>("Shake");
    method<&Self::OnConfirmClick>("OnConfirmClick");
    method<&Self::OnRedirect>("OnRedirect");
    method<&Self::OnSmileFaceClick>("OnSmileFaceClick");
}
