/*
 * Tests how a game brings its content up to date and keeps a playable version when the network,
 * the disk or the program fails. The Arrival fixture packs versions of a small game and serves
 * them over HTTP from the test process, with switches for outages and broken responses. Each
 * Session is one start of the program on the same data folder, so many tests open several in turn
 * and change files or the server between them. Session::update() only begins an update; frames
 * must run until the updater reports success or an error. The Unzip tests at the end work without
 * a server.
 */
#include "engine/audio/events.h"
#include "engine/core/cipher.h"
#include "engine/core/settings.h"
#include "engine/core/zip.h"
#include "engine/platform/platform.h"
#include "game/app/boot_loader.h"
#include "game/app/start_message.h"
#include "game/arrival/asset_bundle_cache_manager.h"
#include "game/arrival/content_location_ext.h"
#include "game/arrival/uncomporess_resource.h"
#include "game/arrival/unzip_manager.h"
#include "game/arrival/update_tip.h"
#include "game/base/launcher.h"
#include "game/base/version_extends.h"
#include "game/sound/audio_manager.h"
#include "game/ui/multi_lang_manager.h"
#include "tests/support/program.h"
#include "tests/support/test_world.h"

#include <httplib.h>

#include <csignal>
#include <fcntl.h>
#include <optional>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>

using namespace engine;
namespace fs = std::filesystem;

namespace {

// The empty overrides let a launcher exist in a test world without entering a game, writing a
// startup log or quitting anything.
class PlayedGame : public Varnholt::Launcher {
public:
    void BeginEnterGame() override {}
    void RecordStartupLog(int) override {}
    void OnExitGame() override {}
};

// Runs frames in real time, for network requests and other threads.
template <class Condition> bool waitFor(TestWorld& world, const Condition& condition) {
    // Gives up after 8000 rounds, which is at least 8 seconds and more when frames are slow. The
    // condition is evaluated before each round and once more at the end, so it must tolerate
    // repeated calls.
    for (int i = 0; i < 8000 && !condition(); ++i) {
        world.frame(0.001f);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return condition();
}

// One run of the program. Its folders are kept for the next one.
struct Session {
    TestWorld world;
    Session(const fs::path& folder, const std::string& host, bool hasContentHost = true) {
        world.dataFolder = folder / "data";
        world.packagedFolder = folder / "shipped";
        // Does nothing if the folder exists, so the files of an earlier session stay and this
        // start finds them.
        fs::create_directories(world.dataFolder);
        deployment().set("plainHttpHost", host);
        deployment().set("bundleKey", "0123456789abcdef");
        deployment().set("bundleStart", "fedcba9876543210");
        // content() is shared by successive sessions. It is emptied here and in the destructor, so
        // that a session cannot read through the catalogs of the one before it.
        content().clear();
        content().addFolder(world.packagedFolder);
        boot(hasContentHost ? "http://" + host + "/game/" : "");
    }
    void boot(const std::string& remoteUrl) {
        // Without a boot object, the loader ends with a message.
        if (auto* former = world.first<StartMessage>()) former->object().destroyNow();
        world.create("Loader").add(classOf<BootLoader>(),
                                   [&](Component& made) { static_cast<BootLoader&>(made).remoteurl = remoteUrl; });
        // The message marks the end of the start. That is why a former message has to be destroyed
        // at once above: on a second boot, this wait would otherwise find the old one and return
        // too early.
        EXPECT_TRUE(wait([&] { return world.first<StartMessage>() != nullptr; }));
    }
    ~Session() { content().clear(); }
    template <class Condition> bool wait(const Condition& condition) { return waitFor(world, condition); }
    // Stands in for the answer of a version server: the version info has to be set before
    // SetAddress() uses it. The application version is fixed at 1.0.0, which matters to tests with
    // a newer application. The update itself runs in later frames, so callers wait on the returned
    // updater.
    Updater& update(const std::string& host, const std::string& version) {
        UncomporessResource::Instance().versionInfo = {"1.0.0", version, "http://" + host + "/game"};
        Updater::Instance().SetAddress();
        return Updater::Instance();
    }
    void enterGame() { // as the launcher does once the app runs
        auto& launcher = world.create("Boot").add<PlayedGame>();
        launcher.hasEnterGame = true;
        Varnholt::Launcher::running = Ref<Varnholt::Launcher>(launcher);
    }
    // A failure is returned as text, so a comparison with the expected content fails with the
    // reason in its output, and a test that expects a failure can search for its message.
    std::string read(const std::string& address) {
        auto loading = content().begin<TextAsset>(address);
        loading->wait();
        return loading->status == LoadStatus::Succeeded ? static_cast<TextAsset*>(loading->result())->text
                                                        : "failed: " + loading->failure;
    }
};

std::string noise(int seed) { // large enough to interrupt its download
    // The seed makes the text reproducible: packing a version again gives the same 3 MB, and only
    // the short rules text differs.
    std::mt19937 random{unsigned(seed)};
    std::string text(3000000, ' ');
    for (char& c : text) c = char('a' + random() % 26);
    return text;
}

void damage(const fs::path& file) { // without changing its size
    Bytes bytes = files::readBytes(file);
    // Flips one bit of the last byte. As the size stays the same, only a check of the content can
    // notice it. The file must not be empty.
    bytes.back() ^= 1;
    files::write(file, bytes);
}

// A server with versions 1 and 2 of a small game. Version 1 is installed without its bundles.
struct Arrival : testing::Test {
    fs::path folder = files::temporaryFolder("arrival");
    httplib::Server server;
    // The members are initialized in this order: the port is known once the server is bound, then
    // the host can be formed, and pack() later writes it into the catalogs.
    int port = server.bind_to_any_port("127.0.0.1");
    std::string host = "127.0.0.1:" + std::to_string(port);
    // Only the /game/ route obeys this switch. Being offline means a response with status 503
    // here, not a refused connection. The values are atomic because server threads use them while
    // the test changes them.
    std::atomic<bool> isOnline = true;
    std::atomic<int64_t> breaksAfter = -1; // bytes of a bundle, -1 for never
    std::atomic<int64_t> sent = 0;         // bytes of bundles
    std::thread thread;

    Arrival() {
        // Not a URL that could be requested. It only has to be non-empty: the one test that clears
        // it expects a start to download newer content without a call of update().
        deployment().set("versionUrl", "the tests themselves");
        // Idle connections end after a second, so they don't occupy server threads for long.
        server.set_keep_alive_timeout(1);
        // The digit selects the packed folder and the rest is a path below its "ab":
        // /game/2/rules.bundle is read from root2/ab/rules.bundle. Versions therefore have a
        // single digit.
        server.Get("/game/(\\d)/(.*)", [this](auto& request, auto& response) {
            std::string name = request.matches[2];
            // Read again for each request, so that a test can pack or damage files while the
            // server runs.
            auto text = files::tryReadText(folder / ("root" + std::string(request.matches[1])) / "ab" / name);
            if (!isOnline || !text) return void(response.status = isOnline ? 404 : 503);
            // The tag is a hash of the content. It changes when a test packs something else under
            // the same name, which lets a client notice that a partial download belongs to a
            // former file.
            response.set_header("ETag", "\"" + bundleHash(viewOf(*text)) + "\"");
            bool isBundle = name.ends_with(".bundle");
            // The provider below runs after this handler has returned. The shared pointers keep
            // the text alive and let all of its calls draw on the same allowance.
            auto file = std::make_shared<std::string>(*text);
            // The allowance is fixed when the request arrives; a later change of breaksAfter
            // applies to later requests. Catalogs and hashes are not limited, only bundles.
            auto left = std::make_shared<int64_t>(isBundle && breaksAfter >= 0 ? breaksAfter.load() : INT64_MAX);
            response.set_content_provider(file->size(), "application/octet-stream",
                                          [=, this](size_t offset, size_t length, httplib::DataSink& sink) {
                                              // Sends at most 64 KB at a time until the allowance
                                              // is used up. With breaksAfter at 100000, the parts
                                              // have 65536, 34464 and 0 bytes; the empty one
                                              // returns false, which breaks the connection before
                                              // the announced size is reached.
                                              size_t part = size_t(std::min({int64_t(length), int64_t(65536), *left}));
                                              *left -= int64_t(part);
                                              // Counted before writing, so the total includes
                                              // bytes that a client didn't receive because it was
                                              // killed or the connection broke.
                                              if (isBundle) sent += int64_t(part);
                                              return part > 0 && sink.write(file->data() + offset, part);
                                          });
        });
        thread = std::thread([this] { server.listen_after_bind(); });
        files::write(folder / "source/deployment.json", std::string_view("{}"));
        // This file is the same in both versions, so notes.bundle has the same hash in both and an
        // update must not download it.
        files::write(folder / "source/notes/same.txt", std::string_view("the same"));
        // The order matters for the source folder: packing version 1 creates "gone" and packing
        // version 2 deletes it. Tests that pack again start from the state of version 2.
        pack(1, "old");
        pack(2, "new");
        // Only the catalog and the version are shipped, so the bundles of version 1 have to come
        // from the server.
        files::write(folder / "shipped/catalog.json", files::readText(folder / "root1/ab/catalog_1.json"));
        files::write(folder / "shipped/version.bytes", std::string_view(R"({"appversion":"1.0.0","resversion":"1"})"));
    }
    ~Arrival() override {
        // The server must stop before the join, which would wait forever otherwise, and its
        // threads must end before the folder they read is deleted. The settings are reset because
        // they outlive this fixture.
        server.stop();
        thread.join();
        deployment().set("plainHttpHost", "");
        deployment().set("versionUrl", "");
        fs::remove_all(folder);
    }
    // The version decides the noise and whether "gone" exists, the second argument the text of
    // rules/first. So pack(1, "mended") replaces version 1 on the server with another rules.bundle
    // under the same number and the same file names.
    void pack(int version, const std::string& rules) {
        std::string number = std::to_string(version), source = (folder / "source").string();
        files::write(folder / "source/rules/first.txt", std::string_view(rules));
        files::write(folder / "source/rules/long.txt", noise(version));
        std::error_code none;
        if (version == 1) files::write(folder / "source/gone/a.txt", std::string_view("of version 1"));
        else fs::remove_all(folder / "source/gone", none);
        std::string command = BUILD_FOLDER "/varnholt-pack " + source + " " + (folder / ("root" + number)).string() +
                              " --version " + number + " --remote http://" + host + "/game/" + number + " > /dev/null";
        ASSERT_EQ(std::system(command.c_str()), 0);
    }
    // Reads the data folder and not the shipped one. Without a version file the result is empty,
    // which the tests take as "no update was completed".
    std::string recorded() {
        return VersionExtends::member(files::tryReadText(folder / "data/version.bytes").value_or("{}"), "resversion");
    }
    // The tests compare the result with a whole vector, so a leftover file fails them as much as a
    // missing one.
    std::vector<std::string> stored() {
        std::vector<std::string> names;
        for (auto& file : files::list(folder / "data/ab")) names.push_back(file.filename().string());
        return names;
    }
};

// Updates the game to version 2 in a process that a test can kill.
TestProgram updates("updates", [](const std::vector<std::string>& words) {
    // The words are the fixture's folder and host, as given to startProgram(). The result of the
    // wait is not passed on: the tests judge the update by the files it leaves.
    Session session(words[0], words[1]);
    session.update(words[1], "2");
    session.wait([] { return Updater::Instance().IsInitialized(); });
    return 0;
});

}
DESCRIBE(PlayedGame, Component) {}

// The stages share one data folder: version 1 is installed, version 2 fails on broken connections,
// a second attempt is killed, the old version is played offline, and then the update is completed.
TEST_F(Arrival, AnUpdateSurvivesBrokenNetworksAndKilledPrograms) {
    {
        Session session(folder, host);
        EXPECT_EQ(session.read("rules/first"), "old");
        EXPECT_EQ(session.read("gone/a"), "of version 1");
        EXPECT_EQ(session.read("notes/same"), "the same");
    }
    // The connection breaks during each response.
    breaksAfter = 300000;
    // From here on, the bundle bytes of all attempts are added up, including those sent to the
    // other process, because the server runs in this one. The limit near the end of the test
    // depends on this.
    sent = 0;
    {
        Session session(folder, host);
        std::string why;
        float size = 0;
        // The handlers are added before the update begins, so that none of its events is missed.
        Updater::Instance().UpdateError.add([&](std::string text) { why = text; });
        Updater::Instance().ResourceSize.add([&](float megabytes) { size = megabytes; });
        session.update(host, "2");
        // With 300000 bytes for each response, a bundle of 3 MB needs more than ten requests. The
        // updater is expected to give up before that and report the error.
        EXPECT_TRUE(session.wait([&] { return !why.empty(); }));
        EXPECT_NE(why.find("Download failed: "), std::string::npos) << why;
        // That is about 2.86 MB, the size of rules.bundle alone.
        EXPECT_NEAR(size, 3000000 / 1048576.0, 0.01); // unchanged bundles need no download
        EXPECT_FALSE(Updater::Instance().IsInitialized());
        EXPECT_EQ(session.read("rules/first"), "old"); // the session continues with its content
        EXPECT_EQ(session.read("gone/a"), "of version 1");
    }
    // The program is killed while it downloads the rest.
    breaksAfter = 400000;
    pid_t program = startProgram("updates", {folder.string(), host});
    // Half of the bundle has been sent when the process is killed, counting the bytes of the
    // failed attempt before it. SIGKILL leaves the program no chance to tidy up, and waiting for
    // its end keeps it from writing while the next session runs.
    for (int i = 0; i < 5000 && sent < 1500000; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    ::kill(program, SIGKILL);
    ::waitpid(program, nullptr, 0);
    // Only a complete update may be recorded. The partial download remains, but the next start
    // must still choose version 1.
    EXPECT_EQ(recorded(), "");
    // Without a network, the previous version is played.
    isOnline = false;
    {
        Session session(folder, host);
        EXPECT_EQ(session.read("rules/first"), "old");
        EXPECT_EQ(session.read("gone/a"), "of version 1");
    }
    isOnline = true;
    breaksAfter = -1;
    {
        Session session(folder, host);
        Updater& updater = session.update(host, "2");
        ASSERT_TRUE(session.wait([&] { return updater.IsInitialized(); }));
        EXPECT_EQ(session.read("rules/first"), "new");
    }
    EXPECT_LT(sent, 3000000 + 600000); // only data in transit during a break is sent twice
    EXPECT_EQ(recorded(), "2");
    // gone.bundle exists only in version 1, so it must have been removed, and no partial download
    // may remain.
    EXPECT_EQ(stored(), (std::vector<std::string>{"AssetCacheInfo.json", "notes.bundle", "rules.bundle"}));
    isOnline = false;
    // A new start without the server shows that the whole of version 2 is on the disk.
    Session session(folder, host);
    EXPECT_EQ(session.read("rules/first"), "new");
    EXPECT_EQ(session.read("notes/same"), "the same");
}

TEST_F(Arrival, ARunningGameKeepsItsContentUntilTheNextStart) {
    {
        Session session(folder, host);
        for (auto address : {"rules/first", "gone/a", "notes/same"}) session.read(address);
    }
    isOnline = true;
    {
        Session session(folder, host);
        // Without a running game, an update takes effect in the same session, as in the test
        // above. With one, it must wait for the next start.
        session.enterGame();
        Updater& updater = session.update(host, "2");
        ASSERT_TRUE(session.wait([&] { return updater.IsInitialized(); }));
        // The old content must now come from the disk, so the update must not have replaced or
        // deleted the bundles in use.
        isOnline = false;
        EXPECT_EQ(session.read("rules/first"), "old");
        EXPECT_EQ(session.read("gone/a"), "of version 1"); // the new version doesn't contain this asset
    }
    // The record already names the version of the next start, while this session still plays the
    // former one.
    EXPECT_EQ(recorded(), "2");
    // The first start changes over to the new bundles. The second one has to find this done and
    // must not undo or repeat it harmfully.
    for (int start = 0; start < 2; ++start) {
        Session session(folder, host);
        EXPECT_EQ(session.read("rules/first"), "new");
        // The asset can't be loaded any more, so read() returns the text of a failure.
        EXPECT_NE(session.read("gone/a"), "of version 1");
    }
    EXPECT_EQ(stored(), (std::vector<std::string>{"AssetCacheInfo.json", "notes.bundle", "rules.bundle"}));
}

TEST_F(Arrival, ARestartOfTheRunningGameUsesTheUpdate) {
    { Session session(folder, host); }
    pack(1, "mended"); // in the same folder on the server
    Session session(folder, host);
    session.enterGame();
    // The version number is the same as the installed one. The update must notice the change by
    // the content of the catalog.
    Updater& updater = session.update(host, "1");
    ASSERT_TRUE(session.wait([&] { return updater.IsInitialized(); }));
    EXPECT_EQ(session.read("rules/first"), "old");
    session.boot("http://" + host + "/game/"); // as a script does that enters the boot scene again
    EXPECT_EQ(session.read("rules/first"), "mended");
}

TEST_F(Arrival, ASwitchToNewBundlesCanBeInterrupted) {
    // Both doors.bundle and rules.bundle differ between the versions, so the next start has two
    // bundles to replace and can be interrupted between them.
    for (int version : {1, 2}) {
        files::write(folder / "source/doors/first.txt", "door " + std::to_string(version));
        pack(version, "rules " + std::to_string(version));
    }
    // Packing again changed the hashes of version 1, and the shipped catalog has to match what the
    // server now has.
    files::write(folder / "shipped/catalog.json", files::readText(folder / "root1/ab/catalog_1.json"));
    {
        Session session(folder, host);
        session.enterGame(); // the next start renames the new bundles
        Updater& updater = session.update(host, "2");
        ASSERT_TRUE(session.wait([&] { return updater.IsInitialized(); }));
    }
    isOnline = false;
    // Blocks the second of the two bundles, as if the program ended after it had renamed the first one.
    fs::path blocked = folder / "data/ab/rules.bundle";
    fs::remove(blocked);
    // Writing a file below this path turns rules.bundle into a folder with content, which a
    // renamed file cannot replace.
    files::write(blocked / "in the way", std::string_view());
    { Session session(folder, host); }
    fs::remove_all(blocked);
    Session session(folder, host);
    // One bundle was replaced by the blocked start and the other one has to be replaced by this
    // one. It is offline, so both must come from what the update had stored.
    EXPECT_EQ(session.read("doors/first"), "door 2");
    EXPECT_EQ(session.read("rules/first"), "rules 2");
}

TEST_F(Arrival, NewerContentWithMissingBundlesIsNotPlayed) {
    { Session session(folder, host); }
    pack(1, "mended");
    // The catalog on the server is newer and names this bundle, but a request for it is answered
    // with status 404.
    fs::remove(folder / "root1/ab/rules.bundle"); // an incomplete upload
    Session session(folder, host);
    EXPECT_EQ(session.world.logged("could not be downloaded"), 0u) << "the player would have to wait";
    EXPECT_EQ(session.read("rules/first"), "old");
}

// The services for texts and sounds start before the update is complete.
TEST_F(Arrival, AnUpdateDuringTheStartBringsItsTextsAndSounds) {
    files::write(folder / "source/ding.ogg", files::readBytes(SOURCE_FOLDER "/content/sounds/coin.ogg"));
    for (std::string version : {"1", "2"}) {
        // Each version gets its own translation, such as Fassung1 for version 1, and below its own
        // event, such as event:/1. A lookup thus shows which version the services are using.
        files::write(folder / "source/resources/multilang/german.json",
                     R"([{"id": "Version", "value": "Fassung)" + version + R"("}])");
        files::write(folder / "source/bank/first.json", R"({"buses": ["bus:/A"], "events": {"event:/)" + version +
                                                            R"(": {"clips": ["ding"], "bus": "bus:/A"}}})");
        pack(std::stoi(version), "any");
    }
    files::write(folder / "shipped/catalog.json", files::readText(folder / "root1/ab/catalog_1.json"));
    Session session(folder, host);
    auto& texts = MultiLangManager::Instance();
    texts.setLanguage("german");
    EXPECT_EQ(texts.translate("Version"), "Fassung1");
    // The bank is loaded before the update and not again after it. That event:/2 can be created
    // later means that the update has reached the loaded banks too. The same goes for the
    // language, which is set only once.
    AudioManager::Instance().LoadBanksync("bank:/first");
    auto& sounds = session.world.part<SoundEvents>();
    EXPECT_NO_THROW(sounds.create("event:/1"));
    Updater& updater = session.update(host, "2");
    ASSERT_TRUE(session.wait([&] { return updater.IsInitialized(); }));
    EXPECT_EQ(texts.translate("Version"), "Fassung2");
    EXPECT_NO_THROW(sounds.create("event:/2"));
}

TEST_F(Arrival, AnUpdateByAnotherProcessKeepsTheContentInUse) {
    {
        Session session(folder, host);
        // The other process works on the same data folder while this session is open, and it has
        // ended before the checks begin.
        pid_t other = startProgram("updates", {folder.string(), host});
        ::waitpid(other, nullptr, 0);
        EXPECT_EQ(recorded(), "2");
        // Offline, version 1 can only be read if the other process left its bundles on the disk.
        isOnline = false;
        EXPECT_EQ(session.read("rules/first"), "old");
        EXPECT_EQ(session.read("gone/a"), "of version 1");
    }
    // The first session has ended at the closing brace above, so this start may use version 2 and
    // remove what only version 1 needed.
    Session session(folder, host);
    EXPECT_EQ(session.read("rules/first"), "new");
    EXPECT_EQ(stored(), (std::vector<std::string>{"AssetCacheInfo.json", "notes.bundle", "rules.bundle"}));
}

TEST_F(Arrival, CatalogsAndVersionAreReplacedTogether) {
    {
        Session session(folder, host);
        // Blocks the version file, as if the program ended before writing it.
        fs::create_directories(folder / "data/version.bytes/in the way");
        // The blocked version file makes the last part of the update fail after its bundles have
        // arrived, so an error is expected although the network works.
        std::string why;
        Updater::Instance().UpdateError.add([&](std::string text) { why = text; });
        Updater& updater = session.update(host, "2");
        ASSERT_TRUE(session.wait([&] { return !why.empty(); })) << why;
        EXPECT_FALSE(updater.IsInitialized());
    }
    fs::remove_all(folder / "data/version.bytes");
    isOnline = false;
    Session session(folder, host);
    // This start has no server, yet it completes the replacement that was interrupted: the
    // catalogs of version 2 and its number must appear together, not one without the other.
    EXPECT_EQ(recorded(), "2");
    EXPECT_EQ(session.read("rules/first"), "new");
}

TEST_F(Arrival, AVersionIsRecordedOnceItsBundlesAreOnTheDisk) {
    { Session session(folder, host); }
    // A pipe without a reader blocks the thread that stores the bundles, like a slow disk.
    fs::path list = folder / "data/sound_bundles";
    // The name has to be free, because mkfifo() fails if a file exists.
    fs::remove(list);
    ASSERT_EQ(::mkfifo(list.c_str(), 0600), 0);
    // Opening a pipe for writing blocks until it has a reader. This reader, opened without waiting
    // for a writer, lets the program get through its start. O_CLOEXEC keeps the program from
    // inheriting the descriptor, which would leave the pipe with a reader after it is closed here.
    int reader = ::open(list.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    sent = 0;
    pid_t program = startProgram("updates", {folder.string(), host});
    // The first bytes of a bundle show that the download has begun. Closing the reader now makes
    // the next attempt to open the list for writing block.
    for (int i = 0; i < 20000 && sent == 0; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    ::close(reader);
    for (int i = 0; i < 20000 && sent < 3000000; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    // Leaves time for a version that is recorded too early to appear on the disk. Without this
    // pause, the check below could pass by chance.
    std::this_thread::sleep_for(std::chrono::seconds(1));
    // Makes sure that the missing record is due to the blocked thread and not to an unfinished
    // download.
    EXPECT_GE(sent, 3000000);
    EXPECT_EQ(recorded(), "");
    ::kill(program, SIGKILL);
    ::waitpid(program, nullptr, 0);
}

TEST_F(Arrival, ANewerApplicationUsesItsOwnContentOffline) {
    {
        Session session(folder, host);
        Updater& updater = session.update(host, "2");
        ASSERT_TRUE(session.wait([&] { return updater.IsInitialized(); }));
    }
    isOnline = false;
    // The packer's output for version 3 takes this file along, so the folder that is shipped below
    // belongs to application 1.1.0.
    files::write(folder / "source/version.bytes", std::string_view(R"({"appversion": "1.1.0"})"));
    pack(3, "third");
    fs::remove_all(folder / "shipped");
    // A packed folder has the layout of a shipped one. Unlike the fixture's own, this one contains
    // its bundles, so it can be played offline.
    fs::rename(folder / "root3", folder / "shipped");
    // The first start meets the downloaded version 2 of the older application, the second one
    // meets its own traces, and the third one follows a recorded version 3. All must prefer the
    // shipped content.
    for (int start = 0; start < 3; ++start) {
        Session session(folder, host);
        EXPECT_EQ(session.read("rules/first"), "third") << start;
        if (start == 1) VersionExtends::SaveVersionInfo("1.1.0", "3", false); // the server reports the same version
    }
    // Downloads of the newer application are kept, even if the server still reports the older one.
    pack(4, "fourth");
    isOnline = true;
    {
        Session session(folder, host);
        // update() still reports application 1.0.0, although 1.1.0 is shipped now. The next start
        // must not discard version 4 because of that.
        Updater& updater = session.update(host, "4");
        ASSERT_TRUE(session.wait([&] { return updater.IsInitialized(); }));
    }
    isOnline = false;
    Session session(folder, host);
    EXPECT_EQ(session.read("rules/first"), "fourth");
}

TEST_F(Arrival, WithoutAVersionServerNewerContentIsStillDownloaded) {
    {
        Session session(folder, host);
        for (auto address : {"rules/first", "gone/a", "notes/same"}) session.read(address);
    }
    pack(1, "mended");
    deployment().set("versionUrl", "");
    // The download that the start begins by itself fails, because rules.bundle needs far more than
    // 100000 bytes.
    breaksAfter = 100000;
    {
        Session session(folder, host);
        ASSERT_TRUE(session.wait([&] { return session.world.logged("newer content could not be downloaded") > 0; }));
        EXPECT_EQ(session.read("rules/first"), "old");
    }
    breaksAfter = -1;
    Session session(folder, host);
    // No call of update() was made here, so the test doesn't wait for the updater but reads again
    // and again until the new content is in use.
    EXPECT_TRUE(session.wait([&] { return session.read("rules/first") == "mended"; }));
}

TEST_F(Arrival, AnUpdateContinuesWhenTheNetworkReturns) {
    Session session(folder, host);
    Reachability network = Reachability::Local;
    // Captures the variable by reference, so the assignments below change what the platform
    // reports.
    session.world.part<Platform>().reachability = [&] { return network; };
    // A response that breaks early keeps the update from finishing before the network is switched
    // off.
    breaksAfter = 100000;
    sent = 0;
    Updater& updater = session.update(host, "2");
    ASSERT_TRUE(session.wait([&] { return sent > 0; }));
    network = Reachability::None;
    updater.CheckNetworkStatus();
    EXPECT_EQ(updater.GetHotState(), HotState::StopDownload);
    // The update has to survive a pause in which frames go on without a network.
    session.world.frames(100);
    breaksAfter = -1;
    // The network comes back as another kind than before, which must not keep the download from
    // resuming.
    network = Reachability::Carrier;
    updater.CheckNetworkStatus();
    EXPECT_TRUE(session.wait([&] { return updater.IsInitialized(); }));
    EXPECT_EQ(session.read("rules/first"), "new");
}

TEST_F(Arrival, ContentCanChangeOnTheServerDuringAnUpdate) {
    Session session(folder, host);
    std::string why;
    Updater::Instance().UpdateError.add([&](std::string text) { why = text; });
    breaksAfter = 100000;
    Updater& updater = session.update(host, "2");
    ASSERT_TRUE(session.wait([&] { return !why.empty(); }));
    breaksAfter = -1;
    // The number and the file names stay the same, but rules.bundle has another hash now. A part
    // of the former file may be on the disk already and must not be joined with the rest of this
    // one.
    pack(2, "newest");
    // The catalog that the failed attempt read is outdated, so the repeated one has to fetch it
    // again to learn the new hash.
    updater.StartDownLoad(); // the player tries again
    ASSERT_TRUE(session.wait([&] { return updater.IsInitialized(); }));
    EXPECT_EQ(session.read("rules/first"), "newest");
}

TEST_F(Arrival, TheRetryButtonRepeatsAFailedCatalogCheck) {
    Session session(folder, host);
    SceneObject& board = session.world.create("UpdateTip");
    SceneObject& panel = session.world.create("Panel", &board);
    // All parts of the dialog are children of the panel, so they appear and disappear with it.
    auto make = [&](const char* name) -> SceneObject& { return session.world.create(name, &panel); };
    auto& tip = board.add<UpdateTip>();
    tip.tipobj = panel;
    tip.tipText = make("Text").add<Label>();
    tip.slider = make("Slider").add<Slider>();
    tip.retryBtn = make("Retry").add<Button>();
    tip.cancleBtn = make("Cancel").add<Button>();
    tip.EndIniting();
    session.world.frames(2);
    // An incomplete upload to the server: the hash is new, but the catalog is cut off.
    auto catalog = files::readText(folder / "root2/ab/catalog_2.json");
    // Only the catalog is shortened. Its hash file still describes the whole one, so the two don't
    // match.
    files::write(folder / "root2/ab/catalog_2.json", std::string_view(catalog).substr(0, catalog.size() / 2));
    Updater& updater = session.update(host, "2");
    ASSERT_TRUE(session.wait([&] { return panel.isActive(); }));
    EXPECT_EQ(tip.tipText->text(), "Download failed. Would you like to try again?");
    EXPECT_EQ(session.read("rules/first"), "old"); // the current catalogs are unchanged
    tip.retryBtn->Press();
    EXPECT_FALSE(tip.retryBtn->object().isActive());
    // Pressing the button hides it at once. Its return therefore marks the failure of the second
    // attempt and can't be confused with the first, as the panel's state could.
    ASSERT_TRUE(session.wait([&] { return tip.retryBtn->object().isActive(); }));
    EXPECT_FALSE(updater.IsInitialized());
    files::write(folder / "root2/ab/catalog_2.json", catalog);
    tip.retryBtn->Press();
    ASSERT_TRUE(session.wait([&] { return updater.IsInitialized(); }));
    EXPECT_FALSE(panel.isActive());
    EXPECT_EQ(session.read("rules/first"), "new");

    tip.SetSize(12.5f);
    tip.SetPercent(0.5f);
    // The text is the share of the size: 0.5 of 12.5 MB is 6.25 MB.
    EXPECT_EQ(tip.tipText->text(), "Downloading...\n 6.25MB/12.50MB");
    EXPECT_EQ(tip.slider->value(), 0.5f);
}

// --- the cache

TEST_F(Arrival, AnEncryptedBundleIsStoredEncryptedAndRepairedWhenDamaged) {
    std::string secret = "the patient's secret";
    // encryptBundle() needs these settings before the first session exists. They must equal the
    // ones that Session sets, or the game couldn't decrypt the file.
    deployment().set("bundleKey", "0123456789abcdef");
    deployment().set("bundleStart", "fedcba9876543210");
    Bytes plain = Bundle::pack({{"secret.txt", Bytes(secret.begin(), secret.end())}}), file = encryptBundle(plain);
    files::write(folder / "root1/ab/deep/secret.bundle", file);
    std::string url = "http://" + host + "/game/1/deep/secret.bundle";
    // The hash and the size describe the encrypted file as it is downloaded and stored, the
    // checksum the plain bundle after decryption.
    files::write(
        folder / "shipped/catalog.json",
        format(
            R"({{"bundles": [{{"key": "deep/secret.bundle", "address": "{0}", "hash": "{1}", "size": {2}, "encrypted": true, "crc": {3}}],
                          "assets": [{{"key": "secret.txt", "bundles": [0]}]})",
            url, bundleHash(file), file.size(), crc32(plain)));
    // One start of the program. With online set to false, a successful result shows that the
    // stored copy was enough; sent counts the bundle bytes of this start alone.
    auto play = [&](bool online) {
        isOnline = online;
        sent = 0;
        Session session(folder, host);
        return session.read("secret");
    };
    EXPECT_EQ(play(true), secret);
    EXPECT_EQ(play(false), secret);
    fs::path stored = folder / "data/ab/deep/secret.bundle";
    EXPECT_EQ(files::readBytes(stored), file);
    // No file in the data folder may contain the plain text, not even a temporary or auxiliary
    // one.
    for (auto& any : files::list(folder / "data"))
        EXPECT_EQ(files::readText(any).find(secret), std::string::npos) << any;

    fs::resize_file(stored, 20);
    EXPECT_EQ(play(true), secret);
    // The shortened file is fetched again exactly once and as a whole; nothing of the 20 remaining
    // bytes is reused.
    EXPECT_EQ(sent, int64_t(file.size()));
    EXPECT_EQ(play(false), secret);
    files::write(folder / "data/ab/AssetCacheInfo.json",
                 std::string_view(R"({"keys": ["secret.bundle", "secr)")); // half written
    EXPECT_EQ(play(true), secret);

    files::write(folder / "root1/ab/deep/secret.bundle", std::string_view("<html>Welcome to our hotel</html>"));
    // Without the data folder, no earlier copy can hide the wrong answer. The web page must be
    // refused and must not be kept under the bundle's name.
    fs::remove_all(folder / "data");
    EXPECT_NE(play(true).find("Unable to load asset bundle from : " + url), std::string::npos);
    EXPECT_FALSE(fs::exists(stored));
}

TEST_F(Arrival, AFullDiskStopsAnUpdateButNotTheGame) {
    Session session(folder, host);
    // Exceeding the limit raises this signal, which would end the test program. When it is
    // ignored, the write fails with an error instead, much as on a full disk.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit former;
    ::getrlimit(RLIMIT_FSIZE, &former);
    // Limits each file to 1000000 bytes, while rules.bundle has 3 MB. The hard limit stays as it
    // was, so that the former value can be restored.
    rlimit small{1000000, former.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &small);
    EXPECT_EQ(session.read("rules/first"), "old");
    std::string why;
    Updater::Instance().UpdateError.add([&](std::string text) { why = text; });
    Updater& updater = session.update(host, "2");
    // EXPECT and not ASSERT: leaving the test here would keep the limit for all tests after it.
    EXPECT_TRUE(session.wait([&] { return !why.empty(); }));
    ::setrlimit(RLIMIT_FSIZE, &former);
    EXPECT_NE(why.find("rules.bundle could not be stored on this device"), std::string::npos) << why;
    EXPECT_EQ(recorded(), "");
    EXPECT_TRUE(files::list(folder / "data/ab/arriving").empty()); // the partial download is deleted
    updater.StartDownLoad();                                       // after the player has freed some space
    EXPECT_TRUE(session.wait([&] { return updater.IsInitialized(); }));
    EXPECT_EQ(recorded(), "2");
}

TEST_F(Arrival, AnUpdateThatDoesNotFitOnTheDiskIsNotBegun) {
    // A release with a bundle of 1000 TB.
    std::string catalog = files::readText(folder / "root2/ab/catalog_2.json");
    std::string size = std::to_string(fs::file_size(folder / "root2/ab/rules.bundle"));
    // If the size didn't occur in the catalog, the replacement would do nothing and the test would
    // check an ordinary update.
    ASSERT_NE(catalog.find(size), catalog.npos);
    catalog = replaceAll(catalog, size, "1000000000000000");
    files::write(folder / "root2/ab/catalog_2.json", catalog);
    // The hash has to fit the changed catalog, or the update would fail as with an incomplete
    // upload.
    files::write(folder / "root2/ab/catalog_2.hash", bundleHash(viewOf(catalog)));
    Session session(folder, host);
    sent = 0;
    std::string why;
    Updater::Instance().UpdateError.add([&](std::string text) { why = text; });
    session.update(host, "2");
    EXPECT_TRUE(session.wait([&] { return !why.empty(); }));
    // 1000000000000000 bytes divided by 1048576 are 953674316.4 MB.
    EXPECT_NE(why.find("953674316.4 MB could not be stored on this device: "), std::string::npos) << why;
    // The size is checked before the first request for a bundle, not when the disk is full.
    EXPECT_EQ(sent, 0);
    EXPECT_EQ(session.read("rules/first"), "old");
}

TEST_F(Arrival, BundlesThatAnotherGameHasReplacedAreNotDeleted) {
    { Session session(folder, host); }
    Session session(folder, host);
    int other = ::open((folder / "data/playing").c_str(), O_RDWR | O_CLOEXEC); // another game, started a moment ago
    // A lock belongs to the opened file, so this second descriptor counts as another game although
    // it is in the same process. Closing it gives the lock back.
    ASSERT_EQ(::flock(other, LOCK_SH), 0);
    Bytes newer = files::readBytes(folder / "root2/ab/rules.bundle");
    files::write(folder / "data/ab/rules.bundle", newer);
    // The file on the disk no longer fits this session's catalog. The session has to get the old
    // content elsewhere, here from the server, and leave the other game's file as it is.
    EXPECT_EQ(session.read("rules/first"), "old");
    EXPECT_EQ(files::readBytes(folder / "data/ab/rules.bundle"), newer);
    ::close(other);
}

TEST_F(Arrival, NothingIsStoredOutsideTheCache) {
    Session session(folder, host);
    auto cache = AssetBundleCacheManager::Instance();
    std::string root = cache->RemoteUrl;
    BundleOptions options{.hash = std::string(32, 'a')};
    // From data/ab, the first key leads to data/version.bytes. In the second, "a/.." cancels out
    // and the other two steps lead to the folder above "data".
    for (std::string key : {"../version.bytes", "a/../../../x.bundle"}) {
        EXPECT_TRUE(cache->arrival(key, options).empty()) << key;
        EXPECT_THROW(cache->SaveAssetBundle(root + key, options.hash, folder / "x"), Error) << key;
    }
    EXPECT_THROW(cache->SaveAssetBundle("http://elsewhere/x.bundle", options.hash, folder / "x"), Error);
    files::write(folder / "x", std::string_view("x"));
    cache->SaveAssetBundle(root + "/props/x.bundle", options.hash, folder / "x");
    EXPECT_TRUE(fs::exists(folder / "data/ab/props/x.bundle"));
    // The argument lists the keys to keep. As it names only y.bundle, x.bundle has to go, together
    // with its entry in the cache's list.
    cache->CleanCacheByContentKeys({"props/y.bundle"});
    EXPECT_FALSE(fs::exists(folder / "data/ab/props/x.bundle"));
    EXPECT_TRUE(cache->cacheInfo.empty());
}

TEST_F(Arrival, NamesOfFoldersMayHaveCharactersWithAMeaningInUrls) {
    // Unless they are escaped, "% " is an invalid escape, "?" begins a query and "%41" is decoded
    // to "A", so each of these requests would miss its file.
    const std::vector<std::string> names = {"50% off", "who?", "a%41"};
    for (auto& name : names) files::write(folder / "source" / name / "offer.txt", name);
    pack(1, "old");
    files::write(folder / "shipped/catalog.json", files::readText(folder / "root1/ab/catalog_1.json"));
    Session session(folder, host);
    for (auto& name : names) EXPECT_EQ(session.read(name + "/offer"), name);
}

// --- the first run

TEST_F(Arrival, CheckingTheVersionKeepsTheInstalledContent) {
    std::string answer = "<html>Welcome to our hotel</html>";
    server.Get("/version", [&](auto&, auto& response) { response.set_content(answer, "text/html"); });
    Session session(folder, host);
    auto& package = UncomporessResource::Instance();
    Updater::Instance().VersionURL = "http://" + host + "/version";
    // Records version 1, so that the checks below can tell whether a mere answer changes the
    // record.
    VersionExtends::SaveVersionInfo("1.0.0", "1", false);
    EXPECT_EQ(session.read("rules/first"), "old");
    std::string why;
    package.FirstAddressError.add([&](std::string text) { why = text; });
    // Repeats the check of the version as a new start would. The former error has to be cleared
    // first, or the wait would end at once. The result tells whether the installed bundle is still
    // there.
    auto check = [&] {
        why.clear();
        package.initState = Varnholt::Framework::InitState::None;
        package.Startup();
        EXPECT_TRUE(session.wait([&] { return !why.empty() || package.IsInitialized(); }));
        return fs::exists(folder / "data/ab/rules.bundle");
    };
    // The first answer isn't JSON, as from the login page of a public network; the second lacks
    // the application's version. Both must be reported and must leave the content alone.
    for (std::string text : {"<html>Welcome to our hotel</html>", R"({"resversion": "2", "remoteurl": "x"})"}) {
        answer = text;
        EXPECT_TRUE(check());
        EXPECT_NE(why.find("(code:DataProcessingError)"), std::string::npos) << why;
    }
    answer = R"({"appversion": "1.0.0", "resversion": "2", "remoteurl": "https://cdn.example/"})";
    EXPECT_TRUE(check());
    EXPECT_EQ(package.GetVersionInfo().resversion, "2");
    answer = R"({"appversion": "1.1.0", "resversion": "2", "remoteurl": "https://cdn.example/"})";
    EXPECT_TRUE(check()); // the old bundle is kept until the new one is downloaded
    // A newer version that was only announced isn't recorded, because nothing of it has been
    // downloaded.
    EXPECT_EQ(recorded(), "1");
    fs::remove(folder / "data/version.bytes"); // as during an unfinished update
    files::write(folder / "data/log_20200124_080000.txt", std::string_view("what went wrong"));
    files::write(folder / "data/notes.txt", std::string_view("old"));
    // Without a recorded version, the check clears old files from the data folder, but it has to
    // spare the bundles and the logs.
    EXPECT_TRUE(check());
    EXPECT_FALSE(fs::exists(folder / "data/notes.txt"));
    EXPECT_TRUE(fs::exists(folder / "data/log_20200124_080000.txt")); // logs are kept for troubleshooting
    isOnline = false;
    EXPECT_EQ(session.read("rules/first"), "old");
}

TEST_F(Arrival, TheFirstPackageInstallsItsBundles) {
    fs::path made = folder / "RemoteRes.zip";
    {
        ZipWriter zip(made);
        for (auto name : {"rules.bundle", "notes.bundle", "AssetCacheInfo.json"})
            zip.add(name, files::readBytes(folder / "root1/ab" / name));
        // The name leads out of the folder into which the package is unpacked. This entry must be
        // left out, while the others are installed.
        zip.add("../escaped.txt", Bytes(10, 'x'));
        zip.finish();
    }
    Bytes archive = files::readBytes(made);
    // The handler reads the archive at each request, so shortening it further down changes the
    // next answer. The route ignores isOnline.
    server.Get("/package", [&](auto&, auto& response) {
        response.set_content(std::string(archive.begin(), archive.end()), "application/zip");
    });
    Session session(folder, host);
    auto& package = UncomporessResource::Instance();
    package._url = "http://" + host + "/package";
    float progress = 0;
    std::string why;
    package.onUncompressProgress.add([&](float share) { progress = share; });
    package.onDownloadFail.add([&](std::string text) { why = text; });
    package.beginDownload();
    package.beginDownload(); // a second installation would replace the first one's folder
    ASSERT_TRUE(session.wait([&] { return package.IsInitialized(); }));
    session.world.frames(50);
    EXPECT_GT(progress, 1); // the ratio of the unpacked bytes to the archive's size
    EXPECT_FALSE(fs::exists(folder / "data/escaped.txt"));
    EXPECT_FALSE(fs::exists(folder / "data/RemoteRes.zip"));
    isOnline = false;
    EXPECT_EQ(session.read("rules/first"), "old");

    // Half an archive can't be unpacked, so each of the following downloads fails.
    archive.resize(archive.size() / 2);
    int attempts = 1;
    package.onDownloadFail.add([&](std::string) {
        // Begins the next attempt from within the report of a failure. The first failure raises
        // the count to 2 and starts another download, the second raises it to 3 and ends the
        // series.
        if (++attempts < 3) package.beginDownload();
    });
    package.beginDownload();
    EXPECT_TRUE(session.wait([&] { return attempts == 3; })) << why;
}

TEST_F(Arrival, ContentSurvivesAKillWhileAPackageReplacesIt) {
    { Session session(folder, host); }
    isOnline = false;
    fs::rename(folder / "data/ab", folder / "data/ab.old"); // the first of two renamings
    Session session(folder, host);
    // Only the catalog is shipped and the server is off, so the bundles can only come from the
    // renamed folder, which the start must put back.
    EXPECT_EQ(session.read("rules/first"), "old");
}

TEST_F(Arrival, TheNextAttemptAfterAFailureIsTheOnlyOne) {
    std::atomic<int> requests = 0;
    server.Get("/package", [&](auto&, auto&) {
        ++requests;
        // Keeps the request open long enough for another beginDownload() to fall into it. The
        // empty answer then fails as a package.
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
    });
    Session session(folder, host);
    auto& package = UncomporessResource::Instance();
    package._url = "ftp://" + host + "/package"; // fails before anything is sent
    // The ftp address gives the first failure, whose handler begins the only request. The call of
    // beginDownload() during that request must be ignored, and its empty answer gives the second
    // failure.
    int failures = 0;
    package.onDownloadFail.add([&](std::string) {
        package._url = "http://" + host + "/package";
        if (++failures == 1) package.beginDownload();
    });
    package.beginDownload();
    ASSERT_TRUE(session.wait([&] { return requests == 1; }));
    package.beginDownload();
    ASSERT_TRUE(session.wait([&] { return failures == 2; }));
    // A surplus attempt would show up in these frames as another request or failure.
    session.world.frames(20);
    EXPECT_EQ(requests, 1);
    EXPECT_EQ(failures, 2);
}

TEST_F(Arrival, OutdatedOrDamagedInstalledBundlesAreDownloadedAgain) {
    // The shipped catalog and version belong to version 2, but the bundles come from version 1.
    // notes.bundle is the same in both, so only rules.bundle is outdated.
    for (auto [from, to] : {std::pair{"root2/ab/catalog_2.json", "catalog.json"},
                            {"root2/ab/AssetCacheInfo.json", "ab/AssetCacheInfo.json"},
                            {"root2/version.bytes", "version.bytes"},
                            {"root1/ab/notes.bundle", "ab/notes.bundle"},
                            {"root1/ab/rules.bundle", "ab/rules.bundle"}}) // outdated, but as large as the new one
        files::write(folder / "shipped" / to, files::readText(folder / from));
    for (bool isDamaged : {false, true}) {
        if (isDamaged) damage(folder / "shipped/ab/notes.bundle"); // it was intact at the previous start
        Session session(folder, host);
        EXPECT_TRUE(fs::exists(folder / "data/ab/rules.bundle")); // before anything loads it
        // An intact shipped bundle is used where it is; a copy in the data folder appears only
        // once the shipped one is damaged.
        EXPECT_EQ(fs::exists(folder / "data/ab/notes.bundle"), isDamaged);
        EXPECT_EQ(session.read("rules/first"), "new");
        EXPECT_EQ(session.read("notes/same"), "the same");
        // The bad bundles have to be found and replaced during the start, not when an asset is
        // loaded from them.
        EXPECT_EQ(session.world.logged("digest differs"), 0u);
    }
}

TEST_F(Arrival, WithADamagedDownloadTheInstalledVersionIsPlayedUntilTheNextUpdate) {
    fs::remove_all(folder / "shipped");
    fs::copy(folder / "root1", folder / "shipped", fs::copy_options::recursive);
    {
        Session session(folder, host);
        Updater& updater = session.update(host, "2");
        ASSERT_TRUE(session.wait([&] { return updater.IsInitialized(); }));
        EXPECT_EQ(session.read("rules/first"), "new");
    }
    EXPECT_TRUE(fs::exists(folder / "data/sound_bundles")) << "the next start would hash all bundles again";
    // The damage affects a downloaded bundle in one case and a stored catalog in the other. Each
    // round ends with a complete version 2, from which the next one begins.
    for (auto damaged : {"data/ab/rules.bundle", "data/catalogs/shipped.json"}) {
        SCOPED_TRACE(damaged);
        damage(folder / damaged);
        for (bool isRepaired : {false, true}) {
            isOnline = isRepaired;
            // Without a content host, the start itself can't download a replacement. It has to
            // fall back to the shipped version 1, even online, until update() is called.
            Session session(folder, host, false);
            EXPECT_EQ(session.read("rules/first"), "old");
            if (!isRepaired) continue;
            Updater& updater = session.update(host, "2");
            ASSERT_TRUE(session.wait([&] { return updater.IsInitialized(); }));
            EXPECT_EQ(session.read("rules/first"), "new");
        }
    }
}

TEST(Unzip, RestoresPackedFoldersAndDeletesFailedArchives) {
    TestWorld world;
    struct Picky : UnzipManager::ZipCallback {
        // Empty until OnFinished() is called, which tells a missing call from a reported failure.
        std::optional<bool> finished;
        bool OnPreZip(const ZipEntry& entry) override { return !entry.name.ends_with(".tmp"); }
        void OnFinished(bool result) override { finished = result; }
    } picky;
    fs::path source = world.dataFolder / "bundles", shipped = world.dataFolder / "shipped";
    files::write(source / "a.bundle", std::string_view("first"));
    files::write(source / "deep/b.bundle", std::string_view("second"));
    files::write(source / "deep/c.tmp", std::string_view("third"));
    // One of the sources doesn't exist, so the whole archive fails: the callback hears of it and
    // no file remains.
    EXPECT_FALSE(UnzipManager::Zip({source.string(), "/no/such/file"}, (shipped / "x.zip").string(), "", &picky));
    EXPECT_EQ(picky.finished, false);
    EXPECT_FALSE(fs::exists(shipped / "x.zip"));
    fs::create_directories(shipped);
    EXPECT_TRUE(UnzipManager::Zip({source.string()}, (shipped / "RemoteRes.zip").string(), "", &picky));

    world.packagedFolder = shipped;
    auto& unzip = UnzipManager::Instance();
    unzip.Startup();
    EXPECT_TRUE(waitFor(world, [&] { return unzip.IsInitialized(); }));
    // The entries begin with the name of the packed folder, here "bundles", and are unpacked below
    // "ab".
    EXPECT_EQ(files::readText(world.dataFolder / "ab/bundles/deep/b.bundle"), "second");
    EXPECT_FALSE(fs::exists(world.dataFolder / "ab/bundles/deep/c.tmp"));
    EXPECT_FALSE(fs::exists(shipped / "RemoteRes.zip"));

    files::write(source / "mine.txt", std::string_view("kept"));
    EXPECT_TRUE(UnzipManager::Zip({(source / "a.bundle").string()}, (shipped / "more.zip").string()));
    unzip.CoUnZip("", shipped / "more.zip", source); // into a folder whose other files are kept
    // unzip is initialized already from the package above, so the deletion of the archive serves
    // as the sign that it has been unpacked.
    EXPECT_TRUE(waitFor(world, [&] { return !fs::exists(shipped / "more.zip"); }));
    EXPECT_EQ(files::readText(source / "mine.txt"), "kept");
    EXPECT_TRUE(fs::exists(world.dataFolder / "ab/bundles/deep/b.bundle"));
}

// Packages a single bundle with the application.
static UnzipManager& shipPackage(TestWorld& world) {
    world.packagedFolder = world.dataFolder / "shipped";
    fs::create_directories(world.packagedFolder);
    files::write(world.dataFolder / "a.bundle", std::string_view("first"));
    // The single file lies at the top of the archive, so it is unpacked as ab/a.bundle.
    EXPECT_TRUE(UnzipManager::Zip({(world.dataFolder / "a.bundle").string()},
                                  (world.packagedFolder / "RemoteRes.zip").string()));
    return UnzipManager::Instance();
}

TEST(Unzip, CanBeRepeatedWhenTheContentFolderWasNotReplaced) {
    TestWorld world;
    UnzipManager& unzip = shipPackage(world);
    auto start = [&] {
        unzip.startupFailure.clear();
        unzip.Startup();
        // Ends on success as well as on failure, so the callers check IsInitialized() to tell
        // which it was.
        return waitFor(world, [&] { return unzip.IsInitialized() || !unzip.startupFailure.empty(); });
    };
    // A link without a target: "ab" exists as a name but can't be used as a folder. Removing it
    // below deletes only the link.
    fs::create_directory_symlink("a disk that was removed", world.dataFolder / "ab");
    EXPECT_TRUE(start());
    EXPECT_FALSE(unzip.IsInitialized());
    fs::remove(world.dataFolder / "ab");
    EXPECT_TRUE(start());
    // The second attempt needs the package again, so the failed one must not have deleted it.
    EXPECT_TRUE(unzip.IsInitialized());
    EXPECT_EQ(files::tryReadText(world.dataFolder / "ab/a.bundle"), "first");
}

TEST(Unzip, ASecondStartKeepsTheContent) {
    TestWorld world;
    UnzipManager& unzip = shipPackage(world);
    unzip.Startup();                                             // by a script
    unzip.Startup();                                             // by the launcher
    std::this_thread::sleep_for(std::chrono::milliseconds(300)); // a slow frame
    EXPECT_TRUE(waitFor(world, [&] { return unzip.IsInitialized(); }));
    // Gives a second installation, if there were one, the chance to replace or remove the content
    // before it is checked.
    world.frames(3);
    EXPECT_EQ(files::tryReadText(world.dataFolder / "ab/a.bundle"), "first");
}

TEST(Unzip, APackageThatCannotBeDeletedIsUnpackedOnce) {
    TestWorld world;
    UnzipManager& unzip = shipPackage(world);
    fs::path package = world.packagedFolder / "RemoteRes.zip", copy = world.dataFolder / "copy.zip";
    // The package is deleted after unpacking. Putting back a copy with the same modification time
    // imitates one that couldn't be deleted.
    fs::copy_file(package, copy);
    auto time = fs::last_write_time(package);
    unzip.Startup();
    ASSERT_TRUE(waitFor(world, [&] { return unzip.IsInitialized(); }));
    fs::copy_file(copy, package);
    fs::last_write_time(package, time);
    files::write(world.dataFolder / "ab/a.bundle", std::string_view("updated"));
    // In the first round the time is unchanged, so the package must be skipped and the updated
    // content stays. The second round has a later time, so it is unpacked again and the content is
    // "first".
    for (int start = 0; start < 2; ++start) {
        unzip.Startup();
        // Waits for a fixed time, because in the first round nothing is supposed to happen that a
        // condition could detect.
        for (int i = 0; i < 30; ++i, world.frames(1)) std::this_thread::sleep_for(std::chrono::milliseconds(10));
        EXPECT_EQ(files::tryReadText(world.dataFolder / "ab/a.bundle"), start ? "first" : "updated");
        if (start == 0)
            fs::last_write_time(package, time + std::chrono::hours(1)); // the next application brings another package
    }
}
