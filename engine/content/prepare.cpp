/*
 * Reads files ahead on pool threads and hands the finished assets to later loads. Starting from
 * some addresses, `prepare` looks up the files that the names lead to, has `Content` open their
 * bundles, lets the pool read them, and goes on with the names found inside until nothing new
 * turns up. One `Round` holds the results: `takePrepared` takes assets out of it, and
 * `forgetPrepared` ends it.
 */
#include "engine/content/prepare.h"

#include "engine/core/files.h"
#include "engine/core/text.h"
#include "engine/reflect/describe.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <unordered_map>

namespace engine {

using Names = std::vector<std::string>;

namespace {
struct Reader {
    std::vector<std::string> endings;
    ReadsAhead::Read read;
    ReadsAhead::Kind kind;
};
std::vector<Reader>& readers() {
    // Made on first use, so that `ReadsAhead` objects in other files can register during static
    // initialisation in whatever order.
    static std::vector<Reader> list;
    return list;
}

struct Prepared {
    explicit Prepared(const StoredFile& file) : file(file) {}
    void make();
    void read();

    const StoredFile file;
    std::atomic<bool> isTaken{false}, isMade{false}; // by the pool, or by somebody who could not wait
    Keep<Asset> asset;
    ReadsAhead::Kind kind = ReadsAhead::Own;
    Names names; // what it mentions
};

// All that is prepared for what comes next.
struct Round {
    std::map<std::string, std::shared_ptr<Prepared>> files; // main thread only
    std::map<std::string, Keep<Asset>> shared; // those that the game knows by now
    std::atomic<bool> isOver{false};
};
std::shared_ptr<Round>& present() {
    static std::shared_ptr<Round> round;
    return round;
}
}

ReadsAhead::ReadsAhead(std::vector<std::string> endings, Read read, Kind kind) { readers().push_back({std::move(endings), read, kind}); }
Bytes StoredFile::read() const { return bundle ? bundle->read(entry) : files::readBytes(path); }

// --- a file

// Templates, settings and scripts alike name others in quotes.
static Names namesIn(std::string_view text) {
    // `strchr` also finds the terminating zero, so a zero byte is ruled out first. `isalnum` is
    // undefined for negative values, hence the cast.
    auto isPartOfName = [](char c) { return std::isalnum(static_cast<unsigned char>(c)) || (c && std::strchr("_-./:# ", c)); };
    Names names;
    for (size_t begin = 0; (begin = text.find('"', begin)) != text.npos;) {
        size_t end = ++begin;
        while (end < text.size() && isPartOfName(text[end])) ++end;
        if (end > begin && end < text.size() && text[end] == '"') names.emplace_back(text.substr(begin, end - begin));
        // The closing quote is looked at again as an opening one, so quotes need not pair up. The
        // text `"a": "b"` gives the names `a`, `: ` and `b`; `Index` drops those that match no
        // file.
        begin = end;
    }
    return names;
}

void Prepared::read() {
    AssetFile whole{file.name, file.read(), {}};
    bool isScript = whole.address.find('.') == std::string::npos;
    if (isScript) whole.bytes = decipherScript(whole.text());
    // Collected before a reader runs, so that these names are followed even if the reader throws
    // or returns null.
    if (isScript || whole.text().starts_with('{')) names = namesIn(whole.text());
    // The first registered reader that fits and returns an asset wins; after a null the next one
    // is tried.
    for (auto& reader : readers()) {
        bool fits = std::any_of(reader.endings.begin(), reader.endings.end(), [&](auto& ending) { return whole.address.ends_with(ending); });
        if (!fits || !(asset = reader.read(whole))) continue;
        kind = reader.kind;
        return;
    }
}
void Prepared::make() {
    if (isTaken.exchange(true)) return;
    try {
        read();
    } catch (const std::exception&) { // whoever loads it hears of it
    }
    // Set after an error too, because `takePrepared` waits for it; `asset` is then null, and the
    // caller has to load the file.
    isMade = true;
    isMade.notify_all();
}

Keep<Asset> takePrepared(const std::string& name, const Class& type) {
    auto round = present();
    if (!round) return nullptr;
    // Compares the class itself, so an asset of a derived class does not count.
    if (auto known = round->shared.find(name); known != round->shared.end()) return &classOf(*known->second) == &type ? known->second : nullptr;
    auto found = round->files.find(name);
    if (found == round->files.end()) return nullptr;
    Prepared& file = *found->second;
    if (!file.isTaken.exchange(true)) return nullptr;
    file.isMade.wait(false);
    if (!file.asset || &classOf(*file.asset) != &type) return nullptr;
    if (file.kind == ReadsAhead::Shared) round->shared[name] = file.asset;
    // Taken out, so that a second load of an `Own` file gets null instead of the same object.
    return std::exchange(file.asset, nullptr);
}
void forgetPrepared() {
    auto round = std::exchange(present(), nullptr);
    if (!round) return;
    round->isOver = true;
    auto known = std::move(round->shared);    // ends here, as all that the game knows
    runInPool([round = std::move(round)] {}); // giving back much memory takes a while
}

// --- from file to file

namespace {
// Where names lead. The content itself belongs to the main thread.
class Index {
public:
    explicit Index(const std::vector<std::shared_ptr<Catalog>>& catalogs) {
        for (auto& catalog : catalogs)
            for (auto& key : catalog->keys)
                if (!catalog->find(key).front()->bundle) files[stemOf(key)].insert(key);
    }
    // The name `menu.start` becomes `menu/start`. `models/pen` leads to both `models/pen.glb` and
    // `models/pen.png`, but the full name `models/pen.glb` only to itself. `known` lets each file
    // through once, which also ends the search when files name each other.
    Names newOnes(const Names& names) {
        Names found;
        for (auto& name : names) {
            std::string address = replaceAll(name.substr(0, name.find('#')), ":/", "/");
            if (address.find('/') == address.npos) address = replaceAll(address, ".", "/"); // a module
            auto same = files.find(stemOf(address));
            if (same == files.end()) continue;
            bool isWhole = same->second.contains(address);
            for (auto& file : same->second)
                if ((!isWhole || file == address) && known.insert(file).second) found.push_back(file);
        }
        return found;
    }

private:
    // Cuts at the first dot after the last slash: `a.b/c.d.e` gives `a.b/c`. Without a slash,
    // `npos + 1` is 0, and the search starts at the beginning.
    static std::string stemOf(const std::string& file) { return file.substr(0, file.find('.', file.rfind('/') + 1)); }
    std::unordered_map<std::string, std::set<std::string>> files; // by their names without endings
    std::set<std::string> known;
};
}

using Files = std::vector<std::shared_ptr<Prepared>>;

static Task<void> readAll(std::shared_ptr<Round> round, std::shared_ptr<const Files> files) {
    constexpr size_t atOnce = 3; // the rest of the pool is the frame's
    auto next = std::make_shared<std::atomic<size_t>>(0);
    std::vector<Task<void>> sharing;
    // With five files three jobs start, and each takes the next number from `next` when it is
    // free, so one large file does not hold up the rest.
    for (size_t i = 0; i < std::min(atOnce, files->size()); ++i)
        sharing.push_back(inPool([round, files, next] {
            for (size_t i; !round->isOver && (i = (*next)++) < files->size();) (*files)[i]->make();
        }));
    for (auto& share : sharing) co_await share;
}

static Task<void> prepare(std::shared_ptr<Round> round, Names names) {
    Task<std::shared_ptr<Index>> indexing = inPool([catalogs = content().catalogs()] {
        Class::all(); // describes them, which would else take its time at their first use
        return std::make_shared<Index>(catalogs);
    });
    std::shared_ptr<Index> index = co_await indexing;
    while (!round->isOver) {
        Task<Names> looking = inPool([index, names] { return index->newOnes(names); });
        names = co_await looking;
        // The round may have ended during the wait; bundles would otherwise still be opened for
        // it.
        if (names.empty() || round->isOver) break;
        Keep<Loading> places = content().beginAll(names, classOf<StoredFile>()); // their bundles are opened meanwhile
        Task<void> arrival = places->task();
        co_await arrival;
        auto files = std::make_shared<Files>();
        for (auto& place : places->results) {
            // `Prepared` copies the `StoredFile` with its pointer to the bundle, so the bundle
            // outlives the `release` below.
            files->push_back(std::make_shared<Prepared>(static_cast<StoredFile&>(*place)));
            round->files[place->name] = files->back();
        }
        places->release();
        Task<void> reading = readAll(round, files);
        co_await reading;
        names.clear();
        for (auto& file : *files) names.insert(names.end(), file->names.begin(), file->names.end());
    }
    round->isOver = true;
}

void prepareContent(Names addresses) {
    forgetPrepared();
    present() = std::make_shared<Round>();
    prepare(present(), std::move(addresses));
}
bool isPreparingContent() { return present() && !present()->isOver; }

}

DESCRIBE(engine::StoredFile, engine::Asset) {}
