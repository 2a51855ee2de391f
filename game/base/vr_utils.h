#pragma once

#include "engine/audio/source.h"
#include "engine/scene/singleton_component.h"
#include "engine/ui/label.h"

namespace Hestan {

// Plays sounds at any position, and shows a log in the scene.
class VRUtils : public engine::Component {
public:
    engine::Color LogTextColor{0, 1, 1, 1}, WarnTextColor{1, 0.92156863f, 0.015686275f, 1}, ErrTextColor{1, 0, 0, 1};
    engine::Ref<engine::SceneObject> DebugTextHolder; // parent of the log's lines; null: no log
    int MaxTextEntries = 10;
    std::string LastDebugMsg;
    int lastDebugMsgCount = 0; // how often `LastDebugMsg` was logged in a row

    static VRUtils& Instance(); // creates the instance if there is none
    void Log(const std::string& msg);
    void Warn(const std::string& msg);
    void Error(const std::string& msg);
    void VRDebugLog(const std::string& msg, const engine::Color& color);
    void CullDebugPanel();
    // Plays the clip at the speed of game time. The pitch varies randomly by up to `randomizePitch`.
    engine::AudioSource* PlaySpatialClipAt(engine::AudioClip* clip, const engine::Vector3& pos, float volume,
                                           float spatialBlend = 1, float randomizePitch = 0);

    void onCreate() override { _instance.take(*this); }
    void onStart() override;
    void onFrame() override;
    void onDestroy() override;

private:
    static inline engine::SingletonComponent<VRUtils> _instance;
    struct Sound {
        engine::Ref<engine::AudioSource> source;
        float pitch; // random offset, added to the clock's time scale
    };
    std::vector<Sound> sounds;
    engine::Ref<engine::Label> lastLine;
};

}
