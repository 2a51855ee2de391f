#pragma once

#include "engine/content/content.h"
#include "engine/reflect/json_name.h"

namespace engine {

// Preloads these files, and all files that they name in quotes, on pool threads, so that later calls of `Content::load`
// are fast. A file that is needed before the pool has begun with it is loaded as usual. Preloaded files that are never
// used are kept until the next call.
void preloadContent(std::vector<std::string> addresses);
bool isPreloadingContent();

// Whether the file's name has one of these endings, such as ".jpg". Ignores case, because cameras write "IMG_1.JPG".
bool hasEnding(std::string_view file, const std::vector<std::string>& endings);

// Registers how a type of asset is read on any thread, from its file alone. `Read` returns null if that isn't possible.
struct PreloadReader {
    using Read = Keep<Asset> (*)(const AssetFile& file);
    enum Kind {
        Own,   // for one load, because each load creates a new asset
        Shared // for all further loads, because the asset never changes
    };
    PreloadReader(std::vector<std::string> endings, Read read, Kind kind = Own);
};

// Registers a function that is called with each preloaded text, on a pool thread.
struct TextPreloadListener {
    explicit TextPreloadListener(void (*listener)(std::string_view text));
};

// A file that any thread may read: content().load<StoredFile>("models/pen.glb").
class StoredFile : public Asset {
public:
    Bytes read() const;
    std::filesystem::path path;
    std::shared_ptr<const Bundle> bundle; // null: the file is at `path`
    std::string entry;
};

// --- for `Content`
bool isTree(const Json& json); // true for a template or a scene, whose files don't name their type
// Returns the preloaded asset if it has exactly this class, otherwise null.
Keep<Asset> takePreloaded(const std::string& file, const Class& type);
std::shared_ptr<Json> takePreloadedJson(const std::string& file); // for assets that only the main thread can create
void clearPreloaded();

}
