#pragma once

#include "engine/graphics/liquid.h"
#include "game/grab/grabbable.h"

class SyringeControll;

// A potion that a syringe injects. Its scripts are notified when it is put into the syringe and taken out.
class PotionBottle : public engine::Component {
public:
    engine::Vector3 TargetPosition{0, 0.06f, -0.02f}, TargetEulerAngles{95, 0, 0}; // in the syringe; angles in degrees
    engine::Ref<Hestan::Grabbable> GrabbaleTarget;
    engine::Keep<engine::Table> luaObject;
    engine::Keep<engine::Function> luaFuncOnAttachedAmmo, luaFuncOnDetachedAmmo;

    engine::Body* RB() const { return body; }
    void OnAttachSyringe(SyringeControll* syringe);
    void OnDetachSyringe(SyringeControll* syringe);
    void ResetLocalPosition() { object().setLocalPose(TargetPosition, engine::euler(TargetEulerAngles)); }
    void DisableGrabbable() { switchGrabbable(false); }
    void EnableGrabbable() { switchGrabbable(true); }
    void EnableAllCollider(bool enable);

    void onCreate() override;

private:
    void switchGrabbable(bool on);
    engine::Ref<engine::Body> body;
};

// Raises or lowers a liquid to a level, one step in each frame.
class FluidFillController : public engine::Component {
public:
    engine::Ref<engine::Liquid> liquidRenderer;
    float speed = 0.01f; // fraction of a full bottle per frame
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
    bool isFinished = false;
};
