/*
 * Passes trigger contacts on to listeners: each enter or exit is first logged, then raised as an
 * event that carries the other collider's object rather than the collider itself.
 */
#include "game/patient/dress_trigger_helper.h"

#include "engine/physics/collider.h"

using namespace engine;

void DressTriggerHelper::onTriggerEnter(Collider& other) {
    logInfo("Trigger Entered by: {0}", other.object().name());
    onTriggerEnterDelegate.raise(&other.object());
}

void DressTriggerHelper::onTriggerExit(Collider& other) {
    logInfo("Trigger Exited by: {0}", other.object().name());
    onTriggerExitDelegate.raise(&other.object());
}

DESCRIBE(DressTriggerHelper, Component) { EVENTS(onTriggerEnterDelegate, onTriggerExitDelegate); }
DESCRIBE(FullBodyMapDevices, Component) {}
DESCRIBE(TrackerIK, Component) {}
