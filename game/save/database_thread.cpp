/*
 * Queues operations from other threads and runs them one by one on a single worker thread.
 * `EnqueueOperation` either queues an operation or fails its task at once; `ProcessOperations`
 * takes the queue from the front, and `ProcessOperation` runs each one, answers its task and
 * raises the events. The first operation opens the file through `connection`, and a lost
 * connection is dropped so that the next operation opens it again. `stateLock` guards the queue,
 * the state and the stop flags, and is released before listeners or tasks are called. The
 * connection belongs to the worker until `Dispose` has joined it.
 */
#include "game/save/database_thread.h"

#include "engine/reflect/names.h"

#include <unistd.h>

using namespace engine;

DESCRIBE_ENUM(OperationType, Execute, ExecuteScalar, Query, Insert, InsertOrReplace, InsertAll, Update, Delete,
              CreateTable, Work);
DESCRIBE_ENUM(DatabaseThreadState, NotStarted, Starting, Running, Stopping, Stopped, Aborted, Error);

// Seeds a generator for each id: the atomic counter differs on each call, and as the multiplier is
// odd, the products differ too, so threads that call this together get different seeds. The fixed
// bits give the layout of a version 4 GUID: `0x4000 | 0xabc` is `4abc`, and the fourth group lies
// between `8000` and `bfff`.
static std::string newGuid() {
    static std::atomic<uint64_t> last;
    static const uint64_t session = std::chrono::steady_clock::now().time_since_epoch().count();
    Random random(session ^ (++last * 0x9e3779b97f4a7c15ull));
    return format("{0:x8}-{1:x4}-{2:x4}-{3:x4}-{4:x8}{5:x4}", random.bits(), random.bits() & 0xffff,
                  0x4000 | (random.bits() & 0xfff), 0x8000 | (random.bits() & 0x3fff), random.bits(),
                  random.bits() & 0xffff);
}

DatabaseOperation::DatabaseOperation() : Id(newGuid()) {}

DatabaseThread::DatabaseThread(const std::string& path, int openFlags, const char* fileSystem, Prepare prepare)
    : DatabasePath(path), openFlags(openFlags), fileSystem(fileSystem), prepare(std::move(prepare)) {}

// While another program locks the file, operations wait on the worker, so that nothing is lost.
std::unique_ptr<Database> DatabaseThread::open(const std::string& path) {
    static constexpr std::chrono::seconds lockTimeout(60);
    std::error_code none;
    // Create the folder again, because an earlier attempt may have failed on a full disk.
    std::filesystem::create_directories(std::filesystem::path(path).parent_path(), none);
    auto database = std::make_unique<Database>(path, openFlags, fileSystem);
    // The wait goes on while this returns true. It ends 60 seconds after the operation began, or
    // at `deadline` if that is earlier: if an operation began at second 100 and `Hurry` is called
    // at 110, it gives up at 113 instead of 160. `operationStart` needs no lock, because only the
    // worker uses it.
    database->setBusyHandler([this] { return Clock::now() < std::min(operationStart + lockTimeout, deadline.load()); });
    return database;
}

// Sets one fixed point in time, not three seconds for each operation: once it has passed, a locked
// file is no longer waited for at all. It is atomic because the worker reads it while another
// thread calls this.
void DatabaseThread::Hurry() { deadline = Clock::now() + std::chrono::seconds(3); }

static bool isFull(const std::exception& failure) {
    auto* known = dynamic_cast<const DatabaseError*>(&failure);
    return known && known->isFull();
}

// Copies the readable rows of each table to a fresh database, so that one damaged part doesn't cost all progress.
static void salvage(Database& fresh, const std::string& damaged) {
    fresh.execute("pragma writable_schema = on"); // otherwise a truncated file can't be read at all
    fresh.execute("attach database ? as damaged", {damaged});
    fresh.execute("pragma main.synchronous = off"); // otherwise each row would wait for the disk
    // Reads the table list entry by entry. This query is outside the `try`, so an unreadable list
    // ends the copying, while a failure inside one table only ends that table.
    for (int64_t i = 0;; ++i) {
        SqlValue found = fresh.scalar(
            "select name from damaged.sqlite_master where type = 'table' and name not like 'sqlite_%' limit 1 offset ?",
            {i});
        auto* name = std::get_if<std::string>(&found);
        if (!name) break;
        try {
            // A quote within a name is doubled, so that `a"b` becomes `"a""b"` and stays one
            // identifier.
            std::string table = "\"" + replaceAll(*name, "\"", "\"\"") + "\"",
                        from = " from damaged." + table + " where rowid ";
            fresh.execute(
                std::get<std::string>(fresh.scalar("select sql from damaged.sqlite_master where name = ?", {*name})));
            // Steps through the rows by rowid: with rows 1, 2 and 5 it finds 1, 2, 5 and then
            // null, which ends the loop. Each row is inserted by its own statement, so the rows
            // before a damaged place stay in the copy.
            for (SqlValue row = INT64_MIN;;) {
                row = fresh.scalar("select min(rowid)" + from + "> ?", {row});
                if (std::holds_alternative<std::nullptr_t>(row)) break;
                fresh.execute("insert into main." + table + " select *" + from + "= ?", {row});
            }
        } catch (const std::exception& failure) {
            // A full disk concerns the whole copy, not this table; the caller has to know, so that
            // it keeps the old file in place.
            if (isFull(failure)) throw;
            logWarning("{0} is incomplete: {1}", *name, failure.what());
        }
    }
    // The copy has to be on the disk before `openOrRecover` moves the old file away, so this comes
    // before the write below.
    fresh.execute("pragma main.synchronous = full");
    fresh.execute("pragma main.user_version = 0"); // any write statement flushes the whole file to the disk
}

// True if the player can't write to the file but can replace it, for example after the game was run as root.
static bool isForeign(const std::string& path) {
    // `errno` is only meaningful after the first call has failed, so the order of the tests
    // matters. A missing file gives `ENOENT` and doesn't count as foreign. The folder must be
    // writable, because the file is replaced by renaming.
    return euidaccess(path.c_str(), R_OK | W_OK) != 0 && errno == EACCES &&
           euidaccess(std::filesystem::path(path).parent_path().c_str(), W_OK) == 0;
}

// Opens the file. If it is damaged or belongs to another user, it is renamed, and a new file with its readable content
// takes its place. This is logged, and only happens if the disk has room for the new file.
std::unique_ptr<Database> DatabaseThread::openOrRecover() {
    bool foreign = isForeign(DatabasePath);
    std::string trouble = "belongs to another user";
    try {
        if (!foreign) {
            auto database = open(DatabasePath);
            database->checkIntegrity();
            return database;
        }
    } catch (const DatabaseError& failure) {
        // Other errors, such as a file that stays locked, go to the caller and leave the file as
        // it is. The connection from the `try` is already closed here.
        if (!failure.isDamage()) throw;
        trouble = format("is damaged ({0})", failure.what());
    }
    std::string fresh = DatabasePath + ".new";
    // An interrupted attempt may have left this file, and the copy must begin empty.
    std::filesystem::remove(fresh);
    auto database = open(fresh);
    try {
        salvage(*database, DatabasePath);
    } catch (const std::exception& failure) {
        // On a full disk the partial copy is deleted and the old file stays in use. After any
        // other failure the recovery goes on with the rows copied so far, possibly none.
        if (isFull(failure)) {
            std::filesystem::remove(fresh);
            throw;
        }
        logError("copying the damaged progress: {0}", failure.what());
    }
    // Must be closed before the renaming, because SQLite looks for the journal under the name the
    // file was opened with.
    database.reset();
    std::string aside = DatabasePath + (foreign ? ".foreign-" : ".damaged-") + timeText(unixTime(), "yyyyMMdd_HHmmss");
    // The journals move along under matching names. If one stayed behind, SQLite could apply it to
    // the new file, and the file kept aside would lack its last changes.
    for (const char* part : {"", "-journal", "-wal"})
        if (std::filesystem::exists(DatabasePath + part)) std::filesystem::rename(DatabasePath + part, aside + part);
    std::filesystem::rename(fresh, DatabasePath);
    logError("The saved progress {0}. It is kept as {1}, and a new file begins with what can still be read.", trouble,
             std::filesystem::path(aside).filename().string());
    return open(DatabasePath);
}

// If opening throws, `opened` stays null: only the current operation fails, and the next one tries
// again.
Database& DatabaseThread::connection() {
    if (!opened) {
        opened = openOrRecover();
        isPrepared = false;
        isOpen = true;
    }
    if (!isPrepared && prepare) {
        try {
            prepare(*opened);
        } catch (const std::exception& failure) { // existing tables can still be used
            logError("the tables of {0} could not be created or updated: {1}",
                     std::filesystem::path(DatabasePath).filename().string(), failure.what());
            // Returns with `isPrepared` still false, so `prepare` runs again before the next
            // operation.
            return *opened;
        }
    }
    isPrepared = true;
    return *opened;
}

void DatabaseThread::closeConnection() {
    // Cleared first, so that other threads don't see `IsOpen` as true while the connection is
    // being destroyed.
    isOpen = false;
    opened.reset();
}

DatabaseThreadState DatabaseThread::State() const {
    std::lock_guard lock(stateLock);
    return currentState;
}

int DatabaseThread::PendingOperationsCount() const {
    std::lock_guard lock(stateLock);
    return int(queue.size());
}

void DatabaseThread::SetState(DatabaseThreadState state) {
    DatabaseThreadState old;
    {
        std::lock_guard lock(stateLock);
        old = std::exchange(currentState, state);
    }
    // Outside the lock, because a listener may call `State` or `EnqueueOperation`, which lock the
    // same mutex.
    notifyStateChange(old, state);
}

// A failure of the listener is only logged.
void DatabaseThread::notifyStateChange(DatabaseThreadState old, DatabaseThreadState state) {
    guarded("a change of the database's state", [&] { StateChanged(*this, {old, state}); });
}

void DatabaseThread::Start() {
    {
        std::lock_guard lock(stateLock);
        if (currentState != DatabaseThreadState::NotStarted)
            throw Error("Cannot start thread in state: {0}", nameOf(currentState));
        currentState = DatabaseThreadState::Starting;
        // It is true until now, so that `Dispose` doesn't wait for a thread that never started.
        hasEnded = false;
    }
    notifyStateChange(DatabaseThreadState::NotStarted, DatabaseThreadState::Starting);
    worker = std::thread([this] {
        nameThisThread("DatabaseWorkerThread");
        ProcessOperations();
        std::lock_guard lock(stateLock);
        hasEnded = true;
        ended.notify_all();
    });
}

std::exception_ptr DatabaseThread::notRunning(DatabaseThreadState state) {
    return std::make_exception_ptr(Error("Database thread is not running (state: {0})", nameOf(state)));
}

void DatabaseThread::EnqueueOperation(const Operation& operation) {
    DatabaseThreadState state;
    {
        std::lock_guard lock(stateLock);
        state = currentState;
        // Checked under the same lock as the worker's last look at the queue, so no operation can
        // slip in after the worker has left its loop.
        if (!stopAsked && (state == DatabaseThreadState::Running || state == DatabaseThreadState::Starting)) {
            queue.push_back(operation);
            queueChanged.notify_all();
            return;
        }
    }
    operation->TaskCompletionSource.fail(notRunning(state));
}

void DatabaseThread::Stop() {
    {
        std::lock_guard lock(stateLock);
        if (currentState == DatabaseThreadState::Starting) stopAsked = true; // the worker checks it when it begins
        // A stop during `Starting` only leaves the flag: the worker still becomes `Running`,
        // empties the queue and ends, without passing through `Stopping`. In the other states the
        // call does nothing.
        if (currentState != DatabaseThreadState::Running) return;
        currentState = DatabaseThreadState::Stopping;
        stopAsked = true;
    }
    notifyStateChange(DatabaseThreadState::Running, DatabaseThreadState::Stopping);
    queueChanged.notify_all();
}

// Doesn't interrupt a running operation; the worker sees the state when it next looks at the
// queue. Called before `Start`, it makes `Start` throw.
void DatabaseThread::Abort() {
    SetState(DatabaseThreadState::Aborted);
    queueChanged.notify_all();
}

bool DatabaseThread::WaitForCompletion(int timeoutMs) {
    std::unique_lock lock(stateLock);
    return ended.wait_for(lock, std::chrono::milliseconds(timeoutMs), [this] { return hasEnded; });
}

// Has no upper time limit, because queued operations are still carried out. Must not be called on
// the worker, for example by a listener, as it would wait for itself. A second call finds nothing
// left to join or close.
void DatabaseThread::Dispose() {
    Stop();
    if (!WaitForCompletion(5000)) { // the worker still uses the connection
        logWarning("The database is still busy; the game waits until all is saved.");
        while (!WaitForCompletion(1000)) {}
    }
    if (worker.joinable()) worker.join();
    closeConnection();
}

// --- the worker

void DatabaseThread::report(std::exception_ptr failure, const Operation& operation) {
    ExceptionOccurred(*this, {failure, operation});
}

void DatabaseThread::ProcessOperations() {
    bool begins;
    {
        std::lock_guard lock(stateLock);
        begins = currentState == DatabaseThreadState::Starting; // false if `Abort` was called before the thread began
        if (begins) currentState = DatabaseThreadState::Running;
    }
    if (begins) notifyStateChange(DatabaseThreadState::Starting, DatabaseThreadState::Running);
    for (;;) {
        Operation next;
        {
            std::unique_lock lock(stateLock);
            queueChanged.wait(
                lock, [this] { return !queue.empty() || stopAsked || currentState == DatabaseThreadState::Aborted; });
            // After `Stop` the loop goes on until the queue is empty; after `Abort` it ends at
            // once and leaves the rest to be failed below.
            if (currentState == DatabaseThreadState::Aborted || queue.empty()) break;
            next = std::move(queue.front());
            queue.pop_front();
        }
        try {
            ProcessOperation(next);
        } catch (...) { // thrown by a listener
            std::string text = message(std::current_exception());
            logError("Error in database thread: {0}", text);
            // Reporting calls a listener again, which may throw too; that must not end the worker.
            guarded("reporting it", [&] { report(std::current_exception(), nullptr); });
        }
    }
    std::deque<Operation> left;
    DatabaseThreadState state;
    {
        std::lock_guard lock(stateLock);
        left.swap(queue);
        state = currentState;
    }
    for (auto& operation : left) operation->TaskCompletionSource.fail(notRunning(state));
    if (state != DatabaseThreadState::Aborted) SetState(DatabaseThreadState::Stopped);
}

void DatabaseThread::ProcessOperation(const Operation& operation) {
    operationStart = Clock::now();
    std::exception_ptr failure;
    try {
        OperationAnswer answer = ExecuteOperation(*operation);
        operation->TaskCompletionSource.succeed(std::move(answer));
    } catch (...) {
        failure = std::current_exception();
        // Throws the exception again just to learn its type. Only a lost connection is closed;
        // after other errors it stays in use.
        try {
            throw;
        } catch (const DatabaseError& error) {
            if (error.isLoss()) closeConnection();
        } catch (...) {}
        operation->TaskCompletionSource.fail(failure);
        report(failure, operation);
    }
    if (OperationCompleted) OperationCompleted(*this, {operation, !failure, failure, Clock::now() - operationStart});
}

OperationAnswer DatabaseThread::ExecuteOperation(DatabaseOperation& o) {
    Database& database = connection();
    auto record = [&]() -> StoredRecord& {
        if (o.Records.empty() || !o.Records[0].record) throw Error("there is no record to store");
        return o.Records[0];
    };
    OperationAnswer answer;
    switch (o.Type) {
    case OperationType::Execute: answer.count = database.execute(o.Query, o.Parameters); break;
    case OperationType::ExecuteScalar: answer.value = database.scalar(o.Query, o.Parameters); break;
    case OperationType::Query: {
        auto [records, add] = o.NewList();
        database.query(*o.ResultType, o.Query, o.Parameters, add);
        answer.object = records;
        break;
    }
    case OperationType::Insert: answer.count = database.insert(*record().type, record().record.get()); break;
    case OperationType::InsertOrReplace:
        answer.count = database.insert(*record().type, record().record.get(), true);
        break;
    case OperationType::InsertAll:
        // The count adds up over the records, and an empty list gives 0.
        database.inTransaction([&] {
            for (auto& one : o.Records) answer.count += database.insert(*one.type, one.record.get());
        });
        break;
    case OperationType::Update: answer.count = database.update(*record().type, record().record.get()); break;
    case OperationType::Delete: answer.count = database.remove(*record().type, record().record.get()); break;
    case OperationType::CreateTable:
        // A class takes precedence over a query. The count is 0 if `createTable` returns true, and
        // 1 if it returns false.
        if (o.TemplateParame1Type) answer.count = database.createTable(*o.TemplateParame1Type) ? 0 : 1;
        else if (!o.Query.empty()) answer.count = database.execute(o.Query, o.Parameters);
        else throw Error("CreateTable operation requires either a TemplateParame1Type or a query");
        break;
    case OperationType::Work: answer.object = o.Steps(database); break;
    default: throw Error("Operation type {0} is not supported", int(o.Type));
    }
    return answer;
}
