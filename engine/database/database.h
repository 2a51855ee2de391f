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
    int code; // SQLite's own
    bool isDamage() const;
    bool isFull() const; // the disk, or what this user may have of it
    bool isLoss() const; // of the connection: another one may work
};

// One open SQLite file, and the mapper between its rows and described records. One thread at a time.
class Database {
public:
    static constexpr int readWrite = 2, create = 4;
    explicit Database(const std::filesystem::path& file, int flags = readWrite | create,
                      const char* fileSystem = nullptr);
    ~Database();
    Database(const Database&) = delete;
    void close();
    // Another program may hold the file. Asked again and again meanwhile; once it says no, the statement fails. At
    // first it is 2 s.
    void waitsWhile(std::function<bool()> goesOn);

    int execute(const std::string& statement, const std::vector<SqlValue>& values = {}); // rows changed
    SqlValue scalar(const std::string& query, const std::vector<SqlValue>& values = {}); // none without a row
    // One record per row, columns matched by name, whatever their case. `add` gives the place for the next record.
    void query(const Class& type, const std::string& query, const std::vector<SqlValue>& values,
               const std::function<void*()>& add);
    template <class T> std::vector<T> query(const std::string& text, const std::vector<SqlValue>& values = {}) {
        std::vector<T> rows;
        query(classOf<T>(), text, values, [&]() -> void* { return &rows.emplace_back(); });
        return rows;
    }

    int insert(const Class& type, void* record, bool orReplace = false); // writes an automatic key back
    int update(const Class& type, void* record);
    // Updates the row with its key, all but a column that `stays` as it is, or inserts it.
    int store(const Class& type, void* record, std::string_view stays = {});
    int remove(const Class& type, void* record);
    bool createTable(const Class& type); // false when it was there: missing columns are added, rows stay
    int64_t lastId() const;

    void checkSoundness(); // throws when the file is damaged

    // All or nothing.
    template <class Work> void together(Work&& work) {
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
    std::function<bool()> goesOn;
    std::unordered_map<std::string, sqlite3_stmt*> prepared; // the game uses a few dozen statements, again and again
};

}
