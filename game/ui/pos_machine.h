#pragma once

#include "engine/graphics/particles.h"
#include "engine/ui/label.h"
#include "game/grab/grabbable.h"
#include "game/patient/extensions_behaviour_tree.h"
#include "game/ui/pressable_button.h"

enum class PosMachineState { None, Charging, Success, Failure };

// The payment terminal for patients. The player may add a surcharge and holds the card to the terminal. Scripts decide
// whether the payment succeeds.
class PosMachine : public engine::Component {
public:
    int Coin = 0; // the amount to charge, without the surcharge
    int NpcType = 0, NpcWealth = 0, NpcIndex = 0, ChargeSuccessProbability = 0; // no effect; stored for scripts
    bool NpcAllTreated = false;                                                 // no effect; stored for scripts
    engine::Ref<engine::Body> connectedRb; // the body to which the buttons are attached
    float pressLimit = 0.004f;             // travel of the buttons in metres
    float pressBounciness = 0.1f, pressSpring = 40, pressDamper = 8, jointMaxForce = 100;
    float buttonMass = 0.1f; // kg
    std::string failureText = "Failure", successText = "Success";
    engine::Color failureColor{1, 1, 1, 1}, successColor{1, 1, 1, 1};
    std::string beepSound, successSound, failureSound; // event paths
    engine::Ref<engine::Label> tips;                   // the display
    engine::Ref<ExtensionsBehaviourTree> enc;
    engine::Ref<engine::Body> rd;
    engine::Ref<engine::Animator> animator;
    engine::Ref<engine::ParticleEffect> particle; // plays while the terminal shakes
    engine::Ref<Hestan::Grabbable> grabbable;

    PosMachineState State() const { return _state; }
    void setState(PosMachineState state);
    int CurrentRate() const { return _currentRate; } // surcharge in percent
    void setCurrentRate(int rate);
    void ResetButton();
    void OnButtonPress(int buttonIndex, int additionalRate);
    void TriggerPressByUI(int index);
    void ResetButtonPressState();
    void ShowTips();
    void HideTips();
    void Shake();
    void CancelShake();

    void onStart() override;
    void onTriggerEnter(engine::Collider& other) override;

private:
    DESCRIBED;
    void showMessage(const std::string& text, const engine::Color& color, const std::string& sound);
    void play(const std::string& sound);
    PosMachineState _state = PosMachineState::None;
    int _currentRate = 0, pressedIndex = -1;
    std::vector<engine::Ref<PressableButton>> buttons;
};
