/*
 * Writes two coloured lines into a label every frame: the rate of the latest frame and the average
 * since the last restart. Switching the display on or off goes through setShowFps, which also
 * toggles the button and the panel and starts a new average. The same component opens the debug
 * console and places it in the world on the first call.
 */
#include "game/debug/show_fps.h"

#include "game/debug/debug_console.h"

using namespace engine;

void ShowFPS::onStart() {
    // setShowFps returns early for an unchanged value, so the initial setting has to be applied to
    // the label here.
    if (fpsText) fpsText->setEnabled(m_showFps);
}
void ShowFPS::restart() {
    totalFrameCount = 0;
    totalFrameTimeCount = 0;
}

void ShowFPS::setShowFps(bool show) {
    if (m_showFps == show) return;
    m_showFps = show;
    if (fpsText) fpsText->setEnabled(show);
    for (auto& object : {debugButton, DebugPanel})
        if (object) object->setActive(show);
    restart();
}

void ShowFPS::onFrame() {
    if (!fpsText) return;
    if (!m_showFps) {
        // Restarting on every hidden frame keeps hidden time out of the average, even if m_showFps
        // was changed without the setter.
        restart();
        return fpsText->setText("");
    }
    float passed = world().clock.unscaledFrameTime; // also advances while the game is paused
    // A frame without duration would divide by zero below.
    if (passed <= 0) return;
    ++totalFrameCount;
    totalFrameTimeCount += passed;
    auto line = [&](const char* name, float rate) {
        // Rounded up before the comparison: with a limit of 45, a rate of 44.3 shows as 45 and is
        // red, while 45.2 shows as 46 and is green.
        int shown = int(std::ceil(rate));
        return format("<color={0}>{1}: {2}</color>\n", float(shown) > warningFPS ? "green" : "red", name, shown);
    };
    // Dividing frames by total time weights slow frames properly: frames of 0.01 s and 0.03 s
    // average 2 / 0.04 = 50, not the mean of 100 and 33.
    fpsText->setText(line("FPS", 1 / passed) + line("Average", float(totalFrameCount) / totalFrameTimeCount));
}

void ShowFPS::showDebugConsole() {
    DebugConsole& console = DebugConsole::Instance();
    // The exchange clears the flag as it is read, so parent, pose, scale and size are set up only
    // once; later calls just show the panel.
    if (std::exchange(firstopen, false)) {
        SceneObject& panel = console.EnableWorldSpace();
        panel.setParent(world().find("Boot/UIRoot/RootOffset"), false);
        panel.setLocalPose({0, 0, 0.1f}, noRotation);
        panel.setLocalScale(Vector3(3));
        panel.get<Rectangle>()->setSize(Vector2(1024, 475));
    }
    console.ShowPanel(true);
}

DESCRIBE(ShowFPS, Component) {
    FIELDS(fpsText, debugButton, DebugPanel, warningFPS, m_showFps);
    property<&Self::showFps, &Self::setShowFps>("showFps");
    METHODS(showDebugConsole);
}
