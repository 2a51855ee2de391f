#include "engine/ui/label.h"
#include "game/save/records.h"
#include "game/scripts/lua_manager.h"
#include "game/ui/nameplate.h"
#include "tests/support/visit.h"

using namespace engine;

// Makes all attempts to save the player fail, as on a full disk, or succeed again.
static void setFull(const std::filesystem::path& file, bool isFull) {
    Database(file).execute(
        isFull ? "create trigger full before update on main_player begin select raise(fail, 'full'); end"
               : "drop trigger full");
}

// While the save file can't be used, the player keeps old and new coins and sees a message.
TEST(Purse, KeepsItsCoinsWhileSavingFailsAndStoresThemLater) {
    PlayedVisit visit("headset_late");
    TestWorld& world = visit.world;
    std::filesystem::path file = world.dataFolder / "game.db", former = world.dataFolder / "former.db";
    {
        Database database(former);
        dao::makeTables(database);
        database.execute("insert into main_player (id, coin, reputation, donate_count) values (3, 500, 7, 2)");
    }
    std::filesystem::create_directory(file); // a folder in place of the file, so that nothing can be read or written
    auto earn = [](const char* what) {
        Varnholt::LuaManager::Instance().SafeDoString(format("app.room:earn({0})", what));
    };
    auto shows = [&](const char* coins) {
        return visit.playUntil([&] { return world.find("Board/Coins/Text")->get<Label>()->text() == coins; }, 12);
    };
    auto isMessageShown = [&] { return world.find("Unsaved(Clone)") != nullptr; };
    auto saves = [&](const char* player) {
        return visit.playUntil(
            [&] {
                SqlValue kept =
                    Database(file, Database::readWrite)
                        .scalar(
                            "select group_concat(id || ' ' || coin || ' ' || reputation || ' ' || donate_count) from main_player");
                return std::get<std::string>(kept) == player;
            },
            12);
    };

    ASSERT_TRUE(visit.playUntil(isMessageShown, 20));
    earn("20, 5");
    EXPECT_TRUE(shows("20"));

    std::filesystem::remove(file);
    std::filesystem::rename(former, file);
    EXPECT_TRUE(shows("520"));
    EXPECT_TRUE(saves("3 520 12 2"));

    ASSERT_TRUE(visit.playUntil([&] { return !isMessageShown(); }, 13));
    setFull(file, true);
    earn("30, 0");
    EXPECT_TRUE(visit.playUntil(isMessageShown, 5));
    EXPECT_TRUE(shows("550"));
    setFull(file, false);
    EXPECT_TRUE(saves("3 550 12 2"));
}

// Saving can fail just before the player changes rooms or quits, for example because another program locks the file.
TEST(Purse, LosesNothingWhenThePlayerChangesRoomsOrQuits) {
    PlayedVisit visit("headset_late");
    TestWorld& world = visit.world;
    std::filesystem::path file = world.dataFolder / "game.db";
    auto run = [](const char* script) { Varnholt::LuaManager::Instance().SafeDoString(script); };
    auto kept = [&]() -> int64_t {
        try {
            return std::get<int64_t>(
                Database(file, Database::readWrite).scalar("select coalesce(max(coin), -1) from main_player"));
        } catch (const DatabaseError&) { // the file is just being created
            return -1;
        }
    };
    auto shows = [&](int coins) {
        return visit.playUntil(
            [&] {
                auto* name = world.first<NameplateController>();
                return name && name->GoldCoin() == coins;
            },
            12);
    };
    ASSERT_TRUE(visit.playUntil([&] { return world.find("Board/Coins/Text") != nullptr; }, 20));
    run("app.room:earn(500, 0)");
    ASSERT_TRUE(visit.playUntil([&] { return kept() == 500; }, 5));
    {
        Database other(file);
        other.execute("begin exclusive");
        run("app:enter('scenes/boards')");
        EXPECT_TRUE(shows(500));
        run("require('gameplay.purse'):earn(20, 0)");
        EXPECT_TRUE(shows(520));
    }
    ASSERT_TRUE(visit.playUntil([&] { return kept() == 520; }, 5));
    auto isDone = [] {
        return Varnholt::LuaManager::LuaEnv()
            ->run("local purse = require('gameplay.purse') return purse.is_saved and not purse.is_searching")
            .flag();
    };
    // A pending retry might save the next coins, so that no message would appear.
    ASSERT_TRUE(visit.playUntil(isDone, 12));

    setFull(file, true);
    run("require('gameplay.purse'):earn(30, 0)");
    ASSERT_TRUE(visit.playUntil([&] { return world.find("Unsaved(Clone)") != nullptr; }, 12));
    setFull(file, false);
    world.quit();
    ASSERT_TRUE(visit.playUntil([&] { return world.isOver(); }, 20));
    EXPECT_EQ(kept(), 550);
}

TEST(Purse, KeepsWhatOtherScriptsSaveInTheSameRoom) {
    PlayedVisit visit("headset_late");
    TestWorld& world = visit.world;
    auto run = [](const char* script) { Varnholt::LuaManager::Instance().SafeDoString(script); };
    auto saves = [&](const char* player) {
        return visit.playUntil(
            [&] {
                try {
                    SqlValue kept = Database(world.dataFolder / "game.db", Database::readWrite)
                                        .scalar("select coin || ' ' || donate_count from main_player");
                    auto* text = std::get_if<std::string>(&kept);
                    return text && *text == player;
                } catch (const DatabaseError&) { // the file is just being created
                    return false;
                }
            },
            5);
    };
    ASSERT_TRUE(visit.playUntil([&] { return world.find("Board/Coins/Text") != nullptr; }, 20));
    run("app.room:earn(500, 0)");
    ASSERT_TRUE(saves("500 0"));
    run("DataManager.GetMainPlayerInfoAsync(function(player)"
        "    player.Coin, player.DonateCount = player.Coin + 10, 1"
        "    DataManager.SaveMainPlayerInfoAsync(player)"
        "end)");
    ASSERT_TRUE(saves("510 1"));
    run("app.room:earn(20, 0) app.room:earn(-5, 0)");
    EXPECT_TRUE(saves("525 1"));
    EXPECT_EQ(world.find("Board/Coins/Text")->get<Label>()->text(), "525");
}

// Coins and illnesses are in different files. A game that is killed between two writes must not have lost the payment
// for an illness that is saved as cured.
TEST(Purse, SavesACureAfterTheCoinsForIt) {
    PlayedVisit visit("headset_late");
    TestWorld& world = visit.world;
    world.settings = std::make_unique<StoredSettings>(world.dataFolder / "settings.json");
    ASSERT_TRUE(visit.playUntil([&] { return world.find("Board/Coins/Text") != nullptr; }, 20));
    Varnholt::LuaManager::Instance().SafeDoString("app.room.chart:cure(app.room.chart.illnesses[1])");
    auto isCureSaved = [&] {
        world.settings->finishSaving();
        return StoredSettings(world.dataFolder / "settings.json").whole("clinic.turn") == 1;
    };
    ASSERT_TRUE(visit.playUntil(isCureSaved, 30));
    SqlValue coins = Database(world.dataFolder / "game.db").scalar("select coin from main_player");
    EXPECT_EQ(std::get<int64_t>(coins), 120);
}
