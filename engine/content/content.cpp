#include "engine/content/content.h"

#include "engine/core/log.h"

namespace engine {

struct Reader {
    const Class& (*type)();
    std::vector<std::string> endings;
    AssetReader::Read read;
};
static std::vector<Reader>& readers() {
    static std::vector<Reader> list;
    return list;
}
AssetReader::AssetReader(const Class& (*type)(), std::vector<std::string> endings, Read read) {
    readers().push_back({type, std::move(endings), std::move(read)});
}

Content& content() {
    static Content content;
    return content;
}

void Content::addFolder(std::filesystem::path folder) { folders.push_back(std::move(folder)); }
void Content::put(const std::string& address, Keep<Asset> asset) {
    asset->name = asset->name.empty() ? address : asset->name;
    own[address] = std::move(asset);
}

std::filesystem::path Content::find(const std::string& address) const {
    std::string name = replaceAll(address, ":/", "/"); // "bank:/items/common" lies in bank/items
    for (auto& folder : folders) {
        auto path = files::inside(folder, name);
        if (!path) throw Error("{0} leads out of the content folder", address);
        if (std::filesystem::is_regular_file(*path)) return *path;
        for (auto& reader : readers())
            for (auto& ending : reader.endings)
                if (auto whole = path->string() + ending; std::filesystem::is_regular_file(whole)) return whole;
    }
    return {};
}
bool Content::has(const std::string& address) const { return own.contains(address) || !find(address).empty(); }
Bytes Content::bytes(const std::string& address) {
    auto path = find(address);
    if (path.empty()) throw Error("there is no content at {0}", address);
    return files::readBytes(path);
}

Keep<Asset> Content::load(const std::string& address, const Class& type) {
    auto made = own.find(address);
    Asset* known = made != own.end() ? made->second.get() : loaded[address + "|" + type.name].get();
    if (known) {
        if (!classOf(*known).isA(type)) throw Error("{0} is a {1}, not a {2}", address, classOf(*known).name, type.name);
        return known;
    }
    auto path = find(address);
    if (path.empty()) throw Error("there is no content at {0}", address);
    std::string name = path.filename().string();
    for (auto& reader : readers()) {
        if (!reader.type().isA(type) && !type.isA(reader.type())) continue;
        for (auto& ending : reader.endings) {
            if (!name.ends_with(ending)) continue;
            Keep<Asset> asset = reader.read({address, files::readBytes(path)});
            if (!asset || !classOf(*asset).isA(type)) throw Error("{0} holds no {1}", address, type.name);
            if (asset->name.empty()) asset->name = path.stem().string();
            loaded[address + "|" + type.name] = asset;
            return asset;
        }
    }
    throw Error("{0} cannot be read as a {1}", address, type.name);
}

}
