/*
 * Declares the locomotion types and the component that holds the current selection, takes toggle
 * input for it and passes it on to the teleport and walking components.
 */
#pragma once

#include "game/player/player_teleport.h"
#include "game/player/smooth_locomotion.h"

namespace Hestan {

// With `None`, neither component is enabled.
enum class LocomotionType { Teleport, SmoothLocomotion, None };

// Switches the player's locomotion between teleport and walking.
class LocomotionManager : public engine::Component {
public:
    // The default counts only while `LoadLocomotionFromPrefs` is false. `onStart` overwrites
    // `selectedLocomotion` in both cases.
    LocomotionType DefaultLocomotion = LocomotionType::SmoothLocomotion,
                   selectedLocomotion = LocomotionType::SmoothLocomotion;
    bool LoadLocomotionFromPrefs = false; // true: restores the stored selection at the start, and stores changes
    std::vector<ControllerBinding> locomotionToggleInput{ControllerBinding::None};
    engine::Keep<engine::InputAction> LocomotionToggleAction;
    engine::Ref<HestanPlayerController> player;
    engine::Ref<PlayerTeleport> teleport;
    engine::Ref<Hestan::SmoothLocomotion> smoothLocomotion;

    LocomotionType SelectedLocomotion() const { return selectedLocomotion; }
    virtual void CheckControllerToggleInput();
    void OnLocomotionToggle(engine::InputAction*);
    void LocomotionToggle();
    void UpdateTeleportStatus();
    // Also writes the settings if `save` is true, whereas `ChangeLocomotionType` only switches the
    // components.
    void ChangeLocomotion(LocomotionType type, bool save);
    void ChangeLocomotionType(LocomotionType type);
    void ToggleLocomotionType();

    void onStart() override;
    void onEnable() override;
    void onDisable() override;

private:
    // Walking gives teleport; both teleport and `None` give walking, so a toggle leaves `None` for
    // good.
    LocomotionType other() const {
        return selectedLocomotion == LocomotionType::SmoothLocomotion ? LocomotionType::Teleport
                                                                      : LocomotionType::SmoothLocomotion;
    }
};

}
