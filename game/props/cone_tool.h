#pragma once

#include "engine/physics/physics.h"
#include "game/grab/grabbable.h"
#include "game/grab/prop_item.h"
#include "game/props/tool_noise.h"

// Base class of the spray can and the flamethrower. While a hand holds the tool, its trigger follows the finger, and
// objects in a cone in front of the nozzle are detected. The scripts start the spray; releasing the tool stops it.
class ConeTool : public engine::Component {
public:
    using Transform = engine::SceneObject;
    using Props = std::vector<engine::Ref<PropItem>>;

    engine::Ref<Transform> vertex;            // the nozzle
    float fovAngle = 30;                      // full angle of the cone, degrees
    float fovRange = 1;                       // length of the cone, metres
    int resolution = 30;                      // number of points returned by `GetCircularConePoints`, minus one
    std::vector<PropType> detectionTypes;     // types of props that are reported to the scripts
    std::vector<std::string> detectionLayers; // names of the searched layers; empty: all
    engine::Ref<Transform> triggerTransform;
    float maxValue = 1; // strength of the vibration at a full pull of the trigger
    bool drawGizmos = true;

    // Returns points across the end of the cone, as offsets from the nozzle in world space.
    std::vector<engine::Vector3> GetCircularConePoints() const;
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

    virtual void detect() = 0;                 // finds the objects in the cone, once a frame while the tool is held
    virtual void affect() = 0;                 // called after `detect` while the tool sprays
    virtual void moveTrigger(float value) = 0; // 0 to 1
    Props detectionItems;                      // props in the cone, updated each frame

private:
    void take(Hestan::Grabber*) { grabing = true; }
    void letGo();
    void followFinger();
    bool isHeld() const { return grabing; }
    int handside() const; // the holding hand: 0 none, 1 right, 2 left

    ToolNoise noise;
    uint32_t layerValue = engine::allLayers;
    engine::Ref<Hestan::Grabbable> grabbable;
    engine::Ref<Transform> effect; // the visible spray or flame
    bool grabing = false, useing = false;
    bool isPulled = false; // a finger pulls the trigger
};
