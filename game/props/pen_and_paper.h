#pragma once

#include "engine/graphics/painting.h"
#include "engine/graphics/particles.h"
#include "engine/ui/label.h"
#include "game/grab/grabbable.h"
#include "game/grab/pass_through.h"

// Paints on a surface between two points, such as the ends of a pen's tip, and reports what the line between them hits.
class TipPainter : public engine::Component {
public:
    engine::Ref<engine::SceneObject> from, to; // defaults: this object, and a point 1 cm in front of `from`
    engine::Color color{0.05f, 0.08f, 0.3f, 1};
    float radius = 0.004f; // fraction of the picture's width
    uint32_t layers = engine::allLayers;
    engine::Event<engine::Collider*> onHit;
    engine::Event<> onNotHit;

    void onFrame() override;
    void onDisable() override;

private:
    engine::Ref<engine::Paintable> painted; // surface painted in the previous frame
    engine::Vector2 lastUv{0};
};

// A pen for signing documents. It makes a sound while it writes on a signing area.
class PenHelper : public engine::Component {
public:
    using finishSignEvent = engine::Callback<void()>;
    engine::Vector3 InitPositionOffset{0}, InitRotationOffset{0}; // unused; kept for existing content
    engine::Ref<::TipPainter> TipPainter;
    engine::Ref<engine::Body> rd;
    engine::Ref<Hestan::Grabbable> grabbable;
    engine::Ref<Hestan::Grabber> grabedBy;

    bool AlreadySigned() const { return alreadySigned; }
    void AddFinishSignEvent(engine::Keep<engine::Function> callback);
    void FinishSign();
    void ForceFinishSign() { FinishSign(); }
    void OnPenHit(engine::Collider* collider);
    void OnPenNotWrite() { SoundControl(false); }
    void OnGrab(Hestan::Grabber* grabber);
    void OnRelease();
    void IgnoreCollisionWithGrabber(Hestan::Grabber* grabber);
    void SoundControl(bool play);

    void onStart() override;
    void onDisable() override { SoundControl(false); }

private:
    DESCRIBED;
    finishSignEvent onSigned;
    bool alreadySigned = false, isSoundPlaying = false;
    std::string _soundEvent = "event:/gameplay/signpen_write";
    engine::IgnoredCollisions penAndHand;
};

// A sheet of paper that shows an amount of coins. When it disappears, its smoke effect plays backwards.
class PaperHelper : public engine::Component {
public:
    engine::Vector3 InitPositionOffset{0}, InitRotationOffset{0}; // unused; kept for existing content
    std::vector<engine::Ref<engine::MeshRenderer>> MeshRenderers;
    engine::Ref<engine::ParticleEffect> smokeEffect;
    engine::Ref<engine::Label> CoinText;

    void ShowCoin(int coin);
    void Disappear();
    void onCreate() override;
    void onFrame() override;

private:
    float simulationTime = 0, duration = 0; // seconds
    bool isDisappearing = false;
};
