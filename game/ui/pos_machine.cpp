/*
 * Runs the charging dialogue of a terminal as a small state machine. `setState` enters `Charging`
 * and clears the choice, and button presses then come back through `AfterPress` to
 * `OnButtonPress`, which sets the rate. A card that enters the trigger makes the script decide,
 * and the script reports the result through `setState`. Presses and cards are ignored outside
 * `Charging`.
 */
#include "game/ui/pos_machine.h"

#include "game/sound/audio_manager.h"

using namespace engine;

static const Color white{1, 1, 1, 1};

void PosMachine::onStart() {
    // Without the body the list of buttons stays empty, so the later methods find no button to set
    // up or press.
    if (!connectedRb) return logError("PosMachine connectedRb is null!!!");
    for (PressableButton* button : object().allInChildren<PressableButton>(true)) buttons.push_back(button);
    ResetButton();
    for (auto& button : buttons) button->AfterPress.add(*this, &PosMachine::OnButtonPress);
}

void PosMachine::ResetButton() {
    // A null entry is skipped but keeps its slot, so the indexes that the other buttons report
    // don't shift.
    for (size_t i = 0; i < buttons.size(); ++i)
        if (buttons[i])
            buttons[i]->ResetButton(int(i), buttonMass, pressLimit, connectedRb, {pressLimit, pressBounciness, 0},
                                    {pressSpring, pressDamper, jointMaxForce});
}

void PosMachine::play(const std::string& sound) {
    if (!sound.empty()) AudioManager::Instance().Play(sound, &object(), AudioManager::PlayMode::Single);
}

// The sound plays even if there is no display.
void PosMachine::showMessage(const std::string& text, const Color& color, const std::string& sound) {
    if (tips) {
        tips->setText(text);
        tips->setColor(color);
    }
    play(sound);
}

void PosMachine::setState(PosMachineState state) {
    // Stored before the switch, because `setCurrentRate` shows the amount only if the state is
    // already `Charging`.
    _state = state;
    switch (state) {
    case PosMachineState::None:
        if (tips) tips->setColor(white);
        break;
    case PosMachineState::Success: return showMessage(successText, successColor, successSound);
    case PosMachineState::Failure: return showMessage(failureText, failureColor, failureSound);
    case PosMachineState::Charging:
        if (tips) {
            tips->setColor(white);
            tips->setEnabled(true);
        }
        ResetButtonPressState(); // last, because scripts may set another state in response
    }
}

void PosMachine::setCurrentRate(int rate) {
    _currentRate = rate;
    if (_state != PosMachineState::Charging) return;
    // Computed in whole numbers, rounded towards zero for positive amounts: 250 with a rate of 10
    // shows 275, and 99 with a rate of 5 shows 103. The 64-bit type keeps the product from
    // overflowing.
    if (tips) tips->setText(std::to_string(int64_t(Coin) * (100 + rate) / 100));
    if (enc) enc->callRequired("update_charge_probability", rate);
}

void PosMachine::ResetButtonPressState() {
    pressedIndex = -1;
    setCurrentRate(0);
}

// At most one surcharge is active. Button 2 with a rate of 20 sets the rate to 20, button 1 with
// 10 then replaces it with 10, and button 1 again sets it back to 0.
void PosMachine::OnButtonPress(int buttonIndex, int additionalRate) {
    if (_state != PosMachineState::Charging) return;
    bool isChosen = buttonIndex == pressedIndex; // a second press cancels the surcharge
    pressedIndex = isChosen ? -1 : buttonIndex;
    play(beepSound); // before the scripts react to the rate
    setCurrentRate(isChosen ? 0 : additionalRate);
}

void PosMachine::TriggerPressByUI(int index) {
    // The press returns through `AfterPress` to `OnButtonPress`, so it follows the same rules as a
    // press by finger. An index outside the list does nothing.
    if (index >= 0 && size_t(index) < buttons.size() && buttons[size_t(index)])
        buttons[size_t(index)]->TriggerPressByUI(1);
}

void PosMachine::onTriggerEnter(Collider& other) {
    if (_state != PosMachineState::Charging || other.object().tag() != "BankCard") return;
    // Clears the chosen button but not `_currentRate`, which still holds the surcharge when the
    // script runs. The state stays `Charging` until the script changes it.
    pressedIndex = -1;
    if (enc) enc->callRequired("try_charge");
}

void PosMachine::ShowTips() {
    if (tips) tips->setEnabled(true);
}

void PosMachine::HideTips() {
    // The amount must stay readable while the terminal waits for a card.
    if (_state == PosMachineState::Charging || !tips) return;
    tips->setEnabled(false);
    tips->setText("");
}

void PosMachine::Shake() {
    // A kinematic body isn't moved by forces, so physics doesn't disturb the animation.
    if (rd) rd->setKinematic(true);
    if (particle) {
        particle->object().setActive(true);
        particle->play();
    }
    if (!animator) return;
    animator->setEnabled(true);
    animator->setBool("shake", true);
}

void PosMachine::CancelShake() {
    // A terminal that is still held stays kinematic.
    if (rd && !(grabbable && grabbable->GetPrimaryGrabber())) rd->setKinematic(false);
    if (particle) {
        particle->stop();
        particle->object().setActive(false);
    }
    if (!animator) return;
    // Cleared before the animator is disabled, the reverse of the order in `Shake`.
    animator->setBool("shake", false);
    animator->setEnabled(false);
}

DESCRIBE_ENUM(PosMachineState, None, Charging, Success, Failure);
DESCRIBE(PosMachine, Component) {
    FIELDS(_state, _currentRate);
    // The setters play sounds and call scripts, so the plain fields above are stored instead of
    // these properties.
    property<&Self::State, &Self::setState>("State").isStored = false;
    property<&Self::CurrentRate, &Self::setCurrentRate>("CurrentRate").isStored = false;
    field<&Self::ChargeSuccessProbability>("_chargeSuccessProbability"); // the name in scenes; scripts use the next one
    field<&Self::ChargeSuccessProbability>("ChargeSuccessProbability").isStored = false;
    FIELDS(Coin, NpcType, NpcWealth, NpcIndex, NpcAllTreated, connectedRb, pressLimit, pressBounciness, pressSpring,
           pressDamper, jointMaxForce, buttonMass, failureText, successText, failureColor, successColor, beepSound,
           successSound, failureSound, tips, enc, rd, animator, particle, grabbable);
    METHODS(ResetButton, OnButtonPress, TriggerPressByUI, ResetButtonPressState, ShowTips, HideTips, Shake,
            CancelShake);
}
