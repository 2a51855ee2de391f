/*
 * Checks that the player's progress survives what can happen to its database file: restarts, older
 * or damaged files, missing rights, locks, full disks and killed processes. Two tests drive
 * DatabaseThread directly; the others go through DataManager, from scripts or from C++, and then
 * look at a second read, the log or the file itself. The work is asynchronous, so a test either
 * waits for a task or runs frames until a condition holds. AwaitableSqlConnMgr is one shared
 * instance, and tests that reopen a file or replace the file system dispose it in between.
 */
#include "engine/script/vm.h"
#include "game/save/data_manager.h"
#include "tests/support/program.h"
#include "tests/support/test_world.h"

#include <signal.h>
#include <sqlite3.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>

using namespace engine;
using namespace dao;

namespace {
struct Save : testing::Test {
    TestWorld world;
    Vm vm;
    // Runs a script and frames until its global `done` is set.
    void play(const std::string& text) {
        // Globals outlive a script, so a value left by an earlier call would end the wait below
        // before the new script has answered.
        vm.run("done = nil");
        try {
            vm.run(text, "save");
        } catch (const ScriptError& error) {
            FAIL() << error.what() << "\n" << error.trace;
        }
        // Scripts get their data in callbacks, so the end of vm.run doesn't mean that the answer
        // is there.
        ASSERT_TRUE(pump([&] { return !vm.global("done").isNone(); })) << text;
    }
    // Runs frames for callbacks and sleeps to give other threads real time. With 60000 rounds of
    // at least a millisecond it gives up after a minute or more. The condition is evaluated once
    // more at the end, so it must not have side effects.
    template <class Condition> bool pump(Condition condition) {
        for (int i = 0; i < 60000 && !condition(); ++i) {
            world.frames(1);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return condition();
    }
    std::string result() { return vm.global("done").text(); }
};
}

TEST_F(Save, EarlyCallsGetTheSamePlayerWhoIsKeptAfterARestart) {
    // Both requests are made before either is answered. They must share one new player, so the ids
    // are "1 1" and the message about a new player is logged once. The time of the last login
    // doesn't fit into 32 bits, which also checks that it isn't shortened on its way through the
    // script and the file.
    auto folder = world.dataFolder;
    play(R"(local seen = {}
        local function got(player) seen[#seen + 1] = player.Id
            if #seen == 2 then
                player.Coin = 50 player.IsVip = true player.LastLoginAt = 1700000000000
                DataManager.SaveMainPlayerInfoAsync(player)
                done = seen[1] .. ' ' .. seen[2]
            end
        end
        DataManager.GetMainPlayerInfoAsync(got) DataManager.GetMainPlayerInfoAsync(got))");
    EXPECT_EQ(result(), "1 1");
    EXPECT_EQ(world.logged("新玩家，创建默认玩家数据"), 1u);
    AwaitableSqlConnMgr::instance().Dispose(); // writes pending saves first
    {
        // A second world with the first one's folder plays the part of the restarted game.
        TestWorld next;
        next.dataFolder = folder;
        MainPlayer found;
        auto task = DataManager::GetMainPlayerInfoAsync([&](auto player) { found = player; });
        task.wait();
        EXPECT_EQ(found.Coin, 50);
        EXPECT_TRUE(found.IsVip);
        EXPECT_EQ(found.LastLoginAt, 1700000000000);
    }
}

TEST_F(Save, ScriptsThatChangeThePlayerTogetherKeepEachOthersChanges) {
    // All four requests are made before the first change is saved. If each callback got its own
    // copy of the stored player, each would save 10 and the last one would win; 4 * 10 = 40 shows
    // that they build on each other. The fourth callback reads the player again, after the last
    // save.
    play(R"(local count = 0
        for i = 1, 4 do
            DataManager.GetMainPlayerInfoAsync(function(player)
                player.Coin, count = player.Coin + 10, count + 1
                DataManager.SaveMainPlayerInfoAsync(player)
                if count < 4 then return end
                DataManager.GetMainPlayerInfoAsync(function(saved) done = tostring(saved.Coin) end)
            end)
        end)");
    EXPECT_EQ(result(), "40");
}

TEST_F(Save, EveryTableKeepsWhatScriptsStore) {
    // Each case stores something and reads it back in the same script, and all cases share one
    // file. Saving an id twice updates its row, so the first case has one task with progress 3. An
    // achievement type keeps its first CreateAt, 100, but takes the new Value and UpdateAt.
    // Attached items are limited to 3: after ten saves 8, 9 and 10 remain, and removing 9 leaves
    // "2 8 10".
    struct {
        const char *store, *read, *expected;
    } cases[] = {
        {"local r = dao.TaskStatistic() r.Id = 5 r.Progress = 1 DataManager.SaveTaskStatisticDataAsync(r) r.Progress = 3 DataManager.SaveTaskStatisticDataAsync(r)",
         "DataManager.GetTaskStatisticDataAsync(function(l) done = #l .. ' ' .. l[1].Progress end)", "1 3"},
        {"DataManager.SaveSignEventDataAsync(dao.SignEvent{Id = 2, Coin = 9, IsDead = true})",
         "DataManager.GetSignEventDataAsync(function(l) done = l[1].Coin .. tostring(l[1].IsDead) end)", "9true"},
        {"DataManager.SaveUnlockItemDataAsync(dao.UnlockItem{ItemId = 12, Unlock = true})",
         "DataManager.GetUnlockItemDataAsync(function(l) done = tostring(l[1].Unlock) end)", "true"},
        {"DataManager.SaveGridDayLimitDataAsync(dao.CabinetGridDayLimit{Id = 1, DayLimit = 4})",
         "DataManager.GetGridDayLimitDataAsync(function(l) done = tostring(l[1].DayLimit) end)", "4"},
        {"DataManager.SaveAchievementTypeAsync(dao.AchievementType{Id = 2, CreateAt = 100}) DataManager.SaveAchievementTypeAsync(dao.AchievementType{Id = 2, CreateAt = 200, Value = 9, UpdateAt = 300})",
         "DataManager.GetAchievementTypeAsync(function(l) done = l[1].CreateAt .. ' ' .. l[1].Value .. ' ' .. l[1].UpdateAt end)",
         "100 9 300"},
        {"local a = dao.AchievementList{Id = 4, TypeId = 1} DataManager.InsertAchievementListAsync(a) DataManager.InsertAchievementListAsync(a) DataManager.CheckAchievementAsync(4)",
         "DataManager.GetAchievementListAsync(function(l) done = #l .. tostring(l[1].IsCheck) end)", "1true"},
        {"for i = 1, 10 do DataManager.SaveNpcAttachItemDataAsync(dao.NpcAttachItem{ItemId = i}, 3) end DataManager.RemoveNpcAttachItemDataAsync(9)",
         "DataManager.GetNpcAttachItemDataAsync(function(l) done = #l .. ' ' .. l[1].ItemId .. ' ' .. l[2].ItemId end)",
         "2 8 10"},
        {"DataManager.ClearNpcAttachData() DataManager.SaveTaskStatisticDataAsync(nil)",
         "DataManager.GetNpcAttachItemDataAsync(function(l) done = tostring(#l) end)", "0"},
    };
    for (auto& c : cases) {
        play(std::string(c.store) + " " + c.read);
        EXPECT_EQ(result(), c.expected) << c.store;
    }
    // Comes from the case that inserts the same achievement twice. The first row has to stay and
    // can still be marked as checked.
    EXPECT_EQ(world.logged("SaveAchievementListAsync: UNIQUE constraint failed"), 1u);
    // Comes from the nil record in the last case, which is reported without stopping the script.
    EXPECT_EQ(world.logged("SaveTaskStatisticDataAsync: "), 1u);
}

// Players' files contain these columns, so a column with another name would lose its values.
TEST_F(Save, EveryColumnOfAnExistingFileIsRead) {
    // The numbers within a row mostly differ, so exchanged columns would show up in the expected
    // text. Columns that hold 0 or 1 as flags must arrive in scripts as false or true. Each value
    // is followed by a space, hence the one at the end.
    struct {
        const char *row, *read, *fields, *expected;
    } cases[] = {
        {"main_player (id, coin, reputation, last_login_at, finish_pos_hint, is_vip, donate_count, penalty_count, discord_reward, cabinet_tab_owned_1, cabinet_tab_owned_2) values (1, 2, 3, 4, 1, 0, 5, 6, 0, 1, 0)",
         "GetMainPlayerInfoAsync",
         "Id Coin Reputation LastLoginAt FinishPosHint IsVip DonateCount PenaltyCount DiscordReward CabinetTabOwned1 CabinetTabOwned2",
         "1 2 3 4 true false 5 6 false true false "},
        {"task_statistic (id, progress) values (1, 2)", "GetTaskStatisticDataAsync", "Id Progress", "1 2 "},
        {"sign_event (id, coin, is_penalty, npc_type, is_dead, wait_patient_count, finish) values (1, 2, 1, 3, 0, 4, 1)",
         "GetSignEventDataAsync", "Id Coin IsPenalty NpcType IsDead WaitPatientCount Finish",
         "1 2 true 3 false 4 true "},
        {"unlock_item (item_id, unlock) values (1, 1)", "GetUnlockItemDataAsync", "ItemId Unlock", "1 true "},
        {"cabinet_grid_day_limit (id, day_limit) values (1, 2)", "GetGridDayLimitDataAsync", "Id DayLimit", "1 2 "},
        {"achievement_type (id, value, create_at, update_at) values (1, 2, 3, 4)", "GetAchievementTypeAsync",
         "Id Value CreateAt UpdateAt", "1 2 3 4 "},
        {"achievement_list (id, type_id, create_at, is_check) values (1, 2, 3, 1)", "GetAchievementListAsync",
         "Id TypeId CreateAt IsCheck", "1 2 3 true "},
        {"npc_attach_item (id, item_id) values (1, 2)", "GetNpcAttachItemDataAsync", "Id ItemId", "1 2 "},
    };
    {
        // The rows are written with plain SQL before DataManager opens the file. The column names
        // are thus compared with those that makeTables creates, and an unknown one makes the
        // insert throw.
        Database file(world.dataFolder / "game.db");
        makeTables(file);
        for (auto& c : cases) EXPECT_NO_THROW(file.execute(std::string("insert into ") + c.row)) << c.row;
    }
    for (auto& c : cases) {
        // The player arrives as a single object, the other tables as lists. The first case is the
        // player's, so its address decides whether the fields are read from found or from
        // found[1].
        play(format(R"(DataManager.{0}(function(found)
            local values = ''
            for field in ('{1}'):gmatch('%S+') do values = values .. tostring({2}[field]) .. ' ' end
            done = values
        end))",
                    c.read, c.fields, &c == cases ? "found" : "found[1]"));
        EXPECT_EQ(result(), c.expected) << c.read;
    }
}

TEST_F(Save, AMissingTableIsReportedWhenAnItemIsAttached) {
    // Waiting makes sure that the table is gone before the script tries to count its rows.
    AwaitableSqlConnMgr::instance().GetAsyncSqlConn().ExecuteAsync("drop table npc_attach_item").wait();
    // Both the count and the insert fail, with a message each. The read of another table must
    // still be answered, and its callback ends the wait.
    play("DataManager.SaveNpcAttachItemDataAsync(dao.NpcAttachItem{ItemId = 1}, 3) "
         "DataManager.GetTaskStatisticDataAsync(function() done = true end)");
    EXPECT_EQ(world.logged("Check count error: "), 1u);
    EXPECT_EQ(world.logged("SaveNpcAttachItemDataAsync: "), 1u);
}

TEST_F(Save, TheDatabaseTestComponentOnlyAddsRowsToItsOwnTable) {
    // Creates the main player first, so that the count at the end would reveal a row that the
    // component adds to or removes from the wrong table.
    play("DataManager.GetMainPlayerInfoAsync(function(player) done = player.Id end)");
    for (const char* line : {"Player ID hh: 1, Name: Test Player", "Player ID hh: 2, Name: Test Player"}) {
        world.create().add(*Class::find("TestMB"));
        EXPECT_TRUE(pump([&] { return world.logged(line) > 0; })) << line;
    }
    // Packs both counts into one number: 2 rows in Player and 1 in main_player give 2 * 10 + 1 =
    // 21.
    auto players = AwaitableSqlConnMgr::instance().GetAsyncSqlConn().ExecuteScalarAsync<int>(
        "select (select count(*) from Player) * 10 + count(*) from main_player");
    EXPECT_EQ(players.wait(), 21);
}

TEST_F(Save, AnOlderFileGetsNewColumnsAndADamagedOneIsSetAside) {
    {
        // This table lacks most of today's columns. Opening the file has to add them without
        // losing the row, so Coin is still 7 and Finish has its default, false.
        Database old(world.dataFolder / "game.db");
        old.execute("create table sign_event (id integer primary key not null, coin integer)");
        old.execute("insert into sign_event values (1, 7)");
    }
    play("DataManager.GetSignEventDataAsync(function(l) done = l[1].Coin .. tostring(l[1].Finish) end)");
    EXPECT_EQ(result(), "7false");
    AwaitableSqlConnMgr::instance().Dispose();

    auto folder = world.dataFolder;
    // Opening for input and output doesn't truncate the file. Only its first 3000 bytes are
    // replaced, which include SQLite's header, so the file is no longer recognized as a database.
    std::fstream(folder / "game.db", std::ios::in | std::ios::out | std::ios::binary)
        .write(std::string(3000, 'x').data(), 3000);
    // A new world has its own log, so the count of messages below starts from nothing.
    TestWorld next;
    next.dataFolder = folder;
    DataManager::GetSignEventDataAsync([](auto) {}).wait();
    EXPECT_EQ(next.logged("The saved progress is damaged"), 1u);
    // The damaged file must be kept under another name, once, instead of being deleted. The empty
    // braces are the end iterator of the folder.
    EXPECT_EQ(
        std::count_if(std::filesystem::directory_iterator(folder), {},
                      [](auto& entry) { return entry.path().string().find("game.db.damaged-") != std::string::npos; }),
        1);
}

TEST_F(Save, PlayersCanSaveAfterTheGameHasRunAsRoot) {
    using std::filesystem::perms;
    // Static because a local struct can't use automatic variables of the function around it.
    static bool isRoot = geteuid() == 0; // root can write everything
    // Gives up root's rights while it exists, as file permissions don't restrict root. It is
    // declared after the world in the loop, so it is destroyed first and the folder is cleaned up
    // with the original rights.
    struct Player {
        Player() { EXPECT_TRUE(!isRoot || seteuid(65534) == 0); }
        ~Player() { EXPECT_TRUE(!isRoot || seteuid(0) == 0); }
    };
    // Without any rights nothing can be taken over, so the player starts with 0 coins. A file that
    // can be read but not written still yields its 70 coins.
    for (auto [rights, coins] :
         {std::pair(perms::none, 0), {perms::owner_read | perms::group_read | perms::others_read, 70}}) {
        TestWorld next;
        std::filesystem::path file = next.dataFolder / "game.db";
        // The other user must be able to create a new file in this folder.
        ASSERT_TRUE(!isRoot || chown(next.dataFolder.c_str(), 65534, 65534) == 0);
        {
            Database former(file);
            makeTables(former);
            former.execute("insert into main_player (id, coin) values (3, 70)");
        }
        std::filesystem::permissions(file, rights);
        Player player;
        int found = -1;
        DataManager::GetMainPlayerInfoAsync([&](auto info) { found = info.Coin; }).wait();
        EXPECT_EQ(found, coins);
        // Asks for the effective user. The usual access() would check the real one, which is still
        // root here.
        EXPECT_EQ(euidaccess(file.c_str(), W_OK), 0);
        EXPECT_EQ(next.logged("The saved progress belongs to another user"), 1u);
        // The next round has another folder, so the shared connection must not keep this file
        // open.
        AwaitableSqlConnMgr::instance().Dispose();
    }
}

// Creates a file with 70 coins and a damaged page in the table of tasks.
static void saveDamaged(const std::filesystem::path& path) {
    Database file(path);
    makeTables(file);
    file.execute("insert into main_player (id, coin) values (3, 70)");
    // One transaction for all rows, since a separate one for each of the 500 would be slow.
    file.inTransaction([&] {
        for (int64_t i = 1; i <= 500; ++i) file.execute("insert into task_statistic values (?, ?)", {i, i * 2});
    });
    // The dbstat table lists the pages that each table occupies. Taking the last page of the tasks
    // damages rows of that table and leaves the player's page alone.
    int64_t page = std::get<int64_t>(file.scalar("select max(pageno) from dbstat where name = 'task_statistic'"));
    // The bytes are changed behind SQLite's back, so the connection must have finished writing
    // first.
    file.close();
    std::fstream bytes(path, std::ios::in | std::ios::out | std::ios::binary);
    // Pages are counted from 1 and are 4096 bytes long here, so page 8, for example, begins at
    // byte 7 * 4096 = 28672.
    bytes.seekp((page - 1) * 4096).write(std::string(4096, '\xff').data(), 4096);
}

TEST_F(Save, ADamagedTableLeavesTheOthersIntact) {
    saveDamaged(world.dataFolder / "game.db");
    int coins = 0;
    size_t tasks = 0;
    DataManager::GetMainPlayerInfoAsync([&](auto player) { coins = player.Coin; }).wait();
    DataManager::GetTaskStatisticDataAsync([&](auto list) { tasks = list.size(); }).wait();
    EXPECT_EQ(coins, 70);
    // Some of the 500 tasks were on the overwritten page and are lost. The rest must be rescued,
    // not just the tables that are intact.
    EXPECT_GT(tasks, 100u);
    EXPECT_LT(tasks, 500u);
    // The rescued player had id 3, so the next one gets 4. The repair must therefore also keep the
    // highest id that was given out.
    DataManager::ClearMainPlayerData().wait();
    DataManager::GetMainPlayerInfoAsync([&](auto player) { EXPECT_EQ(player.Id, 4); }).wait(); // ids are not reused
}

TEST_F(Save, ATruncatedFileStillHasTheCoins) {
    std::filesystem::path file = world.dataFolder / "game.db";
    saveDamaged(file);
    // The tasks were added last and fill the end of the file, while the player's row lies near its
    // beginning and survives the cut.
    std::filesystem::resize_file(file, std::filesystem::file_size(file) / 2);
    int coins = 0;
    DataManager::GetMainPlayerInfoAsync([&](auto player) { coins = player.Coin; }).wait();
    EXPECT_EQ(coins, 70);
    EXPECT_EQ(world.logged("The saved progress is damaged"), 1u);
}

TEST_F(Save, AFileThatCouldNotBeOpenedIsRetried) {
    world.dataFolder /= "in the way";
    // An ordinary file has the name of the data folder, so no database can be created inside it.
    files::write(world.dataFolder, "no folder");
    auto failed = DataManager::GetMainPlayerInfoAsync([](auto) {});
    // Runs frames instead of calling wait(), so that the failure can be examined through the task.
    ASSERT_TRUE(pump([&] { return failed.isDone(); }));
    EXPECT_TRUE(failed.hasFailed());
    EXPECT_EQ(world.logged("获取玩家数据失败: unable to open database file"), 1u);
    std::filesystem::remove(world.dataFolder);
    int id = 0;
    // The failed attempt must not be remembered: once the obstacle is gone, the same call opens
    // the file and creates the first player.
    DataManager::GetMainPlayerInfoAsync([&](auto player) { id = player.Id; }).wait();
    EXPECT_EQ(id, 1);
}

TEST_F(Save, AnotherProgramThatLocksTheFileNeverStopsTheGame) {
    Database other(world.dataFolder / "game.db");
    // An exclusive transaction keeps other connections from reading and writing until it ends.
    other.execute("begin exclusive");
    auto begun = std::chrono::steady_clock::now();
    std::vector<Task<void>> saves;
    for (int i = 0; i < 3; ++i) saves.push_back(DataManager::SaveTaskStatisticDataAsync(TaskStatistic{i, i}));
    EXPECT_LT(std::chrono::steady_clock::now() - begun, std::chrono::seconds(1)); // doesn't wait for the saves
    std::this_thread::sleep_for(std::chrono::milliseconds(2500)); // for example during a backup of the player's files
    other.execute("commit");
    for (auto& save : saves) save.wait();
    size_t rows = 0;
    DataManager::GetTaskStatisticDataAsync([&](auto list) { rows = list.size(); }).wait();
    EXPECT_EQ(rows, 3u); // nothing is lost
    other.execute("begin exclusive");
    // The tasks are dropped on purpose. Nobody looks at their failures, so the log is the one
    // place where the lost saves can show up.
    for (int i = 0; i < 20; ++i) DataManager::SaveTaskStatisticDataAsync(TaskStatistic{i, 7});
    begun = std::chrono::steady_clock::now();
    // Quitting has to deal with all 20 waiting saves. At two seconds each they would take 40
    // seconds, far more than the limit below.
    world.quit();
    EXPECT_LT(std::chrono::steady_clock::now() - begun,
              std::chrono::seconds(8)); // the saves don't wait for two seconds each
    EXPECT_EQ(world.logged("SaveTaskStatisticDataAsync: database is locked"), 20u);
}

namespace {
// Saves while the game is already quitting, which is later than the other saves of the test.
struct SavesAtTheEnd : Component {
    void onQuit() override { DataManager::SaveTaskStatisticDataAsync(TaskStatistic{1, 42}); }
};
}
DESCRIBE(SavesAtTheEnd, Component) {}

TEST_F(Save, SavesDuringTheEndOfTheGameAreStoredOrReported) {
    DataManager::GetTaskStatisticDataAsync([](auto) {}).wait();
    world.create("Clerk").add<SavesAtTheEnd>();
    DataManager::InsertAchievementListAsync(AchievementList{4, 1});
    DataManager::InsertAchievementListAsync(AchievementList{4, 1}); // the second one fails
    world.quit();
    EXPECT_EQ(world.logged("SaveAchievementListAsync: UNIQUE constraint failed"), 1u);
    // Reads the file through a connection of its own, so the value 42 must really have been
    // written and not just be waiting in the game.
    Database file(world.dataFolder / "game.db");
    EXPECT_EQ(std::get<int64_t>(file.scalar("select progress from task_statistic where id = 1")), 42);
}

TEST_F(Save, AFailingCallbackIsLoggedImmediatelyAndOnce) {
    // Sets done before the error, as play would otherwise wait in vain.
    play("DataManager.GetTaskStatisticDataAsync(function() done = 1 error('no list view') end)");
    EXPECT_EQ(world.logged("no list view"), 1u);
    // Neither collecting the script's garbage nor further frames may report the same failure a
    // second time.
    vm.collect();
    world.frames(3);
    EXPECT_EQ(world.logged("no list view"), 1u);
}

TEST(DatabaseThread, CanBeAbortedAtAnyTimeEvenWhenListenersFail) {
    TestWorld world;
    // Many rounds, because the moment at which the abort meets the starting thread varies. In odd
    // rounds a listener also throws at each change of state, and the thread must still end as
    // aborted.
    for (int i = 0; i < 200; ++i) {
        DatabaseThread thread((world.dataFolder / "x.db").string(), 6);
        if (i % 2) thread.StateChanged.add([](DatabaseThread&, auto&) { throw Error("a listener"); });
        thread.Start();
        thread.Abort();
        ASSERT_TRUE(thread.WaitForCompletion(20000)) << i;
        EXPECT_EQ(thread.State(), DatabaseThreadState::Aborted);
    }
}

TEST(DatabaseThread, FinishesEarlierOperationsAfterAStopAndFailsLaterOnes) {
    TestWorld world;
    std::vector<std::string> states;
    DatabaseThread thread((world.dataFolder / "x.db").string(), 6);
    // The listener may run on the database thread, so the list is read only after
    // WaitForCompletion.
    thread.StateChanged.add([&](DatabaseThread&, auto& change) {
        states.push_back(enumerationOf(typeid(change.NewState))->nameOf(int64_t(change.NewState)));
    });
    // Queues a statement and returns the task for its answer. A refused statement doesn't throw
    // here; it shows up as a failed task.
    auto execute = [&](std::string text) {
        auto operation = std::make_shared<DatabaseOperation>();
        operation->Query = std::move(text);
        thread.EnqueueOperation(operation);
        return operation->TaskCompletionSource.task();
    };
    // This statement must really be refused and not kept for later, or the same one below would
    // fail because the table exists.
    EXPECT_THROW(execute("create table t (a)").wait(), Error); // not started yet
    thread.Start();
    EXPECT_THROW(thread.Start(), Error);
    // The first task creates the table, so the statement from round i is tasks[i + 1]. The wrong
    // one from round 50 is therefore tasks[51], the only one that may fail.
    std::vector<Task<OperationAnswer>> tasks{execute("create table t (a)")};
    for (int i = 0; i < 200; ++i) tasks.push_back(execute(i == 50 ? "no such thing" : "insert into t values (1)"));
    // Unlike Abort, this lets the queued statements finish. Most of the 200 inserts are probably
    // still waiting at this moment.
    thread.Stop();
    auto late = execute("insert into t values (1)");
    EXPECT_TRUE(thread.WaitForCompletion(20000));
    for (size_t i = 0; i < tasks.size(); ++i) {
        ASSERT_TRUE(tasks[i].isDone());
        EXPECT_EQ(tasks[i].hasFailed(), i == 51) << i << tasks[i].failureText();
    }
    // The statement queued after the stop is refused, and its message names the state of the
    // thread.
    EXPECT_NE(late.failureText().find("Database thread is not running (state: "), std::string::npos);
    EXPECT_EQ(states.back(), "Stopped");
}

// Saves one record after the other until it is killed, and writes each number to stdout once it is saved.
static TestProgram saveForever("save-forever", [](const std::vector<std::string>& arguments) {
    TestWorld world;
    std::filesystem::remove(world.dataFolder); // a killed process can't remove it later
    world.dataFolder = arguments.at(0);
    // Uses 50 rows in turn: 123 goes to row 23 and stays there until 173 replaces it. The number
    // is reported only after wait() has returned, so a reported number is a promise that the file
    // has it.
    for (int i = std::stoi(arguments.at(1));; ++i) {
        DataManager::SaveTaskStatisticDataAsync(TaskStatistic{i % 50, i}).wait();
        (void)!::write(1, &i, sizeof i);
    }
    return 0;
});

TEST_F(Save, FinishedSavesSurviveAKillAtAnyMoment) {
    int last = 0;
    // The fixed seed repeats the same delays in each run, though the exact moment of a kill still
    // varies.
    Random random(7);
    for (int kill = 0; kill < 25; ++kill) {
        int output = 0;
        // Continues after the last reported number, so progress values aren't used twice for
        // reported saves.
        pid_t child = startProgram("save-forever", {world.dataFolder.string(), std::to_string(last + 1)}, &output);
        // Some processes are killed during their start, the others while they save.
        if (kill % 5 != 0 && ::read(output, &last, sizeof last) != sizeof last) FAIL() << "the program ended by itself";
        std::this_thread::sleep_for(std::chrono::milliseconds(random.range(1, 60)));
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        // Numbers that the process wrote before its death can still be read. The loop ends when
        // nothing complete is left, and last is then the newest save that was reported.
        for (int saved; ::read(output, &saved, sizeof saved) == sizeof saved;) last = saved;
        ::close(output);
        Database file(world.dataFolder / "game.db");
        file.checkIntegrity();
        // A process that was killed during its start may not have created the table yet, and the
        // query below needs it.
        file.createTable(classOf<TaskStatistic>());
        // One more save may have finished without being reported. It went to the next of the 50
        // rows, so it can't have replaced the row that is looked for. A last of 0 means that
        // nothing was reported so far.
        auto rows = file.query<TaskStatistic>("select * from task_statistic where progress = ?", {int64_t(last)});
        ASSERT_TRUE(last == 0 || rows.size() == 1) << last << " after " << kill << " kills";
    }
    // Makes sure that the processes really saved something, as the check in the loop also accepts
    // 0.
    EXPECT_GT(last, 20);
}

// An SQLite file system on top of the system's own one. Its writes fail while isFull is set.
namespace {
// SQLite calls plain function pointers, which can't carry an object, so all state is static. Tests
// switch the failures on and off while a database is open.
struct FullDisk {
    static inline bool isFull = false;
    // All operations on lost files fail, as after a disk was unplugged.
    static inline std::set<sqlite3_file*> lost, opened;
    // Null until name() is called for the first time, which also tells whether the file system is
    // registered.
    static inline sqlite3_vfs* real = nullptr;
    // Journals and databases have different method tables.
    static inline std::map<const sqlite3_io_methods*, sqlite3_io_methods> methods;
    static inline int (*write)(sqlite3_file*, const void*, int, sqlite3_int64) = nullptr;
    static inline int (*read)(sqlite3_file*, void*, int, sqlite3_int64) = nullptr;

    static const char* name() {
        // SQLite keeps the pointer after the registration, so the object must outlive the
        // function.
        static sqlite3_vfs disk;
        if (real) return disk.zName;
        real = sqlite3_vfs_find(nullptr);
        // Starts as a copy, so everything except the name and the opening of files works as in the
        // system's own one.
        disk = *real;
        disk.zName = "full-disk";
        disk.xOpen = [](sqlite3_vfs*, const char* path, sqlite3_file* file, int flags, int* given) {
            int result = real->xOpen(real, path, file, flags, given);
            if (result != SQLITE_OK || !file->pMethods) return result;
            write = file->pMethods->xWrite, read = file->pMethods->xRead;
            // A newly opened file works again. SQLite may also reuse the address of a closed one,
            // which could still be in the lost set.
            opened.insert(file), lost.erase(file);
            // Changes a copy of the method table, since the original is shared and constant. For a
            // known table emplace keeps the existing copy, and a map's elements don't move, so
            // open files can go on pointing to it.
            auto& own = methods.emplace(file->pMethods, *file->pMethods).first->second;
            // A lost file fails with an I/O error even when the disk is also full, because the
            // first condition wins.
            own.xWrite = [](sqlite3_file* f, const void* bytes, int count, sqlite3_int64 at) {
                return lost.contains(f) ? SQLITE_IOERR : isFull ? SQLITE_FULL : write(f, bytes, count, at);
            };
            own.xRead = [](sqlite3_file* f, void* bytes, int count, sqlite3_int64 at) {
                return lost.contains(f) ? SQLITE_IOERR : read(f, bytes, count, at);
            };
            file->pMethods = &own;
            return result;
        };
        // The 0 keeps the usual file system as the default. Only connections that ask for this one
        // by name use it.
        sqlite3_vfs_register(&disk, 0);
        return disk.zName;
    }
};
}

TEST_F(Save, AFullDiskLosesOnlyTheNewestSaveAndIsReported) {
    AwaitableSqlConnMgr::fileSystem = FullDisk::name();
    auto coins = [&](int coin) { return DataManager::SaveMainPlayerInfoAsync(MainPlayer{1, coin}); };
    FullDisk::isFull = true; // from the start, so there are no tables yet
    // The failure is logged and not thrown, so waiting is fine here. Afterwards, the next save has
    // to create the missing tables.
    coins(5).wait();
    EXPECT_GT(world.logged("SaveMainPlayerInfoAsync error: "), 0u);
    FullDisk::isFull = false;
    coins(10).wait();
    FullDisk::isFull = true;
    coins(20).wait();
    EXPECT_EQ(world.logged("SaveMainPlayerInfoAsync error: database or disk is full"), 1u);
    int read = 0;
    DataManager::GetMainPlayerInfoAsync([&](auto player) { read = player.Coin; }).wait();
    // The save of 20 failed, so the stored value must be that of the last successful one, not the
    // newest in memory.
    EXPECT_EQ(read, 10);
    FullDisk::isFull = false;
    coins(30).wait();
    DataManager::GetMainPlayerInfoAsync([&](auto player) { read = player.Coin; }).wait();
    EXPECT_EQ(read, 30);
    // Marks every file opened so far, so the current connection can't recover. Reading 50 below is
    // possible only if a new one was opened, as that takes its file out of the set.
    FullDisk::lost = FullDisk::opened;
    coins(40).wait(); // fails; the next save opens the file again
    coins(50).wait();
    DataManager::GetMainPlayerInfoAsync([&](auto player) { read = player.Coin; }).wait();
    EXPECT_EQ(read, 50);
    FullDisk::lost = FullDisk::opened;
    std::filesystem::remove(world.dataFolder / "game.db"); // a new file gets its tables, too
    coins(60).wait();
    coins(70).wait();
    DataManager::GetMainPlayerInfoAsync([&](auto player) { read = player.Coin; }).wait();
    EXPECT_EQ(read, 70);
    // The file system is a static setting that later tests would inherit, so the connection is
    // closed while it is still in use and the setting is reset after that.
    AwaitableSqlConnMgr::instance().Dispose();
    AwaitableSqlConnMgr::fileSystem = nullptr;
}

TEST_F(Save, ADamagedFileIsRepairedOnceTheDiskHasSpace) {
    saveDamaged(world.dataFolder / "game.db");
    AwaitableSqlConnMgr::fileSystem = FullDisk::name();
    FullDisk::isFull = true;
    int coins = 0;
    // Reports whether the player could be read. Frames are run instead of wait(), as the first
    // attempt is expected to fail.
    auto look = [&] {
        auto task = DataManager::GetMainPlayerInfoAsync([&](auto player) { coins = player.Coin; });
        return pump([&] { return task.isDone(); }) && !task.hasFailed();
    };
    // The repair needs space, so it can't succeed yet. It must leave the damaged file as it is, or
    // the 70 coins couldn't be rescued in the second attempt.
    EXPECT_FALSE(look());
    FullDisk::isFull = false;
    EXPECT_TRUE(look());
    EXPECT_EQ(coins, 70);
    AwaitableSqlConnMgr::instance().Dispose();
    AwaitableSqlConnMgr::fileSystem = nullptr;
}
