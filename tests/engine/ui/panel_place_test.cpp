/*
 * Compares what the camera draws of panels in a room with what the pointer hits there, and checks
 * from which side writing is visible. TwoBoards builds a red and a green board; its test poses
 * them, renders, then casts a pointer ray through a grid of pixels and counts those where the
 * colour and the hit board disagree. The writing test needs no pointer and searches the whole
 * picture for bright pixels.
 */
#include "engine/ui/controls.h"
#include "tests/support/studio.h"

using namespace engine;

namespace {
// A red board and a green one, 1 m in front of the player.
struct TwoBoards : Studio {
    SceneObject &red = board({1, 0, 0, 1}, {1, 0.8f}, nullptr), &green = board({0, 1, 0, 1}, {0.3f, 0.9f}, nullptr);

    TwoBoards() {
        eye.setPosition({0, 0, 0});
        camera.msaa = false; // keeps the edges sharp
        EventSystem::require();
    }
    SceneObject& board(const Color& color, Vector2 size, SceneObject* parent) {
        SceneObject& object = world.create("Board", parent);
        object.add<Canvas>();
        object.add<GraphicRaycaster>();
        // Sizes come in metres: 0.3 becomes 300 units, and the scale of 0.001 makes it 0.3 m
        // again. A nested board inherits that scale from its parent, so it must not be scaled a
        // second time.
        object.get<Rectangle>()->setSizeDelta(size * 1000.0f);
        if (!parent) object.setLocalScale(Vector3(0.001f));
        auto& image = world.create("Image", &object).add<Image>();
        image.rectangle().fillParent();
        image.setColor(color);
        return object;
    }
    // Gives the board under a screen position, or null if the ray hits nothing. The ray hits the
    // image, so its parent is the board.
    SceneObject* hitAt(Vector2 screen) {
        auto pointer = make<PointerEvent>();
        pointer->position = screen;
        std::vector<PointerHit> hits;
        EventSystem::require().RaycastAll(*pointer, hits);
        return hits.empty() ? nullptr : hits[0].gameObject->parent();
    }
};
}

// The pointer hits the board that is visible at its position, whatever the angle of the view.
TEST_F(TwoBoards, AreHitAsTheyAreDrawn) {
    SceneObject& nested = board({0, 1, 0, 1}, {0.3f, 0.9f}, &red);
    nested.get<Canvas>()->overrideSorting = true;
    struct {
        const char* what;
        SceneObject& second;
        Pose place; // relative to the red board
        bool isCovering;
    } cases[] = {
        {"a sign in front of the board", green, {{0.3f, 0, -0.02f}, noRotation}, true},
        {"a wall behind the board", green, {{0.3f, 0, 0.02f}, noRotation}, false},
        {"a nested canvas", nested, {{0.3f, 0, 0}, noRotation}, true},
        {"boards that intersect", green, {{0.1f, 0, 0}, euler(0, 25, 0)}, false},
    };
    for (auto& [what, second, place, isCovering] : cases) {
        green.setActive(&second == &green);
        nested.setActive(&second == &nested);
        for (float angle : {-60.0f, -30.0f, 0.0f, 30.0f, 60.0f}) {
            red.setPose({0, 0, 1}, euler(0, angle, 0));
            // Turns the relative place into a pose in the room. At angle 0, the sign's -0.02 gives
            // z = 0.98, which is 2 cm nearer to the player.
            Pose pose = Pose{{0, 0, 1}, euler(0, angle, 0)} * place;
            second.setPose(pose.position, pose.rotation);
            render();
            int differences = 0, greens = 0;
            for (int y = 5; y < height; y += 5)
                for (int x = 2; x < width; x += 4) {
                    Color color = picture->pixel(x, y);
                    SceneObject* hit = hitAt({float(x) + 0.5f, float(y) + 0.5f});
                    // Both counts depend on the colour. Pixels that are neither green nor red,
                    // such as the background, are not compared.
                    if (isGreen(color)) ++greens, differences += hit != &second;
                    if (isRed(color)) differences += hit != &red;
                }
            EXPECT_EQ(differences, 0) << what << " at " << angle;
            EXPECT_TRUE(!isCovering || isGreen(colorAt(second.position()))) << what << " at " << angle;
            // Without green pixels the comparison would prove little. The green board is 0.9 m
            // high and the red one 0.8 m, so even the wall behind shows above and below.
            EXPECT_GT(greens, 0) << what << " at " << angle;
        }
    }
}

// Players also walk around panels, and see them in mirrors.
TEST_F(Studio, WritingIsNotSeenOnTheBackOfAPanel) {
    SceneObject &room = world.create("Room"), &board = world.create("Board", &room);
    board.setLocalScale(Vector3(0.01f));
    board.add<Canvas>();
    auto& text = board.add<Label>();
    text.setText("MMMM"), text.setFontSize(80);
    board.get<Rectangle>()->setSizeDelta({300, 100});
    auto isWritten = [&](float depthScale, float turned) {
        // A depth scale of -1 mirrors the room, board included, along z.
        room.setLocalScale({1, 1, depthScale});
        board.setLocalRotation(euler(0, turned, 0));
        render();
        return std::ranges::any_of(picture->pixels(), [](const Color& color) { return color.g > 0.5f; });
    };
    EXPECT_TRUE(isWritten(1, 0));
    EXPECT_FALSE(isWritten(1, 180));
    // Mirroring and the half turn cancel out in z, so the front faces the viewer with x reversed.
    // The order of the corners on the screen is reversed, too, so it can't decide alone which side
    // is seen.
    EXPECT_TRUE(isWritten(-1, 180)) << "the reflection of a panel that faces the mirror";
    EXPECT_FALSE(isWritten(-1, 0));
}
