#pragma once

#include "engine/reflect/class.h"
#include "engine/reflect/json_name.h"

#include <nlohmann/json.hpp>

namespace engine {

// Parses JSON with a limit on nesting. Syntax errors name the file and the line.
Json parseJson(std::string_view text, std::string_view file);
// The exception's message, without the error number that the JSON library puts before it.
std::string reasonOf(const std::exception& error);

// Reads described fields of any type from JSON. Errors name the path: "components/0/radius: wants a number".
class JsonReader {
public:
    virtual ~JsonReader() = default;

    void read(const Type& type, void* at, const Json& json);
    void readField(const Class& type, void* self, std::string_view name, const Json& json);
    // Reads all members of the JSON object as fields, except those in `known`. An unknown field is an error.
    void readFields(const Class& type, void* self, const Json& json,
                    std::initializer_list<std::string_view> known = {});
    // Returns a member that must be a text.
    std::string text(const Json& json, const char* name, std::string_view fallback = {});

    // Adds a name or an index to the path in error messages while it exists.
    class Step {
    public:
        Step(JsonReader& reader, std::string_view name) : reader(reader), length(reader.place.size()) {
            if (!reader.place.empty()) reader.place += '/';
            reader.place += name;
        }
        Step(JsonReader& reader, size_t index) : Step(reader, std::to_string(index)) {}
        ~Step() { reader.place.resize(length); }

    private:
        JsonReader& reader;
        size_t length;
    };
    [[noreturn]] void fail(std::string_view why) const; // throws an Error that names the file and the path
    std::string file;

protected:
    // Overridden by readers that know the objects to which references and listeners refer.
    virtual Value reference(const Type& type, const Json& json);
    virtual void listeners(const Type& type, void* event, const Json& json);
    // Reads types with a format of their own; false for others.
    virtual bool special(const Type&, void*, const Json&) { return false; }

    std::string place;

private:
    std::string location() const; // the file and the path, for error messages
};

// Converts a described object or record to JSON that `JsonReader` can read. References are omitted.
Json toJson(const Type& type, void* at);
Json fieldsToJson(const Class& type, void* self);

}
