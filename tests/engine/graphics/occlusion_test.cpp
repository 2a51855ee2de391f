#include "engine/graphics/pipeline.h"
#include "tests/support/studio.h"

#include <cmath>

using namespace engine;

struct LargePicture : Studio {
    LargePicture() : Studio(640, 360) {}
};

// The top of a narrow rail is less than a pixel high. While the view tilts, it must not darken parts of the wall above.
TEST_F(LargePicture, NarrowRailLeavesTheWallAboveEven) {
    Quality::current().pipeline().ambientOcclusion = 1;
    camera.data.antiAliasing = AntiAliasing::None;
    put(Mesh::box({6, 4, 0.2f}), unlit({0.6f, 0.6f, 0.6f, 1}), {0, 0, 0.1f});
    put(Mesh::box({6, 0.04f, 0.04f}), unlit({0.6f, 0.6f, 0.6f, 1}), {0, -0.02f, 0});
    eye.setPosition({0, 0.6f, -1.7f});
    for (float tilt = 0.4f; tilt < 1.2f; tilt += 0.2f) {
        eye.setEulerAngles({10, 0, tilt});
        render();
        float sum = 0, squares = 0;
        int count = 0;
        for (float x = -0.9f; x < 0.9f; x += 0.01f, ++count) {
            float seen = 255 * brightness(colorAt({x, 0.012f, 0}));
            sum += seen, squares += seen * seen;
        }
        float mean = sum / float(count);
        EXPECT_LT(std::sqrt(std::max(squares / float(count) - mean * mean, 0.0f)), 1.5f) << "tilted by " << tilt;
    }
}
