#include "game/base/version_extends.h"

#include "engine/core/files.h"
#include "engine/reflect/json.h"
#include "game/base/build_utils.h"

using namespace engine;

std::string VersionExtends::member(const std::string& info, const std::string& name) {
    Json json = Json::parse(info, nullptr, false);
    auto found = json.find(name);
    if (found == json.end() || found->is_structured() || found->is_null()) return "";
    return found->is_string() ? found->get<std::string>() : found->dump();
}

static std::string readable(const std::filesystem::path& folder) {
    std::string text = files::tryReadText(folder / "version.bytes").value_or("");
    return VersionExtends::member(text, "resversion").empty() ? "" : text;
}

std::string VersionExtends::GetVersionInfo() {
    World& world = World::current();
    std::string persistent = readable(world.dataFolder), packaged = readable(world.packagedFolder);
    // After an update of the application, what came with it counts again.
    bool isUpdated = BuildUtils::CheckIsNewVersion(member(persistent, "appversion"), member(packaged, "appversion"));
    versionInfo = persistent.empty() || isUpdated ? packaged : persistent;
    if (versionInfo->empty()) throw Error("there is no version.bytes that names the content's version");
    return *versionInfo;
}

void VersionExtends::SaveVersionInfo(const std::string& appversion, const std::string& resversion, bool isSaveToLocal) {
    World& world = World::current();
    Json json = {{"appversion", appversion}, {"resversion", resversion}};
    files::write((isSaveToLocal ? world.packagedFolder : world.dataFolder) / "version.bytes", json.dump());
}
