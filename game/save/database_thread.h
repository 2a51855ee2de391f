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

// A copy of a record for the worker, with its class.
struct StoredRecord {
    const engine::Class* type = nullptr;
    std::shared_ptr<void> record;
};
// The result of an operation. Its type determines which member is set.
struct OperationAnswer {
    int count = 0;
    engine::SqlValue value;
    std::shared_ptr<void> object; // the list of records that a query returns, or the result of `Steps`
};

// An operation for the database thread. Its task completes exactly once.
struct DatabaseOperation {
    std::string Id; // a GUID that identifies the operation in events
    OperationType Type = OperationType::Execute;
    std::string Query;
    std::vector<engine::SqlValue> Parameters;
    std::vector<StoredRecord> Records;
    const engine::Class* ResultType = nullptr; // class of the records that a query returns
    // Creates the list for the rows, and the function that appends a record to it.
    std::function<std::pair<std::shared_ptr<void>, std::function<void*()>>()> NewList;
    const engine::Class* TemplateParame1Type = nullptr;            // class of the table to create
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
    ::Operation Operation; // null if the failure doesn't belong to an operation
    int64_t Timestamp = engine::unixTime();
};
struct DatabaseOperationCompletedEventArgs {
    ::Operation Operation;
    bool Success;
    std::exception_ptr Exception;
    std::chrono::nanoseconds Duration;
    int64_t Timestamp = engine::unixTime();
};

// Owns a database and the only thread that uses it. Operations run one at a time, in the order of the queue.
//
// If the file can't be opened or the connection is lost, the current operation fails, and the next one reopens it.
class DatabaseThread {
public:
    using Prepare = std::function<void(engine::Database&)>; // runs before each operation until it succeeds
    explicit DatabaseThread(const std::string& path, int openFlags, const char* fileSystem = nullptr,
                            Prepare prepare = {});
    ~DatabaseThread() { Dispose(); }

    void Start(); // call it once
    void EnqueueOperation(const Operation& operation);
    void Stop();  // ends the thread after all queued operations
    void Abort(); // ends the thread after the current operation; the others fail
    bool WaitForCompletion(int timeoutMs);
    void Dispose();
    void Hurry(); // for the game's end: from now on, waits at most 3 seconds for a locked file

    bool IsRunning() const { return State() == DatabaseThreadState::Running; }
    bool IsStopped() const {
        return State() == DatabaseThreadState::Stopped || State() == DatabaseThreadState::Aborted;
    }
    bool IsOpen() const { return isOpen && IsRunning(); }
    int PendingOperationsCount() const;
    DatabaseThreadState State() const;
    const std::string DatabasePath;

    // Called on the thread that causes the event. Set these before `Start`.
    engine::Callback<void(DatabaseThread&, const DatabaseThreadStateChangedEventArgs&)> StateChanged;
    engine::Callback<void(DatabaseThread&, const DatabaseThreadExceptionEventArgs&)> ExceptionOccurred;
    engine::Callback<void(DatabaseThread&, const DatabaseOperationCompletedEventArgs&)> OperationCompleted;

private:
    void ProcessOperations();
    void ProcessOperation(const Operation& operation);
    OperationAnswer ExecuteOperation(DatabaseOperation& operation);
    engine::Database& connection(); // for the worker only
    std::unique_ptr<engine::Database> open(const std::string& path);
    std::unique_ptr<engine::Database> openOrRecover();
    void closeConnection();
    void SetState(DatabaseThreadState state);
    void notifyStateChange(DatabaseThreadState old, DatabaseThreadState state);
    void report(std::exception_ptr failure, const Operation& operation);
    static std::exception_ptr notRunning(DatabaseThreadState state);

    const int openFlags;
    const char* const fileSystem;
    const Prepare prepare;
    std::unique_ptr<engine::Database> opened;
    bool isPrepared = false;
    std::atomic<bool> isOpen = false;
    using Clock = std::chrono::steady_clock;
    Clock::time_point operationStart;
    std::atomic<Clock::time_point> deadline = Clock::time_point::max(); // for waiting for a locked file
    std::thread worker;
    mutable std::mutex stateLock; // guards all members below
    std::condition_variable queueChanged, ended;
    std::deque<Operation> queue;
    DatabaseThreadState currentState = DatabaseThreadState::NotStarted;
    bool stopAsked = false, hasEnded = true;
};
