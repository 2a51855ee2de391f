/*
 * Runs a list of SQL statements in order on one database in memory and compares the row count that
 * each returns.
 */
#include "engine/database/database.h"

#include <gtest/gtest.h>

using namespace engine;

TEST(Database, CountsOnlyTheRowsThatAStatementChanges) {
    Database database(":memory:");
    struct Case {
        std::string statement;
        int rows;
    };
    // The order matters: a create follows an insert of 2 rows and the select follows an update of
    // 1, so a count carried over would show.
    for (auto& [statement, rows] : {Case{"create table pens (id integer primary key, ink)", 0},
                                    {"insert into pens values (1, 2), (2, 3)", 2},
                                    {"create table caps (id integer)", 0},
                                    {"update pens set ink = 5 where id = 2", 1},
                                    {"select * from pens", 0},
                                    {"drop table caps", 0},
                                    {"delete from pens", 2},
                                    {"delete from pens", 0}})
        EXPECT_EQ(database.execute(statement), rows) << statement;
}
