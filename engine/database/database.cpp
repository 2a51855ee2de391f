/*
 * Runs SQL on one SQLite connection and maps records to table rows by the field descriptions of a
 * `Class`. `prepare` compiles a text once, keeps the result in `prepared`, and binds the values;
 * the `Statement` that it returns steps through the rows and resets the shared statement when it
 * goes out of scope. The methods that change rows build their text from the fields and pass it to
 * `execute`, while `query` fills records from columns. Errors from SQLite become a
 * `DatabaseError`, whose code tells damage, a full disk and other losses apart.
 */
#include "engine/database/database.h"

#include <sqlite3.h>

#include <thread>

namespace engine {

// The low byte of an extended code is the primary one. SQLITE_CORRUPT_INDEX, for example, is 779,
// and 779 & 0xff gives 11, which is SQLITE_CORRUPT.
bool DatabaseError::isDamage() const { return (code & 0xff) == SQLITE_CORRUPT || (code & 0xff) == SQLITE_NOTADB; }
// SQLITE_IOERR_WRITE is itself an extended code, so the comparison needs the unmasked value.
// `isLoss` is also true for it; callers that treat a full disk differently must ask `isFull`
// first.
bool DatabaseError::isFull() const { return code == SQLITE_FULL || code == SQLITE_IOERR_WRITE; }

bool DatabaseError::isLoss() const {
    int kind = code & 0xff;
    return isDamage() || kind == SQLITE_IOERR || kind == SQLITE_CANTOPEN || kind == SQLITE_READONLY;
}

Database::Database(const std::filesystem::path& file, int flags, const char* fileSystem) {
    int result = sqlite3_open_v2(file.c_str(), &connection, flags, fileSystem);
    if (result != SQLITE_OK) {
        // SQLite usually returns a connection even if opening fails. It owns the message, so the
        // text is copied before the connection is closed.
        std::string why = connection ? sqlite3_errmsg(connection) : "out of memory";
        sqlite3_close(std::exchange(connection, nullptr));
        throw DatabaseError(result, why);
    }
    sqlite3_extended_result_codes(connection, 1);
    sqlite3_busy_timeout(connection, 2000);
}
Database::~Database() { close(); }
void Database::setBusyHandler(std::function<bool()> handler) {
    // This replaces the timeout set by the constructor, because a connection has just one busy
    // handler. SQLite keeps the pointer to this object, which therefore must stay at its address.
    // When the handler returns false, the waiting statement fails with SQLITE_BUSY.
    keepsWaiting = std::move(handler);
    sqlite3_busy_handler(
        connection,
        [](void* self, int) {
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            return int(static_cast<Database*>(self)->keepsWaiting());
        },
        this);
}
void Database::close() {
    // `sqlite3_close` refuses to close a connection that still has statements, so they go first. A
    // second call of `close` does nothing.
    for (auto& [text, statement] : prepared) sqlite3_finalize(statement);
    prepared.clear();
    sqlite3_close(std::exchange(connection, nullptr));
}
void Database::fail() const { throw DatabaseError(sqlite3_extended_errcode(connection), sqlite3_errmsg(connection)); }

// A prepared statement with its values. The destructor resets it for the next use.
class Database::Statement {
public:
    Statement(const Database& database, sqlite3_stmt* statement) : database(database), statement(statement) {}
    ~Statement() {
        // A query that was not read to its end would otherwise keep its read lock. The statement
        // itself stays in `prepared` until `close`.
        sqlite3_reset(statement);
        sqlite3_clear_bindings(statement);
    }
    bool next() {
        int result = sqlite3_step(statement);
        if (result == SQLITE_ROW) return true;
        if (result != SQLITE_DONE) database.fail();
        return false;
    }
    operator sqlite3_stmt*() const { return statement; }

private:
    const Database& database;
    sqlite3_stmt* statement;
};

Database::Statement Database::prepare(const std::string& text, const std::vector<SqlValue>& values) {
    if (!connection) throw Error("the database is closed");
    // This refers to the slot in the cache, which is null for a new text and is filled by SQLite
    // directly. Two live `Statement` objects with the same text would share one SQLite statement,
    // so the first must be gone before the text is used again.
    sqlite3_stmt*& statement = prepared[text];
    if (!statement &&
        sqlite3_prepare_v2(connection, text.c_str(), int(text.size()), &statement, nullptr) != SQLITE_OK) {
        prepared.erase(text);
        fail();
    }
    // SQLite accepts an empty text or a mere comment but returns no statement for it.
    if (!statement) throw Error("\"{0}\" is no statement", text);
    int wanted = sqlite3_bind_parameter_count(statement);
    if (wanted != int(values.size())) throw Error("the statement wants {0} values, got {1}", wanted, values.size());
    for (int i = 0; i < wanted; ++i) {
        const SqlValue& value = values[size_t(i)];
        // SQLite counts parameters from 1. Text is copied, because the values may be gone before
        // the first step: `createTable` passes a temporary list.
        if (auto* whole = std::get_if<int64_t>(&value)) sqlite3_bind_int64(statement, i + 1, *whole);
        else if (auto* number = std::get_if<double>(&value)) sqlite3_bind_double(statement, i + 1, *number);
        else if (auto* words = std::get_if<std::string>(&value))
            sqlite3_bind_text(statement, i + 1, words->data(), int(words->size()), SQLITE_TRANSIENT);
        else sqlite3_bind_null(statement, i + 1);
    }
    return Statement(*this, statement);
}

int Database::execute(const std::string& text, const std::vector<SqlValue>& values) {
    Statement statement = prepare(text, values);
    // If the total goes from 7 to 8, the result is the count of this statement. If it stays at 8,
    // as for "create table", the result is 0.
    int before = sqlite3_total_changes(connection);
    while (statement.next()) {}
    // After a statement such as "create table", `sqlite3_changes` still returns the count of an earlier one.
    return sqlite3_total_changes(connection) == before ? 0 : sqlite3_changes(connection);
}

static SqlValue columnValue(sqlite3_stmt* statement, int column) {
    switch (sqlite3_column_type(statement, column)) {
    case SQLITE_INTEGER: return int64_t(sqlite3_column_int64(statement, column));
    case SQLITE_FLOAT: return sqlite3_column_double(statement, column);
    case SQLITE_NULL: return nullptr;
    default: {
        // An empty blob comes back as a null pointer, hence the fallback. The bytes are copied,
        // since the pointer is valid only until the next step.
        auto* text = static_cast<const char*>(sqlite3_column_blob(statement, column));
        return std::string(text ? text : "", size_t(sqlite3_column_bytes(statement, column)));
    }
    }
}
SqlValue Database::scalar(const std::string& text, const std::vector<SqlValue>& values) {
    Statement statement = prepare(text, values);
    // No row and a stored NULL give the same result.
    return statement.next() ? columnValue(statement, 0) : SqlValue(nullptr);
}

static const std::string& columnOf(const Field& field) { return field.column.empty() ? field.name : field.column; }
static std::string tableOf(const Class& type) {
    return type.table.empty() ? std::string(type.shortName()) : type.table;
}

// NULL leaves the field at its default value. Rows that were added before the column contain NULL.
static void writeField(const Field& field, void* record, const SqlValue& stored) {
    if (std::holds_alternative<std::nullptr_t>(stored)) return;
    Value value;
    if (auto* whole = std::get_if<int64_t>(&stored)) value = *whole;
    else if (auto* number = std::get_if<double>(&stored)) value = *number;
    else value = std::get<std::string>(stored);
    switch (field.type->kind) {
    case Type::Kind::Flag: value = Value(value.number() != 0); break;
    case Type::Kind::Whole:
        // Keeps the low 32 bits as a signed number, so 4294967295 becomes -1.
        if (field.type->size == 4) value = Value(int64_t(int32_t(value.whole())));
        break;
    default: break;
    }
    field.write(record, value);
}

static SqlValue readField(const Field& field, void* record) {
    Value value = field.read(record, nullptr);
    switch (value.kind()) {
    case Value::Kind::Flag:
    case Value::Kind::Whole: return value.whole();
    case Value::Kind::Number: return value.number();
    case Value::Kind::Text: return value.text();
    // Other kinds are stored as NULL, which `writeField` skips when the row is read again.
    default: return nullptr;
    }
}

void Database::query(const Class& type, const std::string& text, const std::vector<SqlValue>& values,
                     const std::function<void*()>& add) {
    Statement statement = prepare(text, values);
    auto fields = type.allFields();
    std::vector<std::pair<int, const Field*>> matched;
    // Columns are matched to fields once, before the first row, and without regard to case.
    // Columns without a field are ignored.
    for (int column = 0; column < sqlite3_column_count(statement); ++column) {
        std::string name = lowered(sqlite3_column_name(statement, column));
        for (const Field* field : fields)
            if (lowered(columnOf(*field)) == name) matched.emplace_back(column, field);
    }
    while (statement.next()) {
        // The record is used only until the next call of `add`, so it may live in a container that
        // moves its elements as it grows.
        void* record = add();
        for (auto& [column, field] : matched) writeField(*field, record, columnValue(statement, column));
    }
}

static std::string quoted(const std::string& name) { return "\"" + name + "\""; }

int Database::insert(const Class& type, void* record, bool orReplace) {
    std::string names, placeholders;
    std::vector<SqlValue> values;
    const Field* automatic = nullptr;
    for (const Field* field : type.allFields()) {
        // SQLite chooses an automatic key, which is copied into the record after the insert. With
        // `orReplace`, the record's own key is needed to find the row to replace.
        if (field->isAutomatic && !orReplace) {
            automatic = field;
            continue;
        }
        names += (names.empty() ? "" : ", ") + quoted(columnOf(*field));
        placeholders += placeholders.empty() ? "?" : ", ?";
        values.push_back(readField(*field, record));
    }
    std::string text = std::string(orReplace ? "insert or replace" : "insert") + " into " + quoted(tableOf(type));
    // SQL allows no empty column list, which a type with nothing but an automatic key would
    // produce.
    int rows =
        execute(text + (names.empty() ? " default values" : " (" + names + ") values (" + placeholders + ")"), values);
    if (automatic) writeField(*automatic, record, lastId());
    return rows;
}

static const Field& keyOf(const Class& type) {
    for (const Field* field : type.allFields())
        if (field->isKey) return *field;
    throw Error("{0} has no primary key", type.name);
}
int Database::update(const Class& type, void* record) {
    const Field& key = keyOf(type);
    std::string changes;
    std::vector<SqlValue> values;
    for (const Field* field : type.allFields()) {
        if (field == &key) continue;
        changes += (changes.empty() ? "" : ", ") + quoted(columnOf(*field)) + " = ?";
        values.push_back(readField(*field, record));
    }
    // The key comes last, because its placeholder is in the "where" clause after all the others.
    values.push_back(readField(key, record));
    return execute("update " + quoted(tableOf(type)) + " set " + changes + " where " + quoted(columnOf(key)) + " = ?",
                   values);
}

int Database::store(const Class& type, void* record, std::string_view keptColumn) {
    std::string names, placeholders, changes;
    std::vector<SqlValue> values;
    for (const Field* field : type.allFields()) {
        std::string name = quoted(columnOf(*field)), comma = names.empty() ? "" : ", ";
        names += comma + name;
        placeholders += comma + "?";
        // `excluded` is the row that could not be inserted. With the columns id, name and made,
        // where id is the key and made is kept, only name is overwritten in an existing row. A new
        // row gets all three from the record.
        if (!field->isKey && columnOf(*field) != keptColumn)
            changes += (changes.empty() ? "" : ", ") + name + " = excluded." + name;
        values.push_back(readField(*field, record));
    }
    return execute("insert into " + quoted(tableOf(type)) + " (" + names + ") values (" + placeholders +
                       ") on conflict (" + quoted(columnOf(keyOf(type))) + ") do update set " + changes,
                   values);
}

int Database::remove(const Class& type, void* record) {
    const Field& key = keyOf(type);
    return execute("delete from " + quoted(tableOf(type)) + " where " + quoted(columnOf(key)) + " = ?",
                   {readField(key, record)});
}

static std::string declaration(const Field& field) {
    auto kind = field.type->kind;
    std::string text = quoted(columnOf(field)) + (kind == Type::Kind::Text     ? " varchar"
                                                  : kind == Type::Kind::Number ? " float"
                                                                               : " integer");
    // SQLite permits "autoincrement" only for an "integer primary key", so an automatic key must
    // not be a text or number field.
    if (field.isKey) text += field.isAutomatic ? " primary key autoincrement not null" : " primary key not null";
    return text;
}

bool Database::createTable(const Class& type) {
    std::string table = quoted(tableOf(type)), columns;
    std::vector<std::string> present;
    {
        // For a missing table this returns no rows, so an empty `present` means that the table has
        // to be created.
        Statement info = prepare("select name from pragma_table_info(?)", {tableOf(type)});
        while (info.next()) present.push_back(lowered(std::get<std::string>(columnValue(info, 0))));
    }
    // For a new table the loop only collects declarations; for an existing one it adds each
    // missing column at once. Existing columns keep their type, even if the field has changed.
    for (const Field* field : type.allFields()) {
        if (present.empty()) columns += (columns.empty() ? "" : ",\n") + declaration(*field);
        else if (std::find(present.begin(), present.end(), lowered(columnOf(*field))) == present.end())
            execute("alter table " + table + " add column " + declaration(*field));
    }
    if (!present.empty()) return false;
    execute("create table if not exists " + table + "(\n" + columns + ")");
    return true;
}

int64_t Database::lastId() const { return sqlite3_last_insert_rowid(connection); }
void Database::rollBack() {
    // SQLite ends the transaction itself after some errors, such as a full disk. Autocommit is
    // then on again and there is nothing to roll back.
    if (!sqlite3_get_autocommit(connection)) sqlite3_exec(connection, "rollback", nullptr, nullptr, nullptr);
}
void Database::checkIntegrity() {
    SqlValue answer = scalar("pragma quick_check(1)");
    auto* text = std::get_if<std::string>(&answer);
    // The code makes `isDamage` true, as for damage that an ordinary statement runs into.
    if (!text || *text != "ok") throw DatabaseError(SQLITE_CORRUPT, text ? *text : "the file is damaged");
}

}
