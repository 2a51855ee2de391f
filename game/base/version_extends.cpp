/*
 * Chooses between two copies of version.bytes: the packaged one that comes with the application
 * and the persistent one in the data folder. A third file, packaged.bytes, holds the packaged text
 * of the last started application, and a difference from it reveals an update. `noteApplication`
 * brings it up to date, after which `isUpdated` returns false.
 */
#include "game/base/version_extends.h"

#include "engine/core/files.h"
#include "engine/reflect/json.h"
#include "game/base/build_utils.h"

using namespace engine;

std::string VersionExtends::member(const std::string& info, const std::string& name) {
    // With exceptions turned off, invalid text gives a discarded value in which `find` finds
    // nothing, so a broken file ends like a missing member.
    Json json = Json::parse(info, nullptr, false);
    auto found = json.find(name);
    if (found == json.end() || found->is_structured() || found->is_null()) return "";
    // Other plain values are returned as JSON text: the number 12 becomes "12".
    return found->is_string() ? found->get<std::string>() : found->dump();
}

static std::string validVersionText(const std::filesystem::path& folder) {
    std::string text = files::tryReadText(folder / "version.bytes").value_or("");
    // Text without a "resversion" counts as no file at all.
    return VersionExtends::member(text, "resversion").empty() ? "" : text;
}

std::string VersionExtends::GetVersionInfo() {
    World& world = World::current();
    std::string persistent = validVersionText(world.dataFolder), packaged = validVersionText(world.packagedFolder);
    std::string info = persistent.empty() || isUpdated() ? packaged : persistent;
    if (info.empty()) throw Error("there is no version.bytes that names the content's version");
    return info;
}

static std::filesystem::path lastStartedPath() { return World::current().dataFolder / "packaged.bytes"; }

bool VersionExtends::isUpdated() {
    World& world = World::current();
    std::string packaged = validVersionText(world.packagedFolder);
    if (packaged.empty()) return false;
    // Compare with the persistent file only before the application's first start, because updates of the content store
    // the server's `appversion` in it.
    if (auto lastStarted = files::tryReadText(lastStartedPath())) return *lastStarted != packaged;
    std::string persistent = validVersionText(world.dataFolder);
    return BuildUtils::CheckIsNewVersion(member(persistent, "appversion"), member(packaged, "appversion"));
}

void VersionExtends::noteApplication() {
    World& world = World::current();
    std::error_code none;
    // Has to precede the write below: once packaged.bytes matches, the update can't be recognised
    // and the outdated file would stay.
    if (isUpdated()) std::filesystem::remove(world.dataFolder / "version.bytes", none);
    std::string packaged = validVersionText(world.packagedFolder);
    // A missing packaged.bytes also compares as different, so the first start writes it.
    if (!packaged.empty() && files::tryReadText(lastStartedPath()) != packaged)
        files::write(lastStartedPath(), packaged);
}

std::string VersionExtends::text(const std::string& appversion, const std::string& resversion) {
    return Json{{"appversion", appversion}, {"resversion", resversion}}.dump();
}

void VersionExtends::SaveVersionInfo(const std::string& appversion, const std::string& resversion, bool isSaveToLocal) {
    World& world = World::current();
    files::write((isSaveToLocal ? world.packagedFolder : world.dataFolder) / "version.bytes",
                 text(appversion, resversion));
}
