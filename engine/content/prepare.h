#pragma once

#include "engine/content/content.h"
#include "engine/reflect/json_name.h"

namespace engine {

// Has the pool read and decode these files, and all that they name in quotes, for loads that follow: `Content::load`
// finds them then. Who loads one before its turn does it himself, so that only the time it takes depends on the pool.
// What nobody loads is kept until the next call.
void prepareContent(std::vector<std::string> addresses);
bool isPreparingContent();

// The room that owns a kind of asset says how any thread reads it: from the file alone. None, when that does not do.
struct ReadsAhead {
    using Read = Keep<Asset> (*)(const AssetFile& file);
    enum Kind {
        Own,   // for the next load, as each makes one anew
        Shared // for further loads too: it never changes
    };
    ReadsAhead(std::vector<std::string> endings, Read read, Kind kind = Own);
};

// Sees each text that the pool reads ahead, and there.
struct SeesTextsAhead {
    explicit SeesTextsAhead(void (*see)(std::string_view text));
};

// A file where it lies. Any thread may read it: content().load<StoredFile>("models/pen.glb").
class StoredFile : public Asset {
public:
    Bytes read() const;
    std::filesystem::path path;
    std::shared_ptr<const Bundle> bundle; // none: it lies at `path`
    std::string entry;
};

// For `Content`: what the pool has made of the file, if it is of this very class.
bool isTree(const Json& json); // of a template or a scene, which name no type of their own
Keep<Asset> takePrepared(const std::string& file, const Class& type);
std::shared_ptr<Json> takePreparedJson(const std::string& file); // of what only the main thread can make an asset of
void forgetPrepared();

}
