/*
 * Replays a recorded clinic visit and follows the oximeter from the finger to the switched-off
 * display, comparing readings, colours, wall board and beeps on the way. The steps depend on their
 * order, because they share one running recording and each waits for its event from where the last
 * one stopped. The coin text and the save file's content are copied out of the inner block, so
 * that a second world can load the save once the first is gone.
 */
#include "engine/audio/audio.h"
#include "game/props/oximeter.h"
#include "game/save/data_manager.h"
#include "tests/support/visit.h"

using namespace engine;
using State = OximeterController::OximeterState;

// Plays the recorded visit to the clinic and checks what the player sees and hears.
TEST(FirstTreatment, AVisitToTheClinic) {
    std::string coins, save;
    {
        PlayedVisit visit("clinic");
        TestWorld& world = visit.world;
        Audio& audio = world.part<Audio>();
        audio.record();

        ASSERT_TRUE(visit.playUntil([&] { return world.find("oximeter") != nullptr; }, 15))
            << "the clinic never opened";
        SceneObject &tool = *world.find("oximeter"), &ball = *world.find("rubber_ball");
        auto& oximeter = *tool.get<OximeterController>();
        Label &value = *tool.descendant("Value")->get<Label>(),
              &onWall = *world.find("Board/Oxygen/Value")->get<Label>();
        ASSERT_TRUE(visit.playUntil([&] { return oximeter.IsAttachFinger(); }, 15))
            << "the oximeter was never put on the finger";
        SceneObject& finger = *tool.parent();
        EXPECT_EQ(finger.name(), "pinch_l_virtual");

        std::vector<std::string> readings;
        float farthest = 0, moved = 0;
        Vector3 first = finger.position();
        // The limit of 60 seconds ends the loop if the recording leaves the oximeter on the
        // finger.
        while (oximeter.IsAttachFinger() && world.clock.time < 60) {
            visit.frame();
            // The frame just played may have taken the oximeter off, and its distance from the
            // finger no longer counts then.
            if (!oximeter.IsAttachFinger()) break;
            farthest = std::max(farthest, distance(tool.position(), finger.position()));
            moved = std::max(moved, distance(first, finger.position()));
            if (oximeter.State() != State::Running || value.text().empty()) continue;
            // Only changes are kept, so 88, 90, 88 would count as three readings. The beep count
            // below relies on this.
            if (readings.empty() || readings.back() != value.text()) readings.push_back(value.text());
            int oxygen = std::stoi(value.text());
            // The limits belong to the better colour: 95 is green, 94 and 90 are yellow, 89 is
            // red.
            Color expected = oxygen >= 95   ? Color{0, 1, 0, 1}
                             : oxygen >= 90 ? Color{1, 235 / 255.0f, 4 / 255.0f, 1}
                                            : Color{1, 0, 0, 1};
            EXPECT_EQ(value.color(), expected) << oxygen;
            EXPECT_EQ(onWall.text(), value.text() + "%");
        }
        EXPECT_LT(farthest, 0.001f) << "the oximeter slips on the finger";
        EXPECT_GT(moved, 0.005f) << "the finger never moved";
        ASSERT_GE(readings.size(), 3u);
        EXPECT_EQ(readings.front(), "88");
        EXPECT_GE(std::stoi(readings.back()), 95) << "holding the patient's hand did not calm them";
        auto beeps = std::count_if(audio.startedSounds.begin(), audio.startedSounds.end(),
                                   [](auto& h) { return h.clip.starts_with("beep_"); });
        EXPECT_EQ(size_t(beeps), readings.size()) << "one beep for each new reading";

        double off = world.clock.time;
        EXPECT_TRUE(visit.playUntil([&] { return oximeter.State() == State::Shutdown; }, 3.1))
            << "the display is still on";
        // Together with the limit of 3.1 above, this places the shutdown about 3 seconds after the
        // removal.
        EXPECT_GT(world.clock.time - off, 2.9);
        EXPECT_FALSE(value.object().isActive() || tool.descendant("Cell1")->isActive());
        Vector3 restPosition = ball.position();
        EXPECT_TRUE(visit.playUntil([&] { return distance(ball.position(), restPosition) > 1.5f; }, 15))
            << "the ball was never thrown";

        coins = world.find("Board/Coins/Text")->get<Label>()->text();
        EXPECT_EQ(coins, "120");
        world.quit();
        EXPECT_TRUE(visit.playUntil([&] { return world.isOver(); }, 5));
        save = files::readText(world.dataFolder / "game.db");
    }
    TestWorld next; // the game is started again
    // The save must be in the new data folder before the data manager reads the player from it.
    files::write(next.dataFolder / "game.db", save);
    int saved = 0;
    DataManager::GetMainPlayerInfoAsync([&](dao::MainPlayer player) { saved = player.Coin; }).wait();
    EXPECT_EQ(std::to_string(saved), coins);
    AwaitableSqlConnMgr::instance().Dispose();
}
