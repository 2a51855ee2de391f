#pragma once

#include "engine/core/event.h"
#include "engine/core/task.h"
#include "engine/database/database.h"

#include <deque>

enum class OperationType {
    Execute,
    ExecuteScalar,
    Query,
    Insert,
    InsertOrReplace,
    InsertAll,
    Update,
    Delete,
    CreateTable,
    Work
};
enum class DatabaseThreadState { NotStarted, Starting, Running, Stopping, Stopped, Aborted, Error };

// A record on its way to the worker: its own copy, with the class that describes it.
struct StoredRecord {
    const engine::Class* type = nullptr;
    std::shared_ptr<void> record;
};
// What an operation gives: a number, a value, or a list of records behind a pointer.
struct OperationAnswer {
    int count = 0;
    engine::SqlValue value;
    std::shared_ptr<void> records;
};

// One piece of work for the database. It is answered exactly once.
struct DatabaseOperation {
    std::string Id; // a GUID, for those who follow the events
    OperationType Type = OperationType::Execute;
    std::string Query;
    std::vector<engine::SqlValue> Parameters;
    std::vector<StoredRecord> Records;
    const engine::Class* ResultType = nullptr; // of the records that a query gives
    // Makes the list for the rows, and the function that adds one to it.
    std::function<std::pair<std::shared_ptr<void>, std::function<void*()>>()> NewList;
    const engine::Class* TemplateParame1Type = nullptr;            // whose table is created
    std::function<std::shared_ptr<void>(engine::Database&)> Steps; // several statements that belong together
    engine::Task<OperationAnswer>::Source TaskCompletionSource;

    DatabaseOperation();
};
using Operation = std::shared_ptr<DatabaseOperation>;

class DatabaseThread;
struct DatabaseThreadStateChangedEventArgs {
    DatabaseThreadState OldState, NewState;
    int64_t Timestamp = engine::unixTime();
};
struct DatabaseThreadExceptionEventArgs {
    std::exception_ptr Exception;
    ::Operation Operation; // none when the failure belongs to no single one
    int64_t Timestamp = engine::unixTime();
};
struct DatabaseOperationCompletedEventArgs {
    ::Operation Operation;
    bool Success;
    std::exception_ptr Exception;
    std::chrono::nanoseconds Duration;
    int64_t Timestamp = engine::unixTime();
};

// Owns one database and the one thread that touches it. Operations run one at a time, in the order in which they came.
//
// A file that cannot be opened or made ready, or a connection that has gone bad, costs the present operation: the next
// one tries anew.
class DatabaseThread {
public:
    using Prepare = std::function<void(engine::Database&)>; // runs ahead of all operations, until it has succeeded
    explicit DatabaseThread(const std::string& path, int openFlags, const char* fileSystem = nullptr,
                            Prepare prepare = {});
    ~DatabaseThread() { Dispose(); }

    void Start(); // once
    void EnqueueOperation(const Operation& operation);
    void Stop();  // after all that is queued
    void Abort(); // after the running one; the rest fails
    bool WaitForCompletion(int timeoutMs);
    void Dispose();
    void Hurry(); // the game ends: from now on nobody waits long for another program that holds the file

    bool IsRunning() const { return State() == DatabaseThreadState::Running; }
    bool IsStopped() const {
        return State() == DatabaseThreadState::Stopped || State() == DatabaseThreadState::Aborted;
    }
    bool IsOpen() const { return isOpen && IsRunning(); }
    int PendingOperationsCount() const;
    DatabaseThreadState State() const;
    const std::string DatabasePath;

    // Raised on the thread that causes them; attach before `Start`.
    engine::Callback<void(DatabaseThread&, const DatabaseThreadStateChangedEventArgs&)> StateChanged;
    engine::Callback<void(DatabaseThread&, const DatabaseThreadExceptionEventArgs&)> ExceptionOccurred;
    engine::Callback<void(DatabaseThread&, const DatabaseOperationCompletedEventArgs&)> OperationCompleted;

private:
    void ProcessOperations();
    void ProcessOperation(const Operation& operation);
    OperationAnswer ExecuteOperation(DatabaseOperation& operation);
    engine::Database& connection(); // the worker's
    std::unique_ptr<engine::Database> open(const std::string& path);
    std::unique_ptr<engine::Database> openSound();
    void closeConnection();
    void SetState(DatabaseThreadState state);
    void tell(DatabaseThreadState old, DatabaseThreadState state);
    void report(std::exception_ptr failure, const Operation& operation);
    static std::exception_ptr notRunning(DatabaseThreadState state);

    const int openFlags;
    const char* const fileSystem;
    const Prepare prepare;
    std::unique_ptr<engine::Database> _connection;
    bool isPrepared = false;
    std::atomic<bool> isOpen = false;
    using Clock = std::chrono::steady_clock;
    Clock::time_point begun; // of the present operation
    std::atomic<Clock::time_point> latest = Clock::time_point::max();
    mutable std::mutex _stateLock; // guards all below
    std::condition_variable _signal, ended;
    std::deque<Operation> _operationQueue;
    DatabaseThreadState _state = DatabaseThreadState::NotStarted;
    bool stopAsked = false, hasEnded = true;
    std::thread _workerThread;
};
