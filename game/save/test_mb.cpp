/*
 * Creates a table, inserts one row and reads all rows back, logging the results. Each step is
 * awaited before the next begins, because the insert needs the table and the query should find the
 * new row.
 */
#include "game/save/awaitable_sql_conn.h"

using namespace engine;

namespace {
struct Player {
    int Id = 0;
    std::string Name;
};
}

// Tests `AwaitableSqlConn` with the player's save file. Each start adds a row to the separate table "Player".
class TestMB : public Component {
public:
    void onStart() override { TestAwaitableSqlComponent(); }

    Task<void> TestAwaitableSqlComponent() {
        // Lives in the coroutine's frame, so it lasts across each `co_await` until the last row is
        // logged.
        AwaitableSqlConnMgr::Waiting untilLogged;
        logInfo("AwaitableSqlConnMgr");
        AwaitableSqlConn& connection = AwaitableSqlConnMgr::instance().GetAsyncSqlConn();
        auto created = connection.CreateTableAsync<Player>();
        co_await created;
        // Shared, because the operation uses the record while this method still needs it to log
        // the `Id` afterwards.
        auto player = std::make_shared<Player>();
        player->Name = "Test Player";
        auto inserted = connection.InsertAsync(player);
        int added = co_await inserted;
        logInfo("Inserted {0} player(s) with ID: {1}", added, player->Id);
        auto query = connection.QueryAsync<Player>("SELECT * FROM Player");
        auto players = co_await query;
        logInfo("Retrieved {0} player(s) from the database.", players.size());
        for (auto& one : players) logInfo("Player ID hh: {0}, Name: {1}", one.Id, one.Name);
    }
};

DESCRIBE(Player, Record) {
    Field& id = field<&Self::Id>("Id");
    id.isKey = id.isAutomatic = true;
    FIELDS(Name);
}

DESCRIBE(TestMB, Component) {}
