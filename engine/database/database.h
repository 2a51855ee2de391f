#pragma once

#include "engine/reflect/describe.h"

#include <filesystem>
#include <variant>

struct sqlite3;
struct sqlite3_stmt;

namespace engine {

using SqlValue = std::variant<std::nullptr_t, int64_t, double, std::string>;

class DatabaseError : public Error {
public:
    explicit DatabaseError(int code, std::string_view message) : Error("{0}", message), code(code) {}
    int code; // SQLite's result code
    bool isDamage() const;
    bool isFull() const; // the disk or the user's quota is full
    bool isLoss() const; // the connection is lost, but a new one may work
};

// An open SQLite file that maps its rows to described records. Only one thread may use it at a time.
class Database {
public:
    static constexpr int readWrite = 2, create = 4;
    explicit Database(const std::filesystem::path& file, int flags = readWrite | create,
                      const char* fileSystem = nullptr);
    ~Database();
    Database(const Database&) = delete;
    void close();
    // While another program locks the file, statements wait as long as `keepsWaiting` returns true, and then fail. By
    // default they wait for 2 seconds.
    void setBusyHandler(std::function<bool()> keepsWaiting);

    // Returns the number of changed rows.
    int execute(const std::string& statement, const std::vector<SqlValue>& values = {});
    SqlValue scalar(const std::string& query, const std::vector<SqlValue>& values = {}); // null without a row
    // Reads each row into a record. Columns are matched to fields by name, ignoring case. `add` returns the address of
    // the next record.
    void query(const Class& type, const std::string& query, const std::vector<SqlValue>& values,
               const std::function<void*()>& add);
    template <class T> std::vector<T> query(const std::string& text, const std::vector<SqlValue>& values = {}) {
        std::vector<T> rows;
        query(classOf<T>(), text, values, [&]() -> void* { return &rows.emplace_back(); });
        return rows;
    }

    int insert(const Class& type, void* record, bool orReplace = false); // sets an automatic key, unless `orReplace`
    int update(const Class& type, void* record);
    // Inserts the record or updates the row that has its key. An update doesn't change the column `keptColumn`.
    int store(const Class& type, void* record, std::string_view keptColumn = {});
    int remove(const Class& type, void* record);
    bool createTable(const Class& type); // false if it exists; missing columns are added
    int64_t lastId() const;

    void checkIntegrity(); // throws when the file is damaged

    // Runs the work in a transaction, which is rolled back if an exception is thrown.
    template <class Work> void inTransaction(Work&& work) {
        execute("begin immediate");
        try {
            work();
            execute("commit");
        } catch (...) {
            rollBack();
            throw;
        }
    }

private:
    class Statement;
    Statement prepare(const std::string& text, const std::vector<SqlValue>& values);
    void rollBack();
    [[noreturn]] void fail() const;

    sqlite3* connection = nullptr;
    std::function<bool()> keepsWaiting;
    std::unordered_map<std::string, sqlite3_stmt*> prepared; // kept, because the game repeats a few dozen statements
};

}
