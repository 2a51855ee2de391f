#pragma once

#include "engine/content/content.h"
#include "engine/reflect/describe.h"
#include "engine/reflect/json.h"
#include "engine/scene/layer_names.h"

namespace engine {

// Reads animation assets from JSON, in which other assets are given by their addresses.
class AnimationReader : public JsonReader {
public:
    explicit AnimationReader(const std::string& name) { file = name; }
    void readAsset(Asset& into, std::string_view text) {
        Json json = parseJson(text, file);
        if (!json.is_object()) fail("wants names with values");
        readFields(classOf(into), &into, json);
    }

protected:
    bool special(const Type& type, void* at, const Json& json) override {
        return readLayerNames(*this, type, at, json);
    }
    Value reference(const Type& type, const Json& json) override {
        std::string address = json.is_string()   ? json.get<std::string>()
                              : json.is_object() ? json.value("asset", std::string())
                                                 : "";
        if (address.empty()) fail("wants {\"asset\": \"address\"}");
        return Value(content().load(address, type.objectClass ? *type.objectClass() : classOf<Asset>()));
    }
};

}
