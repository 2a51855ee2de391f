#include "engine/graphics/gl/display.h"
#include "tests/engine/ui/panel_world.h"

using namespace engine;

// The sample board stands a metre ahead of the player, who looks at it, points at it and reads it.
struct BoardTest : testing::Test {
    bool hasContent = (content().addFolder(SOURCE_FOLDER "/content"), true);
    PanelWorld world;
    Camera& eye = world.create("MainCamera").add<Camera>();
    SceneObject& board = content().load<Template>("ui/sample_board")->instantiate(world);
    BoardTest() {
        eye.object().setTag("MainCamera");
        board.setPosition({0, 0, 1});
        world.frames(2);
    }
};

TEST_F(BoardTest, Look) {
    Display display(world, {.width = 1600, .height = 1200});
    eye.clearFlags = ClearFlags::Color;
    eye.background = {0.35f, 0.45f, 0.5f, 1};
    eye.fieldOfView = 40;
    world.frames(3);
    display.save("/tmp/ui/board.png");
    std::printf("%d calls\n", display.counts().calls);
    board.setPose({0.1f, 0, 1.6f}, euler(0, 35, 0));
    world.frames(2);
    display.save("/tmp/ui/board_far.png");
}
