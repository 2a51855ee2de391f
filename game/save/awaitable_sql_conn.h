#pragma once

#include "engine/scene/world.h"
#include "game/save/database_thread.h"

enum class CreateTableResult { Created, Migrated };

// Asynchronous access to a database. Each call returns at once; its result or error arrives on the main thread.
// Operations run in the order of the calls, so a read sees all earlier writes.
class AwaitableSqlConn {
public:
    // `openFlags` are SQLite's; 6 opens the file for reading and writing, and creates it if necessary.
    explicit AwaitableSqlConn(const std::string& databasePath, int openFlags = 6, const char* fileSystem = nullptr,
                              DatabaseThread::Prepare prepare = {})
        : thread(databasePath, openFlags, fileSystem, std::move(prepare)) {
        thread.Start();
    }

    engine::Task<int> ExecuteAsync(std::string query, std::vector<engine::SqlValue> args = {});

    template <class T> engine::Task<T> ExecuteScalarAsync(std::string query, std::vector<engine::SqlValue> args = {}) {
        auto answer = co_await issue(OperationType::ExecuteScalar, std::move(query), std::move(args));
        if (auto* whole = std::get_if<int64_t>(&answer.value)) co_return engine::TypeOf<T>::from(engine::Value(*whole));
        if (auto* number = std::get_if<double>(&answer.value))
            co_return engine::TypeOf<T>::from(engine::Value(*number));
        if (auto* text = std::get_if<std::string>(&answer.value))
            co_return engine::TypeOf<T>::from(engine::Value(*text));
        co_return T{};
    }

    template <class T>
    engine::Task<std::vector<T>> QueryAsync(std::string query, std::vector<engine::SqlValue> args = {}) {
        Operation operation = makeOperation(OperationType::Query, std::move(query), std::move(args));
        operation->ResultType = &engine::classOf<T>();
        operation->NewList = [] {
            auto rows = std::make_shared<std::vector<T>>();
            std::function<void*()> add = [rows]() -> void* { return &rows->emplace_back(); };
            return std::pair<std::shared_ptr<void>, std::function<void*()>>(rows, add);
        };
        auto answer = co_await issue(operation);
        co_return std::move(*static_cast<std::vector<T>*>(answer.object.get()));
    }

    // Writes an automatic key into the record when the task completes.
    template <class T> engine::Task<int> InsertAsync(std::shared_ptr<T> record) {
        auto copy = std::make_shared<T>(*record);
        auto answer = co_await issueRecord(OperationType::Insert, engine::classOf<T>(), copy);
        copyAutomaticKey(engine::classOf<T>(), copy.get(), record.get());
        co_return answer.count;
    }

    template <class T> engine::Task<int> InsertAllAsync(std::vector<T> records) {
        Operation operation = makeOperation(OperationType::InsertAll, {}, {});
        for (T& one : records)
            operation->Records.push_back({&engine::classOf<T>(), std::make_shared<T>(std::move(one))});
        auto answer = co_await issue(operation);
        co_return answer.count;
    }

    template <class T> engine::Task<int> UpdateAsync(T record) {
        auto answer =
            co_await issueRecord(OperationType::Update, engine::classOf<T>(), std::make_shared<T>(std::move(record)));
        co_return answer.count;
    }

    template <class T> engine::Task<int> DeleteAsync(T record) {
        auto answer =
            co_await issueRecord(OperationType::Delete, engine::classOf<T>(), std::make_shared<T>(std::move(record)));
        co_return answer.count;
    }

    template <class T> engine::Task<CreateTableResult> CreateTableAsync() {
        Operation operation = makeOperation(OperationType::CreateTable, {}, {});
        operation->TemplateParame1Type = &engine::classOf<T>();
        auto answer = co_await issue(operation);
        co_return CreateTableResult(answer.count);
    }

    // Runs several statements on the worker, without other operations in between.
    template <class T> engine::Task<T> WorkAsync(std::function<T(engine::Database&)> steps) {
        Operation operation = makeOperation(OperationType::Work, {}, {});
        operation->Steps = [steps = std::move(steps)](engine::Database& database) -> std::shared_ptr<void> {
            return std::make_shared<T>(steps(database));
        };
        auto answer = co_await issue(operation);
        co_return std::move(*static_cast<T*>(answer.object.get()));
    }

    const std::string& DatabasePath() const { return thread.DatabasePath; }
    bool IsOpen() const { return thread.IsOpen(); }
    void Dispose() { thread.Dispose(); }
    void Hurry() { thread.Hurry(); }

private:
    static void copyAutomaticKey(const engine::Class& type, void* from, void* to);
    static Operation makeOperation(OperationType type, std::string query, std::vector<engine::SqlValue> args);
    engine::Task<OperationAnswer> issue(const Operation& operation);
    engine::Task<OperationAnswer> issue(OperationType type, std::string query, std::vector<engine::SqlValue> args);
    engine::Task<OperationAnswer> issueRecord(OperationType type, const engine::Class& recordClass,
                                              std::shared_ptr<void> record);

    DatabaseThread thread;
};

// Owns the connection to the player's save file. Opens it at first use, and closes it after the game's last save.
class AwaitableSqlConnMgr {
public:
    static AwaitableSqlConnMgr& instance();
    AwaitableSqlConn& GetAsyncSqlConn(); // never waits for the disk or for other programs
    void Dispose();

    // Create an instance while waiting for the database. It delays the game's end until the result is used or the
    // failure is logged.
    class Waiting {
    public:
        Waiting() { ++*count; }
        ~Waiting() { --*count; }
        Waiting(const Waiting&) = delete;

    private:
        std::shared_ptr<int> count = instance().waiting;
    };

    static inline const char* fileSystem = nullptr; // name of the SQLite VFS; null: the default one

private:
    void finish();
    std::shared_ptr<AwaitableSqlConn> connection;
    std::shared_ptr<int> waiting = std::make_shared<int>(0);
};
