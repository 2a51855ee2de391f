/*
 * Shows the frame rate on a label, from the inverse of a smoothed, unscaled frame time.
 */
#include "game/mechanisms/fps_text.h"

#include <cmath>

using namespace engine;

namespace Hestan {

void FPSText::onFrame() {
    deltaTime += (world().clock.unscaledFrameTime - deltaTime) * 0.1f;
    if (text && deltaTime > 0) text->setText(format("{0} FPS", int(std::ceil(1 / deltaTime))));
}

}

DESCRIBE(Hestan::FPSText, Component) {}
