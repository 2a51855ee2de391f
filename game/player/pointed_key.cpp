/*
 * Finds and drives the keys that a pointer can reach on a panel. The owning panel calls begin
 * once, then uses movedTo and isOver to track the pointer and EnterState to show the result on a
 * key.
 */
#include "game/player/pointed_key.h"

#include "game/controls/input_bridge.h"
#include "game/sound/audio_manager.h"

using namespace engine;

namespace Hestan {

bool isOver(const Rectangle* area, const PointerEvent& data) {
    return area && engine::isOver(*area, data.position, data.enterEventCamera());
}
// A missing panel or event, or a pointer with no point on the panel, counts as no movement. Steps
// shorter than 1e-5 do too, so a resting pointer causes no new search.
std::optional<Vector2> movedTo(Vector2 before, const Rectangle* panel, const PointerEvent* data) {
    auto point = panel && data ? pointOn(*panel, data->position, data->enterEventCamera()) : std::nullopt;
    return point && distance(*point, before) >= 1e-5f ? point : std::nullopt;
}

void PointedKey::onCreate() {
    if (!rectTransform) rectTransform = object().get<Rectangle>();
    if (!objectStateManager) objectStateManager = object().get<Varnholt::ObjectStateManager::ObjectStateManager>();
}

void PointedKey::begin() {
    if (!objectStateManager) return logError("ObjectStateManager not found on RichVRKeyboardKey: {0}", object().name());
    objectStateManager->InitGroups();
    objectStateManager->EnterState("Normal");
}

// While the hand still vibrates, the sound is skipped along with the pulse, so sweeping quickly
// over several keys doesn't pile up feedback.
void PointedKey::EnterState(const std::string& state) {
    if (!objectStateManager) return;
    objectStateManager->EnterState(state);
    if (state != "Highlighted") return;
    InputBridge& input = InputBridge::Instance();
    ControllerHand hand = VRUISystem::Instance().SelectedHand;
    if (input.IsControllerVibrating(hand)) return;
    input.VibrateController(0.05f, 0.05f, 0.075f, hand);
    PlayClickSound();
}

void PointedKey::play(const std::string& sound) {
    if (!sound.empty()) AudioManager::Instance().Play(sound, &object(), AudioManager::PlayMode::Single);
}

}

DESCRIBE(Hestan::PointedKey, Component) { FIELDS(rectTransform, objectStateManager); }
