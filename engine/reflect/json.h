#pragma once

#include "engine/reflect/class.h"
#include "engine/reflect/json_name.h"

#include <nlohmann/json.hpp>

namespace engine {

// Parses with a limit on nesting; a syntax error names the file and the line.
Json parseJson(std::string_view text, std::string_view file, int mostDepth = 200);

// Fills described fields from JSON, whatever their type. Errors name the place: "components/0/radius: wants a number".
class JsonReader {
public:
    virtual ~JsonReader() = default;

    void read(const Type& type, void* at, const Json& json);
    void readField(const Class& type, void* self, std::string_view name, const Json& json);
    // Every member of the JSON object but those in `known` is a field; an unknown one is an error.
    void readFields(const Class& type, void* self, const Json& json,
                    std::initializer_list<std::string_view> known = {});

    // Says where the reader is while it lives.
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
    [[noreturn]] void fail(std::string_view why) const;
    std::string file;

protected:
    // References and listeners mean something only to those who know the objects.
    virtual Value reference(const Type& type, const Json& json);
    virtual void listeners(const Type& type, void* event, const Json& json);
    virtual bool special(const Type&, void*, const Json&) { return false; } // a form of its own for some type

    std::string place;
};

// A described object or record, as JSON that reads back. References are left out.
Json toJson(const Type& type, void* at);
Json fieldsToJson(const Class& type, void* self);

}
