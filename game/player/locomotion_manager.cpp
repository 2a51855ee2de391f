/*
 * Applies one locomotion choice to the player's teleport and walking components and stores it on
 * request. Controller bindings and an input action both end in `LocomotionToggle`, which goes
 * through `ChangeLocomotion`, where the choice may be stored, to `ChangeLocomotionType`, which
 * switches the components. They share `selectedLocomotion`, which decides what a toggle picks next
 * and whether the teleport component is enabled. Input is connected in `onEnable` and disconnected
 * in `onDisable`, and the first selection is applied in `onStart`.
 */
#include "game/player/locomotion_manager.h"

#include "engine/reflect/names.h"
#include "game/controls/input_bridge.h"

using namespace engine;

namespace Hestan {

// The stored number is 0 for teleport and 1 for the other types, so a stored `None` comes back as
// walking.
static const char* const storedName = "LocomotionSelection";

void LocomotionManager::onStart() {
    player = object().inChildren<HestanPlayerController>();
    teleport = object().inChildren<PlayerTeleport>(true);
    LocomotionType type = DefaultLocomotion;
    if (LoadLocomotionFromPrefs) // without a stored selection, the player starts with the teleport
        type = world().settings->whole(storedName) == 0 ? LocomotionType::Teleport : LocomotionType::SmoothLocomotion;
    // Applies the first selection without writing it back to the settings.
    ChangeLocomotion(type, false);
}

void LocomotionManager::onEnable() {
    if (LocomotionToggleAction) {
        LocomotionToggleAction->enable();
        LocomotionToggleAction->performed.add(*this, &LocomotionManager::OnLocomotionToggle);
    }
    // An empty list needs no polling. `onDisable` removes the handler in either case.
    if (!locomotionToggleInput.empty())
        InputBridge::OnInputsUpdated->add(*this, &LocomotionManager::CheckControllerToggleInput);
}

void LocomotionManager::onDisable() {
    if (LocomotionToggleAction) {
        LocomotionToggleAction->disable();
        LocomotionToggleAction->performed.remove(*this, &LocomotionManager::OnLocomotionToggle);
        // Enables the shared action again if the rig that replaces this one uses it.
        world().each<LocomotionManager>([&](LocomotionManager& other) {
            if (&other != this && other.isActive() && other.LocomotionToggleAction == LocomotionToggleAction)
                LocomotionToggleAction->enable();
        });
    }
    InputBridge::OnInputsUpdated->remove(*this, &LocomotionManager::CheckControllerToggleInput);
}

void LocomotionManager::CheckControllerToggleInput() {
    for (ControllerBinding binding : locomotionToggleInput) {
        if (!InputBridge::Instance().GetControllerBindingValue(binding)) continue;
        // Logs the type that was selected before the switch.
        logInfo(">>>>>>>>>>>>>>>>>>>>>>>>>LocomotionToggle  {0}", nameOf(selectedLocomotion));
        LocomotionToggle();
    }
}

void LocomotionManager::OnLocomotionToggle(InputAction*) { LocomotionToggle(); }
// Stores the new choice only if the choice is also loaded at the start. `ToggleLocomotionType`
// leaves the settings alone.
void LocomotionManager::LocomotionToggle() { ChangeLocomotion(other(), LoadLocomotionFromPrefs); }
void LocomotionManager::ToggleLocomotionType() { ChangeLocomotionType(other()); }

void LocomotionManager::ChangeLocomotion(LocomotionType type, bool save) {
    ChangeLocomotionType(type);
    if (save) world().settings->set(storedName, int64_t(type == LocomotionType::Teleport ? 0 : 1));
}

// `None` switches both components off. The selection is set first because `UpdateTeleportStatus`
// reads it.
void LocomotionManager::ChangeLocomotionType(LocomotionType type) {
    selectedLocomotion = type;
    // `onStart` doesn't look up `smoothLocomotion`, so this is done here. A component that wasn't
    // found is searched for again at the next change.
    if (!smoothLocomotion) smoothLocomotion = object().inChildren<Hestan::SmoothLocomotion>(true);
    if (!teleport) teleport = object().inChildren<PlayerTeleport>(true);
    if (teleport) type == LocomotionType::Teleport ? teleport->EnableTeleportation() : teleport->DisableTeleportation();
    if (smoothLocomotion) smoothLocomotion->setEnabled(type == LocomotionType::SmoothLocomotion);
    UpdateTeleportStatus(); // a disabled component doesn't teleport, even after `EnableTeleportation`
}

void LocomotionManager::UpdateTeleportStatus() {
    if (teleport) teleport->setEnabled(selectedLocomotion == LocomotionType::Teleport);
}

}

using namespace Hestan;
DESCRIBE_ENUM(Hestan::LocomotionType, Teleport, SmoothLocomotion, None);
DESCRIBE(Hestan::LocomotionManager, Component) {
    // `player`, `teleport` and `smoothLocomotion` are not listed, because the code above finds
    // them at run time.
    FIELDS(DefaultLocomotion, selectedLocomotion, LoadLocomotionFromPrefs, locomotionToggleInput,
           LocomotionToggleAction);
    PROPERTIES(SelectedLocomotion);
    METHODS(CheckControllerToggleInput, OnLocomotionToggle, LocomotionToggle, UpdateTeleportStatus, ChangeLocomotion,
            ChangeLocomotionType, ToggleLocomotionType);
}
