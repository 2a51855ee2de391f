/*
 * Lets a pen write on surfaces and a sheet of paper vanish in smoke. Each frame `TipPainter` tests
 * a line along the tip, paints where it hits and raises `onHit` or `onNotHit`. `PenHelper` listens
 * to both and derives the writing sound and the signed flag from them, while grab and release
 * switch the pen's physics. `PaperHelper` works on its own: `Disappear` sets a flag, and `onFrame`
 * does the rest.
 */
#include "game/props/pen_and_paper.h"

#include "engine/physics/physics.h"
#include "game/grab/grabber.h"
#include "game/grab/hand_body.h"
#include "game/sound/audio_manager.h"

using namespace engine;

void TipPainter::onFrame() {
    constexpr float usualLength = 0.01f; // metres
    Vector3 start = from ? from->position() : object().position(),
            end = to ? to->position() : start + object().forward() * usualLength;
    Hit hit;
    // During a pause `hit` stays empty, which counts as lifting the pen: the sound stops and no
    // stroke joins the points before and after the pause.
    if (world().clock.frameTime > 0) // the hand also moves while the game is paused
        hit = physics().line(start, end, layers, Triggers::Ignore);
    if (!hit) {
        painted = nullptr;
        return onNotHit.raise();
    }
    if (auto* paper = hit.object()->inParents<Paintable>()) {
        Vector2 uv = paper->uvAt(hit.point);
        // Joins this point to the previous frame's, so fast strokes have no gaps. On first contact
        // both ends are equal, which gives a dot.
        paper->paintLine(painted == paper ? lastUv : uv, uv, radius, color);
        painted = paper, lastUv = uv;
    }
    // Raised for surfaces that can't be painted too; listeners must check the collider themselves.
    onHit.raise(hit.collider);
}

void TipPainter::onDisable() {
    painted = nullptr;
    // Without this, a listener would still believe in the last hit, and the pen's sound would go
    // on.
    onNotHit.raise();
}

// --- the pen

void PenHelper::onStart() {
    if (TipPainter) {
        TipPainter->onNotHit.add(*this, &PenHelper::OnPenNotWrite);
        TipPainter->onHit.add(*this, &PenHelper::OnPenHit);
    }
    if (!grabbable) return;
    grabbable->OnGrabEvent.add(*this, &PenHelper::OnGrab);
    grabbable->OnReleaseEvent.add(*this, &PenHelper::OnRelease);
    grabbable->OnGrabFinalEvent.add(*this, &PenHelper::IgnoreCollisionWithGrabber);
}

void PenHelper::AddFinishSignEvent(Keep<Function> callback) {
    if (callback) onSigned.add([callback] { callback->call(); });
}

void PenHelper::IgnoreCollisionWithGrabber(Hestan::Grabber* grabber) {
    if (!grabber || !grabber->handPhysics) return;
    grabedBy = grabber;
    // The result must be kept while the pen is held; `OnRelease` ends it so that pen and hand
    // collide again.
    penAndHand = passThrough(grabber->handPhysics->object(), object());
}

void PenHelper::OnGrab(Hestan::Grabber* grabber) {
    if (rd) rd->setKinematic(false);
    IgnoreCollisionWithGrabber(grabber);
}

void PenHelper::OnRelease() {
    if (TipPainter) TipPainter->setEnabled(false);
    SoundControl(false);
    if (rd) rd->setKinematic(true);
    penAndHand.end();
    grabedBy = nullptr;
}

void PenHelper::OnPenHit(Collider* collider) {
    bool writes = collider && collider->object().tag() == "SignArea";
    // Once set, the flag stays set, even when the pen later touches something else.
    alreadySigned |= writes;
    SoundControl(writes);
}

void PenHelper::SoundControl(bool play) {
    // Hits arrive every frame, so unchanged requests are dropped; otherwise the loop would be
    // started again each time. A disabled pen can stop the sound but not start it.
    if (play == isSoundPlaying || (play && !isEnabled())) return;
    isSoundPlaying = play;
    if (play) AudioManager::Instance().Play(_soundEvent, &object(), AudioPlayMode::Loop);
    else AudioManager::Instance().Stop(_soundEvent, 1);
}

void PenHelper::FinishSign() {
    // Disabled first, so that further hits can't start the sound again.
    setEnabled(false);
    SoundControl(false);
    onSigned();
}

// --- the paper

void PaperHelper::onCreate() {
    if (smokeEffect) {
        smokeEffect->play();
        duration = simulationTime = smokeEffect->duration;
    }
    for (auto* renderer : object().allInChildren<MeshRenderer>(true)) MeshRenderers.emplace_back(renderer);
}

void PaperHelper::ShowCoin(int coin) {
    if (CoinText) CoinText->setText(std::to_string(coin));
}

void PaperHelper::Disappear() {
    if (smokeEffect) smokeEffect->stop(true, true);
    isDisappearing = true;
}

void PaperHelper::onFrame() {
    if (!isDisappearing) return;
    // Without a smoke effect the time is 0 from the start, so the paper is destroyed in the first
    // frame after `Disappear`.
    if (simulationTime <= 0) return object().destroy();
    for (auto& renderer : MeshRenderers)
        if (renderer) renderer->setEnabled(false);
    if (CoinText) CoinText->object().setActive(false);
    // Counts down from the effect's duration. With 2 s and frames of 0.5 s, the smoke is drawn at
    // 1.5, 1, 0.5 and 0 s, and the next frame destroys the paper.
    simulationTime -= world().clock.frameTime;
    if (smokeEffect) smokeEffect->simulate(simulationTime, true, true);
}

DESCRIBE(TipPainter, Component) {
    FIELDS(from, to, color, radius, layers);
    EVENTS(onHit, onNotHit);
}
DESCRIBE(PenHelper, Component) {
    FIELDS(InitPositionOffset, InitRotationOffset, TipPainter, rd, grabbable, grabedBy, _soundEvent);
    PROPERTIES(AlreadySigned);
    METHODS(AddFinishSignEvent, FinishSign, ForceFinishSign, OnPenHit, OnPenNotWrite, OnGrab, OnRelease,
            IgnoreCollisionWithGrabber, SoundControl);
}
DESCRIBE(PaperHelper, Component) {
    FIELDS(InitPositionOffset, InitRotationOffset);
    // `onCreate` appends the renderers it finds, so a stored list would hold them twice.
    field<&Self::MeshRenderers>("MeshRenderers").isStored = false;
    FIELDS(smokeEffect, CoinText);
    METHODS(ShowCoin, Disappear);
}
