#pragma once

#include "engine/reflect/own_list.h"
#include "game/props/cone_tool.h"

// A flamethrower: reports props, pieces of ice and patients in its flame to the scripts.
class FlamethrowerDetector : public ConeTool {
public:
    using Colliders = std::vector<engine::Ref<engine::Collider>>;

    engine::Vector3 maxPos{0}; // local position of the fully pulled trigger
    engine::Callback<void()> onFireNpc;
    engine::Callback<void(engine::OwnList<Props>)> ondetectionItems;
    engine::Callback<void(engine::OwnList<Colliders>)> onFlameIceShellAction;

    FlamethrowerDetector() : ConeTool("event:/gameplay/fire_spray") {}
    void InitCallBack(engine::Callback<void()> onFireNpc,
                      engine::Callback<void(engine::OwnList<Props>)> ondetectionItems,
                      engine::Callback<void(engine::OwnList<Colliders>)> onFlameIceShellAction);
    void RemoveCallBack() { InitCallBack({}, {}, {}); }
    void Fire(bool fire) { spray(fire); }
    void UpdateDetectionArea();

    void onStart() override;

protected:
    void detect() override;
    void affect() override;
    void moveTrigger(float value) override;

private:
    DESCRIBED;
    engine::Vector3 pos{0}; // local position of the released trigger
    Colliders iceShellItems;
    bool firingNpc = false;
};
