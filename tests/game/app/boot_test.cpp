#include "engine/content/content.h"
#include "game/app/boot_loader.h"
#include "game/app/game_launch.h"
#include "game/app/start_message.h"
#include "game/app/start_progress.h"
#include "game/arrival/content_location_ext.h"
#include "game/base/version_extends.h"
#include "game/scripts/lua_manager.h"
#include "tests/support/test_world.h"

#include <httplib.h>

using namespace engine;

namespace {

struct BootTest : testing::Test {
    TestWorld world;
    std::filesystem::path folder = files::temporaryFolder("boot"), source = folder / "source", root = folder / "root";
    httplib::Server server;
    int port = server.bind_to_any_port("127.0.0.1");
    std::string host = "127.0.0.1:" + std::to_string(port);
    std::vector<std::string> requests;
    std::mutex mutex;
    std::thread thread;

    BootTest() {
        content().clear();
        world.packagedFolder = folder / "shipped";
        server.set_keep_alive_max_count(1);
        server.Get("/game/7/(.*)", [this](auto& request, auto& response) {
            std::string name = request.matches[1];
            auto text = files::tryReadText(root / "ab" / name);
            std::lock_guard lock(mutex);
            requests.push_back(name);
            if (text) response.set_content(*text, "application/octet-stream");
            else response.status = 404;
        });
        thread = std::thread([this] { server.listen_after_bind(); });
        files::write(source / "deployment.json",
                     std::string_view(R"({"scriptKey": "0123456789abcdef0123456789abcdef"})"));
        deployment().load(source / "deployment.json");
        files::write(source / "settings/boot.json",
                     std::string_view(R"({"name": "Start", "components": [{"type": "Varnholt.GameLaunch"}]})"));
        pack("return 1");
        // The installed files: a catalog whose bundles are on the server, and the version record.
        files::write(world.packagedFolder / "catalog.json", files::readText(root / "ab/catalog_7.json"));
        files::write(world.packagedFolder / "version.bytes",
                     std::string_view(R"({"appversion":"1.0.0","resversion":"7"})"));
        content().addFolder(world.packagedFolder);
    }
    ~BootTest() override {
        server.stop();
        thread.join();
        content().clear();
        deployment().set("plainHttpHost", "");
        std::filesystem::remove_all(folder);
    }
    void pack(std::string_view script) {
        files::write(source / "scripts/a.lua", script);
        std::string command = BUILD_FOLDER "/varnholt-pack " + source.string() + " " + root.string() +
                              " --version 7 --remote http://elsewhere.invalid/x > /dev/null";
        EXPECT_EQ(std::system(command.c_str()), 0);
    }
    BootLoader& boot() {
        auto& loader =
            static_cast<BootLoader&>(world.create("BootLoader").add(classOf<BootLoader>(), [&](Component& made) {
                static_cast<BootLoader&>(made).bootPrefabAddress = "settings/boot";
                static_cast<BootLoader&>(made).remoteurl = "http://" + host + "/game/";
            }));
        return loader;
    }
    template <class Condition> bool wait(Condition condition) { // in real time, for network requests
        for (int i = 0; i < 5000 && !condition(); ++i) {
            world.frame(0.001f);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return condition();
    }
};

}

TEST_F(BootTest, DownloadsTheCatalogOfItsVersionAndStartsTheLauncher) {
    deployment().set("plainHttpHost", host);
    files::write(world.dataFolder / "version.bytes",
                 std::string_view(R"({"appversion":"1.0.0","resv)")); // half written
    SceneObject& former = world.create("Boot");
    Ref<SceneObject> gone = former;
    BootLoader::chooseContent(); // the deployment names no server, but the boot scene does
    boot();
    ASSERT_TRUE(wait([&] { return bool(*Varnholt::GameLaunch::Instance); }));
    EXPECT_FALSE(gone);
    EXPECT_EQ((*Varnholt::GameLaunch::Instance)->object().path(), "Boot");
    EXPECT_TRUE(wait([&] {
        std::lock_guard lock(mutex);
        return std::count(requests.begin(), requests.end(), "catalog_7.hash") == 2;
    })) << "it looks for newer content while the player plays";
    std::lock_guard lock(mutex);
    std::set<std::string> names(requests.begin(), requests.end());
    EXPECT_TRUE(names.contains("catalog_7.hash"));
    EXPECT_TRUE(names.contains("settings.bundle"));
    for (auto& name : names) EXPECT_TRUE(name.starts_with("catalog_7.") || name.ends_with(".bundle")) << name;
}

TEST_F(BootTest, AReleaseWithoutAServerLogsNoWarning) {
    BootLoader::chooseContent();
    world.frames(3);
    for (const LogLine& line : world.lines) EXPECT_EQ(line.level, LogLevel::Info) << line.text;
}

// The game is installed without its bundles, and one of them is missing on the server at first.
TEST_F(BootTest, RetriesAFailedDownloadWhenThePlayerAsks) {
    deployment().set("plainHttpHost", host);
    Varnholt::Logger::isEnabled = true;
    auto bundle = root / "ab/scripts.bundle", away = folder / "scripts.bundle";
    std::filesystem::rename(bundle, away);
    boot();
    bool sawProgress = false;
    ASSERT_TRUE(wait([&] {
        sawProgress |= world.first<StartProgress>() != nullptr;
        return world.first<StartMessage>() != nullptr;
    }));
    EXPECT_TRUE(sawProgress);
    EXPECT_FALSE(*Varnholt::GameLaunch::Instance);
    EXPECT_EQ(world.logged("the game's content could not be downloaded: Unable to load asset bundle from : "), 1u);
    std::filesystem::rename(away, bundle);
    pack("return 2"); // the server gets the next release
    world.first<StartMessage>()->press();
    ASSERT_TRUE(wait([&] { return world.logged("LuaManager started") > 0; }));
    EXPECT_FALSE(world.first<StartProgress>());
    std::string module = "a";
    EXPECT_EQ(Varnholt::LuaManager::CustomLoader(module), "return 2");
}

TEST_F(BootTest, AllowsPlainHttpOnlyForTheHostOfTheDeployment) {
    boot();
    ASSERT_TRUE(wait([&] { return world.first<StartMessage>() != nullptr; }));
    EXPECT_GT(world.logged("content may not come from http://" + host), 0u);
    EXPECT_THROW(ContentLocationExt::SetCustomAddress("HTTP://" + host + "/game/", "7"), Error);
    EXPECT_TRUE(requests.empty());
}

TEST_F(BootTest, ShowsAMessageWhenTheBootObjectIsMissing) {
    deployment().set("plainHttpHost", host);
    boot().bootPrefabAddress = "settings/gone";
    ASSERT_TRUE(wait([&] { return world.first<StartMessage>() != nullptr; }));
    EXPECT_EQ(world.logged("the boot object settings/gone could not be loaded"), 1u);
}
TEST_F(BootTest, ShowsAMessageWhenTheBootObjectIsDamaged) {
    content().put("settings/damaged",
                  Template::parse(R"({"children": [{"template": "models/gone"}]})", "settings/damaged"));
    deployment().set("plainHttpHost", host);
    boot().bootPrefabAddress = "settings/damaged";
    ASSERT_TRUE(wait([&] { return world.first<StartMessage>() != nullptr; }));
    EXPECT_EQ(world.logged("the boot object settings/damaged could not be loaded"), 1u);
}
TEST_F(BootTest, ShowsAMessageWhenTheBootSceneIsMissing) {
    deployment().set("plainHttpHost", host);
    boot().scene = "scenes/gone";
    ASSERT_TRUE(wait([&] { return world.first<StartMessage>() != nullptr; }));
    EXPECT_EQ(world.logged("the boot scene scenes/gone could not be loaded"), 1u);
    EXPECT_FALSE(BootLoader::isLoadingContent(world));
}

TEST_F(BootTest, NewerApplicationSetsTheContentVersion) {
    VersionExtends::SaveVersionInfo("1.0.0", "9", false);
    EXPECT_EQ(VersionExtends::GetVersionInfo(), R"({"appversion":"1.0.0","resversion":"9"})");
    VersionExtends::SaveVersionInfo("1.1.0", "8", true);
    EXPECT_EQ(VersionExtends::member(VersionExtends::GetVersionInfo(), "resversion"), "8");
    for (auto* copy : {&world.dataFolder, &world.packagedFolder})
        files::write(*copy / "version.bytes", std::string_view("[]"));
    EXPECT_THROW(VersionExtends::GetVersionInfo(), Error);
}

TEST_F(BootTest, RedirectsRemoteLocationsToTheCustomAddress) {
    ContentLocationExt::SetCustomAddress("https://cdn.example/v/", "12");
    auto at = [](const std::string& address, bool isBundle = false) {
        auto location = make<Location>();
        location->address = address, location->key = "props/pens.bundle";
        if (isBundle) location->bundle.emplace();
        return ContentLocationExt::InternalIdTransformFunc(*location);
    };
    EXPECT_EQ(at("https://old.example/1/pens.bundle", true), "https://cdn.example/v/props/pens.bundle");
    EXPECT_EQ(at("ab/pens.bundle", true), "ab/pens.bundle");
    EXPECT_EQ(at("https://old.example/catalog_1.hash"), "https://cdn.example/v/catalog_12.hash");
    EXPECT_EQ(at("https://old.example/catalog_1.json"), "https://cdn.example/v/catalog_12.json");
    EXPECT_EQ(at("/data/catalog.json"), "/data/catalog.json");
    EXPECT_EQ(at("https://old.example/page"), "https://old.example/page");
    ContentLocationExt::SetCustomAddress("", "12");
    EXPECT_EQ(at("https://old.example/1/pens.bundle", true), "https://old.example/1/pens.bundle");
}
