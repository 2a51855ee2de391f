/*
 * Turns database calls into operations for a worker thread and returns tasks that complete with
 * their answers. A manager, one for each world, opens the connection at first use and closes it
 * when the world quits, after the pending work has been dealt with.
 */
#include "game/save/awaitable_sql_conn.h"

#include "game/save/records.h"

using namespace engine;

Operation AwaitableSqlConn::makeOperation(OperationType type, std::string query, std::vector<SqlValue> args) {
    auto operation = std::make_shared<DatabaseOperation>();
    operation->Type = type;
    operation->Query = std::move(query);
    operation->Parameters = std::move(args);
    return operation;
}

Task<OperationAnswer> AwaitableSqlConn::issue(const Operation& operation) {
    thread.EnqueueOperation(operation);
    return operation->TaskCompletionSource.task();
}

Task<OperationAnswer> AwaitableSqlConn::issue(OperationType type, std::string query, std::vector<SqlValue> args) {
    return issue(makeOperation(type, std::move(query), std::move(args)));
}

Task<OperationAnswer> AwaitableSqlConn::issueRecord(OperationType type, const Class& recordClass,
                                                    std::shared_ptr<void> record) {
    Operation operation = makeOperation(type, {}, {});
    operation->Records.push_back({&recordClass, std::move(record)});
    return issue(operation);
}

// Copies nothing but automatic fields, so changes that the caller made to the record while the
// insert was running are kept.
void AwaitableSqlConn::copyAutomaticKey(const Class& type, void* from, void* to) {
    for (const Field* field : type.allFields())
        if (field->isAutomatic) field->write(to, field->read(from, nullptr));
}

Task<int> AwaitableSqlConn::ExecuteAsync(std::string query, std::vector<SqlValue> args) {
    auto answer = co_await issue(OperationType::Execute, std::move(query), std::move(args));
    co_return answer.count;
}

static PerWorld<std::shared_ptr<AwaitableSqlConnMgr>> holder;

AwaitableSqlConnMgr& AwaitableSqlConnMgr::instance() {
    if (!*holder) {
        holder = std::make_shared<AwaitableSqlConnMgr>();
        // Added together with the new manager, so `finish` is registered once for each manager.
        World::current().onQuitting.add([] { instance().finish(); });
    }
    return **holder;
}

AwaitableSqlConn& AwaitableSqlConnMgr::GetAsyncSqlConn() {
    if (!connection) {
        auto path = World::current().dataFolder / "game.db";
        connection = std::make_shared<AwaitableSqlConn>(path.string(), 6, fileSystem, dao::makeTables);
    }
    return *connection;
}

// The order matters: the connection must stay open until no `Waiting` object is left. Answers
// arrive on the main thread, which is busy here, so the loop has to run that thread's queue
// itself; otherwise the waiting coroutines would never resume and the count would never reach 0.
void AwaitableSqlConnMgr::finish() {
    if (connection) connection->Hurry();
    while (*waiting > 0) mainThread().drainWithin(std::chrono::milliseconds(5));
    Dispose();
}

void AwaitableSqlConnMgr::Dispose() {
    if (connection) connection->Dispose();
}
