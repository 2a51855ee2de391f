/*
 * Loads and saves the player's progress through the shared connection, on behalf of scripts. Reads
 * fetch rows on the worker and pass them to a callback, while most writes go through two helpers
 * that log a failure and let the task succeed. Steps that belong together, such as finding or
 * creating the player, run as one piece of work on the worker. A counter of player changes links
 * the player's writes to its reads, so that a read overtaken by a write is repeated.
 */
#include "game/save/data_manager.h"

#include "engine/reflect/awaitable.h"

using namespace engine;
using namespace dao;

using Done = DataManager::Done;

using Waiting = AwaitableSqlConnMgr::Waiting;

static AwaitableSqlConn& connection() { return AwaitableSqlConnMgr::instance().GetAsyncSqlConn(); }

// Marks a failure as handled: it is logged when it happens, and not again when a script drops the task.
static Done logged(Done task) {
    task.then([](const Done& done) { done.failureText(); });
    return task;
}

// Hands a result to a script's callback. A missing callback counts as an error like one thrown by
// the callback itself: both are logged here and thrown on, so the task of the read fails.
template <class Result>
static void callBack(const std::function<void(Result)>& callback, Result result, const std::string& what) {
    try {
        if (!callback) throw Error("there is no callback for {0}", what);
        callback(std::move(result));
    } catch (...) {
        logException("the callback for " + what);
        throw;
    }
}

// Runs one statement. A failure is logged.
static Done run(std::string errorPrefix, std::string infoLine, std::string statement,
                std::vector<SqlValue> values = {}) {
    // Declared outside the try block, so it still exists while the catch block logs. Until then
    // the manager's `finish` keeps the connection open and the main thread's queue running.
    Waiting untilLogged;
    try {
        auto task = connection().ExecuteAsync(std::move(statement), std::move(values));
        co_await task;
        if (!infoLine.empty()) logInfo("{0}", infoLine);
    } catch (const std::exception& error) {
        logError("{0}{1}", errorPrefix, error.what());
    }
}

// Inserts the record or updates the row that has its key. An update doesn't change `fixedColumn`.
template <class T>
static Done store(std::string errorPrefix, std::optional<T> record, std::string_view fixedColumn = {}) {
    Waiting untilLogged;
    try {
        // Thrown inside the try block, so a missing record is logged with the caller's prefix and
        // the task still succeeds.
        if (!record) throw Error("there is no record to store");
        // The work runs later on another thread, so it takes its own copy of the record.
        // `fixedColumn` is only a view: its text must outlive the operation, as a string literal
        // does.
        std::function<int(Database&)> save = [record = *record, fixedColumn](Database& database) mutable {
            return database.store(classOf<T>(), &record, fixedColumn);
        };
        auto task = connection().WorkAsync(save);
        co_await task;
    } catch (const std::exception& error) {
        logError("{0}{1}", errorPrefix, error.what());
    }
}

// The table name becomes part of the statement, because SQL parameters can't stand for names; pass
// only fixed names here. Without a `Waiting` object, a read doesn't delay the game's end.
template <class T> static Done readRows(std::string table, DataManager::Rows<T> action) {
    std::vector<T> rows;
    try {
        auto task = connection().QueryAsync<T>("select * from " + table);
        rows = co_await task;
    } catch (const std::exception& error) {
        logError("Reading {0}: {1}", table, error.what());
        throw;
    }
    // Outside the try block, because `callBack` logs its own errors and they would otherwise be
    // logged again as failed reading.
    callBack(action, std::move(rows), "the rows of " + table);
}

template <class T> static Done read(std::string table, DataManager::Rows<T> action) {
    return logged(readRows(std::move(table), std::move(action)));
}

Done DataManager::InitDatabase() {
    try {
        // The comma expression returns 0 because `WorkAsync` must have a value to store as the
        // result.
        std::function<int(Database&)> make = [](Database& database) { return makeTables(database), 0; };
        auto task = connection().WorkAsync(make);
        co_await task;
    } catch (const std::exception& error) {
        logError("InitDatabase error: {0}", error.what());
    }
}

// --- the player

static const std::string newPlayerLine = "[DataManager] 新玩家，创建默认玩家数据";

namespace {
struct FoundPlayer {
    MainPlayer player;
    bool isNew = false;
};
}

// Written when a change is requested, not when it is finished. Readers only compare it for
// equality, so an overflow to 0 does no harm.
static unsigned playerChanges = 0; // number of operations that have changed the player

static Done readPlayer(std::function<void(MainPlayer)> d) {
    // One transaction finds or creates the player, so that several early calls get the same player, and a failed read
    // creates none.
    std::function<FoundPlayer(Database&)> find = [](Database& database) {
        // Runs on the worker. `isNew` carries the news of an insert back to the main thread, which
        // logs it after the last reading.
        FoundPlayer found;
        database.inTransaction([&] {
            auto rows = database.query<MainPlayer>("select * from main_player limit 1");
            if (!rows.empty()) found.player = rows[0];
            else found.isNew = database.insert(classOf<MainPlayer>(), &found.player) > 0;
        });
        return found;
    };
    FoundPlayer found;
    int failures = 0;
    // Two scripts that read, change and save the player at the same time would undo each other's change. Therefore, a
    // player that was saved meanwhile is read again, but not endlessly if a script saves in every frame.
    for (int readings = 0; readings < 100;) {
        // Taken before the read is queued. A save requested earlier is ahead in the queue and
        // therefore seen by the read; one requested during the wait changes the counter, say from
        // 4 to 5, and causes another reading.
        unsigned changes = playerChanges;
        try {
            auto task = connection().WorkAsync(find);
            FoundPlayer latest = co_await task;
            // `isNew` has to survive a repeated reading: if the first one creates the player and a
            // save comes in between, the second finds an existing row and reports false, but the
            // player is still new.
            found = {latest.player, found.isNew || latest.isNew};
            if (changes == playerChanges) break;
            ++readings;
        } catch (const std::exception& error) {
            // The first failure is retried, the second ends the read. Failures are counted over
            // all readings and not reset by a success in between.
            if (++failures < 2) continue;
            logError("获取玩家数据失败: {0}", error.what());
            throw;
        }
    }
    const MainPlayer& player = found.player;
    if (found.isNew) logInfo("{0}", newPlayerLine);
    logInfo(
        "[DataManager] 获取玩家数据成功, ID: {0}, Coin: {1}, Reputation: {2}, LastLoginAt: {3:yyyy-MM-dd HH:mm:ss}, IsVip: {4}",
        player.Id, player.Coin, player.Reputation, Word::time(player.LastLoginAt), player.IsVip);
    // There is no await between the comparison of the counters and this call, so no other script
    // on the main thread can save in between. Only after 100 overtaken readings does the callback
    // get a player that may be out of date.
    callBack(d, player, "the player");
}

Done DataManager::GetMainPlayerInfoAsync(std::function<void(MainPlayer)> d) { return logged(readPlayer(std::move(d))); }

Task<MainPlayer> DataManager::CreateDefaultPlayerAsync() {
    logInfo("{0}", newPlayerLine);
    auto player = std::make_shared<MainPlayer>();
    // Writes the automatic key into `player`, so the returned copy contains it. There is no catch
    // block here: a failed insert fails the task.
    auto task = connection().InsertAsync(player);
    co_await task;
    co_return *player;
}

Done DataManager::SaveMainPlayerInfoAsync(std::optional<MainPlayer> playerInfo) {
    // Counted before the outcome is known. A save that fails merely costs a concurrent reader one
    // more reading.
    ++playerChanges;
    return store("SaveMainPlayerInfoAsync error: ", playerInfo);
}
Done DataManager::ClearMainPlayerData() {
    ++playerChanges;
    // With the table empty, the next `GetMainPlayerInfoAsync` creates a new default player.
    return run("ClearMainPlayerData: ", "MainPlayer table data cleared successfully", "DELETE FROM main_player");
}

Done DataManager::AddReputationData() {
    // The statement sets fixed values and adds nothing to the old ones, so repeating it changes
    // nothing further.
    ++playerChanges;
    return run("add reputation data: ", "add reputation data cleared successfully",
               "update main_player set reputation = 2000, coin = 99999 where id > 0;");
}

// --- progress

Done DataManager::GetTaskStatisticDataAsync(Rows<TaskStatistic> action) {
    return read("task_statistic", std::move(action));
}
Done DataManager::GetSignEventDataAsync(Rows<SignEvent> action) { return read("sign_event", std::move(action)); }
Done DataManager::GetUnlockItemDataAsync(Rows<UnlockItem> action) { return read("unlock_item", std::move(action)); }
Done DataManager::GetGridDayLimitDataAsync(Rows<CabinetGridDayLimit> action) {
    return read("cabinet_grid_day_limit", std::move(action));
}
Done DataManager::GetAchievementTypeAsync(Rows<AchievementType> action) {
    return read("achievement_type", std::move(action));
}
Done DataManager::GetAchievementListAsync(Rows<AchievementList> action) {
    return read("achievement_list", std::move(action));
}
Done DataManager::GetNpcAttachItemDataAsync(Rows<NpcAttachItem> action) {
    return read("npc_attach_item", std::move(action));
}

Done DataManager::SaveTaskStatisticDataAsync(std::optional<TaskStatistic> taskStatistic) {
    return store("SaveTaskStatisticDataAsync: ", taskStatistic);
}
Done DataManager::SaveSignEventDataAsync(std::optional<SignEvent> signEvent) {
    return store("SaveSignEventDataAsync: ", signEvent);
}
Done DataManager::SaveUnlockItemDataAsync(std::optional<UnlockItem> unlockItem) {
    return store("SaveUnlockItemDataAsync: ", unlockItem);
}
Done DataManager::SaveGridDayLimitDataAsync(std::optional<CabinetGridDayLimit> dayLimit) {
    return store("SaveGridDayLimitDataAsync: ", dayLimit);
}
Done DataManager::SaveAchievementTypeAsync(std::optional<AchievementType> achievementType) {
    // `create_at` is the fixed column: updating an existing row keeps the time stored when it was
    // inserted.
    return store("SaveAchievementTypeAsync: ", achievementType, "create_at");
}

Done DataManager::ClearSignEventData() {
    return run("ClearSignEventData: ", "Sign event data cleared successfully", "DELETE FROM sign_event");
}
Done DataManager::ClearUnlockItemData() {
    return run("ClearUnlockItemData: ", "Unlock item data cleared successfully", "DELETE FROM unlock_item");
}
Done DataManager::ClearNpcAttachData() {
    return run("ClearNpcAttachData: ", "NpcAttachItem table data cleared successfully", "DELETE FROM npc_attach_item");
}

Done DataManager::InsertAchievementListAsync(std::optional<AchievementList> achievementList) {
    Waiting untilLogged;
    try {
        if (!achievementList) throw Error("there is no record to store");
        // The automatic key goes into this temporary record, so the caller doesn't learn it.
        auto task = connection().InsertAsync(std::make_shared<AchievementList>(*achievementList));
        co_await task;
    } catch (const std::exception& error) {
        logError("SaveAchievementListAsync: {0}", error.what());
    }
}

Done DataManager::CheckAchievementAsync(int id) {
    // An unknown id changes no row and still counts as success, since `run` ignores the number of
    // changed rows.
    return run("CheckAchievementAsync error: ", "CheckAchievementAsync successfully",
               "update achievement_list set is_check = true where id = ?;", {int64_t(id)});
}

// --- attached items: a list that drops its oldest entry when it is full

static const std::string dropOldest = R"(
    DELETE FROM npc_attach_item
    WHERE id = (
        SELECT MIN(id)
        FROM npc_attach_item
    );)";

Done DataManager::SaveNpcAttachItemDataAsync(std::optional<NpcAttachItem> npcAttachItem, int maxNum) {
    Waiting untilLogged;
    try {
        if (!npcAttachItem) throw Error("there is no record to store");
        // One transaction, otherwise quick successive calls could exceed the limit.
        std::function<int(Database&)> append = [item = int64_t(npcAttachItem->ItemId), maxNum](Database& database) {
            int added = 0;
            database.inTransaction([&] {
                try {
                    auto count = std::get<int64_t>(database.scalar("SELECT COUNT(*) FROM npc_attach_item"));
                    // Makes room before the insert. With `maxNum` 3 and 3 rows, one is deleted and
                    // the insert brings the count back to 3; with 2 rows nothing is deleted. At
                    // most one row goes for each call, so a list that is already too long doesn't
                    // shrink.
                    if (count >= maxNum) database.execute(dropOldest);
                } catch (const std::exception& error) { // one entry too many is better than a lost entry
                    logError("Check count error: {0}", error.what());
                }
                added = database.execute(R"(
                    insert into npc_attach_item (item_id)
                    values (?);)",
                                         {item});
            });
            return added;
        };
        auto task = connection().WorkAsync(append);
        co_await task;
    } catch (const std::exception& error) {
        logError("SaveNpcAttachItemDataAsync: {0}", error.what());
    }
}

Done DataManager::RemoveNpcAttachItemDataAsync(int item_id) {
    // An item can be attached several times, and the subquery picks a single row: removing 7 from
    // 7, 7, 9 leaves 7, 9. If the item is absent, the subquery yields null and nothing is deleted.
    // Both placeholders need the id, so it is passed twice. The empty info line means that success
    // isn't logged.
    return run("RemoveNpcAttachItemDataAsync: ", {}, R"(
        delete from npc_attach_item
        where item_id = ?
        and rowid = (
            select rowid from npc_attach_item
            where item_id = ?
            limit 1
        );)",
               {int64_t(item_id), int64_t(item_id)});
}

// In an empty table `MIN(id)` is null, which equals no id, so nothing is deleted.
Done DataManager::RemoveEarliestItem() { return run("RemoveEarliestItem: ", {}, dropOldest); }

DESCRIBE(DataManager, Component) {
    METHODS(InitDatabase, GetMainPlayerInfoAsync, SaveMainPlayerInfoAsync, CreateDefaultPlayerAsync,
            ClearMainPlayerData, AddReputationData, GetTaskStatisticDataAsync, GetSignEventDataAsync,
            GetUnlockItemDataAsync, GetGridDayLimitDataAsync, GetAchievementTypeAsync, GetAchievementListAsync,
            GetNpcAttachItemDataAsync, SaveTaskStatisticDataAsync, SaveSignEventDataAsync, SaveUnlockItemDataAsync,
            SaveGridDayLimitDataAsync, SaveAchievementTypeAsync, ClearSignEventData, ClearUnlockItemData,
            ClearNpcAttachData, InsertAchievementListAsync, CheckAchievementAsync, SaveNpcAttachItemDataAsync,
            RemoveNpcAttachItemDataAsync, RemoveEarliestItem);
}
