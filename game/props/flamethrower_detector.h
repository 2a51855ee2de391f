#pragma once

#include "engine/reflect/own_list.h"
#include "game/props/cone_tool.h"

// A flamethrower: tells the scripts which props, pieces of ice and patients its flame reaches.
class FlamethrowerDetector : public ConeTool {
public:
    using Colliders = std::vector<engine::Ref<engine::Collider>>;

    engine::Vector3 maxPos{0}; // local place of the trigger at a full pull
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
    void look() override;
    void reach() override;
    void moveTrigger(float value) override;

private:
    DESCRIBED;
    engine::Vector3 pos{0}; // the trigger's at rest, local
    Colliders iceShellItems;
    bool firingNpc = false;
};
