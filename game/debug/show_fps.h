#pragma once

#include "engine/ui/label.h"

// Shows the frames per second. Its button opens the debug console as a panel in the world.
class ShowFPS : public engine::Component {
public:
    engine::Ref<engine::Label> fpsText;
    engine::Ref<engine::SceneObject> debugButton, DebugPanel; // shown together with the text
    float warningFPS = 45;                                    // frames per second up to which the text is red
    int totalFrameCount = 0;
    float totalFrameTimeCount = 0;

    bool showFps() const { return m_showFps; }
    void setShowFps(bool show);
    void showDebugConsole();
    void onStart() override;
    void onFrame() override;

private:
    DESCRIBED;
    void restart();
    bool m_showFps = true, firstopen = true;
};
