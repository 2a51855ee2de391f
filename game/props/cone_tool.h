#pragma once

#include "engine/physics/physics.h"
#include "game/grab/grabbable.h"
#include "game/grab/prop_item.h"
#include "game/props/tool_noise.h"

// What a spray can and a flamethrower share: while a hand holds one, its trigger follows the finger, and everything in
// a cone before its nozzle is found. The scripts say when it sprays; letting go ends it.
class ConeTool : public engine::Component {
public:
    using Transform = engine::SceneObject;
    using Props = std::vector<engine::Ref<PropItem>>;

    engine::Ref<Transform> vertex; // the nozzle
    float fovAngle = 30;           // degrees from edge to edge
    float fovRange = 1;            // metres
    int resolution = 30;
    std::vector<PropType> detectionTypes;     // that the scripts hear of
    std::vector<std::string> detectionLayers; // none: all
    engine::Ref<Transform> triggerTransform;
    float maxValue = 1; // of the hand's shaking, at a full pull
    bool drawGizmos = true;

    std::vector<engine::Vector3> GetCircularConePoints() const; // around the nozzle
    void onStart() override;
    void onFrame() override;
    void onDisable() override { spray(false); }

protected:
    DESCRIBED;
    explicit ConeTool(const char* sound) : noise(sound) {}
    void spray(bool on);
    bool isSpraying() const { return useing; }
    std::vector<engine::Ref<engine::Collider>> near() const;
    void addWanted(PropItem& prop);

    virtual void look() = 0;                   // once a frame while it is held
    virtual void reach() = 0;                  // then, while it sprays
    virtual void moveTrigger(float value) = 0; // 0 to 1
    Props detectionItems;                      // in the cone now

private:
    void take(Hestan::Grabber*) { grabing = true; }
    void letGo();
    void pull();
    bool isHeld() const { return grabing; }
    int handside() const; // 0: nobody holds it, 1: the right hand does, 2: the left one

    ToolNoise noise;
    uint32_t layerValue = engine::allLayers;
    engine::Ref<Hestan::Grabbable> grabbable;
    engine::Ref<Transform> effect; // what one sees of it
    bool grabing = false, useing = false;
    bool isPulled = false; // its trigger, by the finger
};
