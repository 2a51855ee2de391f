/*
 * Sends messages to the engine's log and shows them as coloured lines below `DebugTextHolder`. It
 * also plays clips on temporary objects, which `sounds` tracks: `onFrame` adapts their pitch to
 * the clock and removes those that have stopped, and `onDestroy` removes the rest.
 */
#include "game/base/vr_utils.h"

using namespace engine;

namespace Hestan {

VRUtils& VRUtils::Instance() {
    if (VRUtils* present = _instance.look()) return *present;
    return World::current().create("VRUtils").add<VRUtils>();
}

void VRUtils::onStart() {
    if (!_instance.take(*this)) SceneObject::destroy(*this);
}

// --- the log in the scene

void VRUtils::Log(const std::string& msg) {
    logInfo("{0}", msg);
    VRDebugLog(msg, LogTextColor);
}

void VRUtils::Warn(const std::string& msg) {
    logWarning("{0}", msg);
    VRDebugLog(msg, WarnTextColor);
}

void VRUtils::Error(const std::string& msg) {
    logError("{0}", msg);
    VRDebugLog(msg, ErrTextColor);
}

void VRUtils::VRDebugLog(const std::string& msg, const Color& color) {
    if (!DebugTextHolder) return;
    // A repeated message reuses its line: the second "Hit" in a row changes it to "(2) Hit". The
    // check of `lastLine` covers a label that was destroyed in the meantime, for example by
    // culling.
    if (lastLine && msg == LastDebugMsg) return lastLine->setText(format("({0}) {1}", ++lastDebugMsgCount, msg));
    SceneObject& line = world().create("Debug Text", DebugTextHolder);
    line.setLocalPose(Vector3(0), noRotation);
    line.setLocalScale(Vector3(1));
    lastLine = line.add<PlainLabel>();
    lastLine->setText(msg);
    lastLine->setColor(color);
    lastLine->setFontSize(32);
    lastLine->raycastTarget = false;
    lastDebugMsgCount = 1;
    LastDebugMsg = msg;
    CullDebugPanel();
}

void VRUtils::CullDebugPanel() {
    if (!DebugTextHolder) return;
    // Negative limits count as 0; otherwise the loop would go on with no child left. `destroyNow`
    // is needed because `childCount` has to fall in each pass.
    while (DebugTextHolder->childCount() > std::max(MaxTextEntries, 0))
        DebugTextHolder->children().front()->destroyNow();
}

// --- sounds

AudioSource* VRUtils::PlaySpatialClipAt(AudioClip* clip, const Vector3& pos, float volume, float spatialBlend,
                                        float randomizePitch) {
    if (!clip) return nullptr;
    SceneObject& place = world().create("SpatialAudio - Temp");
    place.setPosition(pos);
    auto& source = place.add<AudioSource>();
    float shift = randomizePitch == 0 ? 0 : chance().range(-randomizePitch, randomizePitch);
    source.clip = clip;
    // At half speed and with a shift of 0.1, the pitch is 0.6. The shift is stored, so that
    // `onFrame` can repeat the sum when the scale changes.
    source.pitch = world().clock.scale + shift;
    source.spatialBlend = spatialBlend;
    source.volume = volume;
    source.play();
    sounds.push_back({source, shift});
    return &source;
}

void VRUtils::onFrame() {
    std::erase_if(sounds, [this](Sound& sound) {
        // The source may have been destroyed elsewhere; then only the entry is dropped.
        if (!sound.source) return true;
        sound.source->pitch = world().clock.scale + sound.pitch;
        if (sound.source->isPlaying()) return false;
        sound.source->object().destroy();
        return true;
    });
}

void VRUtils::onDestroy() {
    for (auto& sound : sounds)
        if (sound.source) sound.source->object().destroy();
}

}

using namespace Hestan;
DESCRIBE(Hestan::VRUtils, Component) {
    FIELDS(LogTextColor, WarnTextColor, ErrTextColor, DebugTextHolder, MaxTextEntries);
}
