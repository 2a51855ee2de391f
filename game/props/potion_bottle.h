#pragma once

#include "engine/graphics/liquid.h"
#include "game/grab/grabbable.h"

class SyringeControll;

// What a syringe injects. It knows how it lies on its seat there, and tells its scripts when it is taken in and out.
class PotionBottle : public engine::Component {
public:
    engine::Vector3 TargetPosition{0, 0.06f, -0.02f}, TargetEulerAngles{95, 0, 0}; // on the seat
    engine::Ref<Hestan::Grabbable> GrabbaleTarget;
    engine::Keep<engine::Table> luaObject;
    engine::Keep<engine::Function> luaFuncOnAttachedAmmo, luaFuncOnDetachedAmmo;

    engine::Body* RB() const { return _rb; }
    void OnAttachSyringe(SyringeControll* syringe);
    void OnDetachSyringe(SyringeControll* syringe);
    void ResetLocalPosition() { object().setLocalPose(TargetPosition, engine::euler(TargetEulerAngles)); }
    void DisableGrabbable() { switchGrabbable(false); }
    void EnableGrabbable() { switchGrabbable(true); }
    void EnableAllCollider(bool enable);

    void onCreate() override;

private:
    void switchGrabbable(bool on);
    engine::Ref<engine::Body> _rb;
};

// Lets a liquid rise and fall to a level, a step each frame.
class FluidFillController : public engine::Component {
public:
    engine::Ref<engine::Liquid> liquidRenderer;
    float speed = 0.01f; // of a full bottle, in a frame
    float fullLevel = 0, finalLevel = 0;
    float minRange = 0, maxRange = 1;
    float direction = 0;
    engine::Event<> _onClearLiquidEvent, OnFinishEvent;

    void SetLiquidLevel(float level);
    void ClearLiquid() { SetLiquidLevel(0); }
    void RecoverLiquid(bool immediately);
    engine::ListenerKey RegisterOnClearEvent(std::function<void()> callback) {
        return _onClearLiquidEvent.add(std::move(callback));
    }
    void UnregisterOnClearEvent(const engine::ListenerKey& callback) { _onClearLiquidEvent.removeKey(callback); }

    void onCreate() override;
    void onFrame() override;

private:
    bool _finished = false;
};
