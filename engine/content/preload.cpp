#include "engine/content/preload.h"

#include "engine/core/files.h"
#include "engine/core/text.h"
#include "engine/reflect/describe.h"
#include "engine/reflect/json.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <unordered_map>

namespace engine {

using Names = std::vector<std::string>;

namespace {
struct Reader {
    std::vector<std::string> endings;
    PreloadReader::Read read;
    PreloadReader::Kind kind;
};
std::vector<Reader>& readers() {
    static std::vector<Reader> list;
    return list;
}
std::vector<void (*)(std::string_view)>& textListeners() {
    static std::vector<void (*)(std::string_view)> list;
    return list;
}

struct Preloaded {
    explicit Preloaded(const StoredFile& file) : file(file) {}
    void make();
    void read();
    void finish() {
        isMade = true;
        isMade.notify_all();
    }

    const StoredFile file;
    std::atomic<bool> isTaken{false}, isMade{false}; // `isTaken`: claimed by the pool or by a direct load
    Keep<Asset> asset;
    std::shared_ptr<Json> json;
    PreloadReader::Kind kind = PreloadReader::Own;
    Names names; // the names in quotes that it contains
};

using Files = std::vector<std::shared_ptr<Preloaded>>;

// The files of one call of `preloadContent`.
struct Round {
    // Returns the preloaded file, and waits for it if the pool is reading it. Null if the pool has not begun with it,
    // or if it isn't in this round; then the caller has to load the file.
    std::shared_ptr<Preloaded> finished(const std::string& name) {
        std::unique_lock lock(mutex);
        auto found = files.find(name);
        if (found == files.end()) return nullptr;
        auto file = found->second;
        lock.unlock();
        if (!file->isTaken.exchange(true)) return file->finish(), nullptr;
        file->isMade.wait(false);
        return file;
    }
    std::shared_ptr<Preloaded> add(const StoredFile& file) {
        std::lock_guard lock(mutex);
        return files[file.name] = std::make_shared<Preloaded>(file);
    }
    void giveUp() { // the pool skips the files that it has not begun
        isOver = true;
        std::lock_guard lock(mutex);
        for (auto& [name, file] : files)
            if (!file->isTaken.exchange(true)) file->finish();
    }
    std::atomic<bool> isOver{false};
    std::map<std::string, Keep<Asset>> shared;                  // assets that the game already uses
    std::map<std::string, std::weak_ptr<const Bundle>> bundles; // open bundles by hash

private:
    std::mutex mutex;
    std::map<std::string, std::shared_ptr<Preloaded>> files;
};
std::shared_ptr<Round>& currentRound() {
    static std::shared_ptr<Round> round;
    return round;
}
}

bool hasEnding(std::string_view file, const std::vector<std::string>& endings) {
    return std::any_of(endings.begin(), endings.end(), [&](const std::string& ending) {
        return file.size() >= ending.size() && lowered(file.substr(file.size() - ending.size())) == ending;
    });
}

PreloadReader::PreloadReader(std::vector<std::string> endings, Read read, Kind kind) {
    readers().push_back({std::move(endings), read, kind});
}
TextPreloadListener::TextPreloadListener(void (*listener)(std::string_view text)) {
    textListeners().push_back(listener);
}
Bytes StoredFile::read() const { return bundle ? bundle->read(entry) : files::readBytes(path); }

// --- reading a file

// Returns the names in quotes. Templates, settings and scripts refer to other files this way.
static Names namesIn(std::string_view text) {
    auto isPartOfName = [](char c) {
        return std::isalnum(static_cast<unsigned char>(c)) || (c && std::strchr("_-./:# ", c));
    };
    Names names;
    for (size_t begin = 0; (begin = text.find('"', begin)) != text.npos;) {
        size_t end = ++begin;
        while (end < text.size() && isPartOfName(text[end])) ++end;
        if (end > begin && end < text.size() && text[end] == '"') names.emplace_back(text.substr(begin, end - begin));
        begin = end;
    }
    return names;
}

void Preloaded::read() {
    AssetFile whole{file.name, file.read(), {}};
    bool isScript = whole.address.find('.') == std::string::npos;
    if (isScript) whole.bytes = decryptScript(whole.text());
    if (isScript || whole.text().starts_with('{')) {
        names = namesIn(whole.text());
        for (auto listener : textListeners()) listener(whole.text());
    }
    for (auto& reader : readers()) {
        if (!hasEnding(whole.address, reader.endings) || !(asset = reader.read(whole))) continue;
        kind = reader.kind;
        return;
    }
    if (whole.address.ends_with(".json")) json = std::make_shared<Json>(parseJson(whole.text(), whole.address));
}

void Preloaded::make() {
    if (isTaken.exchange(true)) return;
    try {
        read();
    } catch (const std::exception&) { // the error is reported when the file is loaded
    }
    finish();
}

Keep<Asset> takePreloaded(const std::string& name, const Class& type) {
    auto round = currentRound();
    if (!round) return nullptr;
    if (auto known = round->shared.find(name); known != round->shared.end())
        return known->second && &classOf(*known->second) == &type ? known->second : nullptr;
    auto file = round->finished(name);
    if (!file || !file->asset || &classOf(*file->asset) != &type) return nullptr;
    if (file->kind == PreloadReader::Shared) round->shared[name] = file->asset;
    return std::exchange(file->asset, nullptr);
}
std::shared_ptr<Json> takePreloadedJson(const std::string& name) {
    auto file = currentRound() ? currentRound()->finished(name) : nullptr;
    return file ? std::exchange(file->json, nullptr) : nullptr;
}
void clearPreloaded() {
    auto round = std::exchange(currentRound(), nullptr);
    if (!round) return;
    round->giveUp();
    auto known = std::move(round->shared);    // released on this thread, because the game may still use these assets
    runInPool([round = std::move(round)] {}); // freeing much memory takes a while
}

// --- following references

namespace {
// Finds files by their names. Uses a copy of the catalogs, because only the main thread may use `Content`.
class Index {
public:
    explicit Index(const std::vector<std::shared_ptr<Catalog>>& catalogs) {
        for (auto& catalog : catalogs)
            for (auto& key : catalog->keys)
                if (auto& place = catalog->find(key).front(); !place->bundle) files[stemOf(key)].emplace(key, place);
    }
    std::vector<Keep<Location>> newOnes(const Names& names) {
        std::vector<Keep<Location>> found;
        for (auto& name : names) {
            std::string address = replaceAll(name.substr(0, name.find('#')), ":/", "/");
            if (address.find('/') == address.npos) address = replaceAll(address, ".", "/"); // a script's module
            auto same = files.find(stemOf(address));
            if (same == files.end()) continue;
            bool isWhole = same->second.contains(address);
            for (auto& [file, place] : same->second)
                if ((!isWhole || file == address) && known.insert(file).second) found.push_back(place);
        }
        return found;
    }

private:
    static std::string stemOf(const std::string& file) { return file.substr(0, file.find('.', file.rfind('/') + 1)); }
    std::unordered_map<std::string, std::map<std::string, Keep<Location>>> files; // by their names without extension
    std::set<std::string> known;
};
}

static void readAll(const Files& files) {
    constexpr int helpers = 2; // few, because the frame needs the other threads of the pool
    auto work = [files] {
        for (auto& file : files) file->make();
    };
    for (int i = 0; i < helpers && files.size() > 1; ++i) runInPool(work);
    work();
    for (auto& file : files) file->isMade.wait(false); // other threads may still be reading one
}

// Reads these files, the files that they name, and so on. Returns the names of those whose bundles have to be opened
// first.
static Names readFrom(Round& round, Index& index, Files files, Names names) {
    Names closed;
    while (!round.isOver) {
        for (auto& place : index.newOnes(names)) {
            auto known = round.bundles.find(place->dependencies.front()->bundle->hash);
            StoredFile file;
            file.name = place->key;
            file.entry = place->address;
            if (known != round.bundles.end()) file.bundle = known->second.lock();
            if (file.bundle) files.push_back(round.add(file));
            else closed.push_back(place->key);
        }
        if (files.empty()) break;
        readAll(files);
        names.clear();
        for (auto& file : files) names.insert(names.end(), file->names.begin(), file->names.end());
        files.clear();
    }
    return closed;
}

// The `Loading` objects that `prepare` is waiting for. This list owns them, because a `Loading` owns the coroutine that
// waits for it: if the coroutine owned the `Loading` too, neither would be freed when the game ends meanwhile.
static std::vector<Keep<Loading>>& openings() {
    static std::vector<Keep<Loading>> list;
    return list;
}

static Task<void> prepare(std::shared_ptr<Round> round, Names names) {
    struct End { // ends the round, also after an exception
        ~End() { round.isOver = true; }
        Round& round;
    } end{*round};
    Task<std::shared_ptr<Index>> indexing = inPool([catalogs = content().catalogs()] {
        Class::all(); // describes all classes now, which would otherwise slow down their first use
        return std::make_shared<Index>(catalogs);
    });
    std::shared_ptr<Index> index = co_await indexing;
    Files files;
    while (!round->isOver) {
        Task<Names> reading = inPool([round, index, files, names] { return readFrom(*round, *index, files, names); });
        Names closed = co_await reading;
        if (closed.empty() || round->isOver) break;
        Loading& places = *openings().emplace_back(content().beginAll(closed, classOf<StoredFile>()));
        Task<void> opening = places.task();
        co_await opening;
        names.clear();
        files.clear();
        for (auto& place : places.results) {
            auto& file = static_cast<StoredFile&>(*place);
            files.push_back(round->add(file));
            for (auto& location : content().locations({file.name}))
                if (!location->bundle) round->bundles[location->dependencies.front()->bundle->hash] = file.bundle;
        }
        places.release();
        std::erase_if(openings(), [&](auto& opened) { return opened.get() == &places; });
    }
}

void preloadContent(Names addresses) {
    auto round = std::make_shared<Round>();
    if (currentRound()) round->bundles = currentRound()->bundles;
    clearPreloaded();
    currentRound() = round;
    prepare(round, std::move(addresses));
}
bool isPreloadingContent() { return currentRound() && !currentRound()->isOver; }

}

DESCRIBE(engine::StoredFile, engine::Asset) {}
