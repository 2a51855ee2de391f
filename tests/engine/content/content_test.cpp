/*
 * Tests the way of content from a source folder through the packer into catalogs and bundles, and
 * back through content() into assets. The tests write small source files, run the packer as a
 * separate process, read its messages, and load the result from a folder or from an HTTP server on
 * this machine. The packer shares nothing with the test but files, whereas content() and
 * deployment() are global: a key that loading needs must be in deployment() first, and some tests
 * reset what they set there. The last test gives damaged bytes to Bundle directly.
 */
#include "engine/content/preload.h"
#include "engine/core/cipher.h"
#include "engine/core/settings.h"
#include "engine/graphics/texture.h"
#include "engine/reflect/describe.h"
#include "engine/reflect/json.h"
#include "tests/support/test_world.h"

#include <httplib.h>

#include <cstdlib>
#include <regex>

using namespace engine;

namespace {
// Its fields type and asset have the names of the keys by which JSON names a class or refers to an
// asset, so the reader must tell them apart. A force of 3 in a file becomes 6, which shows that
// afterLoad ran, and ran once.
class GripSettings : public StoredAsset {
public:
    float force = 1;
    std::vector<int> fingers;
    Keep<TextAsset> note;
    Keep<GripSettings> next, asset;
    int type = 0;
    void afterLoad() override { force *= 2; }
};

// Keeps plain files and the hash of each, like the game's own store.
class TestStore : public ContentStore {
public:
    explicit TestStore(std::filesystem::path folder) : folder(std::move(folder)) {}
    bool has(const std::string& address, const BundleOptions& options) override {
        // For an unknown address, operator[] adds an empty hash, so a bundle that has a hash
        // counts as not stored.
        return hashes[address] == options.hash;
    }
    std::filesystem::path place(const std::string& address, const BundleOptions&) override {
        return folder / std::filesystem::path(address).filename();
    }
    // A download arrives under its hash, beside the stored file, so the old version stays until
    // keep replaces it.
    std::filesystem::path arrival(const std::string&, const BundleOptions& options) override {
        return folder / options.hash;
    }
    void keep(const std::string& address, const BundleOptions& options) override {
        // The rename comes first and throws if it fails, so a hash is noted only for a file that
        // is in place.
        std::filesystem::rename(arrival(address, options), place(address, options));
        hashes[address] = options.hash;
    }
    std::filesystem::path folder;
    std::map<std::string, std::string> hashes;
};

struct ContentTest : testing::Test {
    TestWorld world;
    // The order matters: source and root are built from folder.
    std::filesystem::path folder = files::temporaryFolder("content"), source = folder / "source",
                          root = folder / "root";
    // What an earlier test added to the global content must go first. The destructor clears it
    // again before it deletes the files.
    ContentTest() { content().clear(); }
    ~ContentTest() override {
        content().clear();
        std::filesystem::remove_all(folder);
    }
    // Returns whether packing succeeded, and the packer's output.
    std::pair<bool, std::string> pack(const std::string& more = "") {
        std::string output = (folder / "output").string();
        int result = std::system((BUILD_FOLDER "/varnholt-pack " + source.string() + " " + root.string() + " " + more +
                                  " > " + output + " 2>&1")
                                     .c_str());
        return {result == 0, files::readText(output)};
    }
    // Writes a script, a text, a template and the deployment with a script key of 32 characters,
    // the length that the packer demands. Tests add to these files or overwrite them before they
    // pack.
    void writeSmallGame() {
        files::write(source / "deployment.json",
                     std::string_view(R"({"scriptKey": "0123456789abcdef0123456789abcdef"})"));
        files::write(source / "scripts/app/main.lua", std::string_view("return '你好'"));
        files::write(source / "notes/pen.txt", std::string_view("a pen"));
        files::write(source / "props/pen.json", std::string_view(R"({"name": "Pen", "children": [{"name": "Tip"}]})"));
    }
};
}
DESCRIBE(GripSettings, StoredAsset) { FIELDS(force, fingers, note, next, asset, type); }

TEST_F(ContentTest, PackerListsMissingTranslations) {
    writeSmallGame();
    // Texts count line by line, so "Continue\nStay" gives two ids. Neither "100 %" nor the
    // verbatim "Ida" needs a translation, but the successText does.
    files::write(source / "ui/menu.json",
                 std::string_view(R"({"components": [{"type": "engine.Label", "text": "Continue\nStay"}], "children": [
        {"components": [{"type": "engine.Label", "text": "100 %"}]}, {"components": [{"type": "engine.Label", "text": "Ida", "isVerbatim": true}]},
        {"components": [{"type": "PosMachine", "successText": "Paid"}]}]})"));
    // The string given to error isn't counted. The other one is, with its escapes undone.
    files::write(source / "scripts/app/main.lua",
                 std::string_view(R"(local well = "Well \"again\"!" if not well then error('no such word') end)"));
    // An empty value counts as lacking, so "Paid" is missing here. So are the script's text and
    // "coins", an id that no text of the game uses but the French file has. That makes the 3
    // expected below.
    files::write(
        source / "resources/multilang/german.json",
        std::string_view(
            R"([{"id": "Continue", "value": "Weiter"}, {"id": "Stay", "value": "Hier bleiben"}, {"id": "Paid", "value": ""}])"));
    files::write(
        source / "resources/multilang/french.json",
        std::string_view(
            R"([{"id": "Stay", "value": "Rester"}, {"id": "coins", "value": "sous"}, {"id": "Paid", "value": "Payé"}])"));
    files::write(source / "resources/multilang/dutch.json",
                 std::string_view(R"([{"id": "Stay", "value": "Blijf"}, {"id": "Stay", "value": "Blijven"}])"));
    files::write(source / "resources/multilang/italian.json",
                 std::string_view(R"([{"id": "Stay", "value": "Resta"}])"));
    auto [done, output] = pack();
    EXPECT_TRUE(done) << output;
    // Italian has nothing but "Stay" and lacks "Continue", "Paid", "coins" and the script's text.
    // Four texts get a line each, while the lists of three and two below stay on one line.
    EXPECT_NE(output.find("multilang/italian.json lacks 4 texts:\n  \"Well \\\"again\\\"!\",\n  "), output.npos)
        << output;
    EXPECT_NE(output.find(R"(multilang/german.json lacks 3 texts: "Well \"again\"!", "Paid", "coins")"), output.npos)
        << output;
    EXPECT_NE(
        output.find(R"(multilang/german.json loses the spaces of 1 values, such as "Hier bleiben": write \u0020)"),
        output.npos)
        << output;
    EXPECT_NE(output.find("multilang/dutch.json is left out by the game: the text id Stay comes twice"), output.npos)
        << output;
    EXPECT_NE(output.find(R"(multilang/french.json lacks 2 texts: "Well \"again\"!", "Continue")"), output.npos)
        << output;
}

TEST_F(ContentTest, PackerFindsTranslationsOfTextsWithQuotes) {
    writeSmallGame();
    // Once its escapes are undone, this literal holds two lines, which are the two ids below. A
    // comparison with the raw source text would find neither of them.
    files::write(source / "scripts/app/main.lua",
                 std::string_view(R"(return "Well again! Press \"Next\"\nor don\'t wait")"));
    files::write(source / "resources/multilang/german.json",
                 std::string_view(R"([{"id": "Well again! Press \"Next\"", "value": "Gesund!"},
                                      {"id": "or don't wait", "value": "Weiter"}])"));
    auto [done, output] = pack();
    EXPECT_TRUE(done) << output;
    EXPECT_EQ(output.find("lacks"), output.npos) << output;
}

TEST_F(ContentTest, SettingsCanBeWrittenInline) {
    // The type of next is a number and therefore the field, while the string in the inner object
    // names a class. As next names no class, it gets that of the field which holds it. Its asset
    // is an object instead of an address, so it is read as inline settings too.
    files::write(
        source / "grip.json",
        std::string_view(
            R"({"type": "GripSettings", "next": {"type": 5, "force": 3, "asset": {"type": "GripSettings", "fingers": [7, 8]}}})"));
    content().addFolder(source);
    auto next = content().load<GripSettings>("grip")->next;
    ASSERT_TRUE(next && next->asset);
    EXPECT_EQ(next->force, 6) << "afterLoad also runs for inline settings";
    EXPECT_EQ(next->type, 5);
    EXPECT_EQ(next->asset->fingers, (std::vector{7, 8}));
}

TEST_F(ContentTest, SettingsReferToOtherAssets) {
    // Addresses given to resource are relative to resources/, whereas the note is found by its
    // address from the top of the folder.
    files::write(
        source / "resources/grips/firm.json",
        std::string_view(R"({"type": "GripSettings", "force": 3, "fingers": [1, 2], "note": {"asset": "note"}})"));
    files::write(source / "note.txt", std::string_view("hold tight"));
    files::write(source / "round.json", std::string_view(R"({"type": "GripSettings", "next": {"asset": "round"}})"));
    files::write(source / "wrong.json", std::string_view(R"({"type": "GripSettings", "fingers": [1, "x"]})"));
    content().addFolder(source);
    auto firm = content().resource<GripSettings>("grips/firm");
    EXPECT_EQ(firm->force, 6);
    EXPECT_EQ(firm->name, "firm");
    EXPECT_EQ(firm->note->text, "hold tight");
    EXPECT_EQ(content().load<Asset>("resources/grips/firm.json")->name, "firm"); // the file's "type" names its class
    EXPECT_EQ(content().resources("grips", classOf<GripSettings>()).size(), 1u);
    // For an address without content, resource returns null where load throws.
    EXPECT_FALSE(content().resource<GripSettings>("grips/none"));
    // The message must tell the place as well as the reason: fingers/1 is the second finger, the
    // "x". A file that refers to itself has to end in an error, since it could never be loaded
    // completely.
    for (auto [address, why] : {std::pair{"round", "refers to itself"},
                                {"wrong", "fingers/1"},
                                {"../said", "leads out"},
                                {"gone", "no content"}}) {
        try {
            content().load<GripSettings>(address);
            ADD_FAILURE() << address;
        } catch (const Error& error) {
            EXPECT_NE(std::string(error.what()).find(why), std::string::npos) << error.what();
        }
    }
}

TEST_F(ContentTest, PackedContentReadsLikeItsFolder) {
    writeSmallGame();
    auto [packed, output] = pack();
    ASSERT_TRUE(packed) << output;
    // Loaded before the scripts are read, because they are packed encrypted and decryptScript
    // needs the key.
    deployment().load(root / "deployment.json");
    content().addFolder(root);
    EXPECT_EQ(content().load<Template>("props/pen")->instantiate(world).children().size(), 1u);
    EXPECT_EQ(content().load<TextAsset>("notes/pen")->text, "a pen");
    // Scripts are found together under "luascripts", and the key of each leaves out scripts/ and
    // the extension. Loading goes on while runUntil lets frames pass, so nothing is done yet right
    // after the call.
    auto scripts = content().beginAll({"luascripts"}, classOf<TextAsset>());
    EXPECT_FALSE(scripts->isDone());
    ASSERT_TRUE(world.runUntil([&] { return scripts->isDone(); }));
    ASSERT_EQ(scripts->results.size(), 1u) << scripts->failure;
    EXPECT_EQ(content().locations({"luascripts"})[0]->key, "app/main");
    EXPECT_EQ(textOf(decryptScript(static_cast<TextAsset*>(scripts->result())->text)), "return '你好'");

    // The packer prints a line for a bundle that it writes, so no output means that nothing was
    // packed anew. A changed note then concerns the notes bundle alone.
    EXPECT_EQ(pack().second, ""); // nothing changed
    files::write(source / "notes/pen.txt", std::string_view("a red pen"));
    EXPECT_EQ(pack().second, "notes: 1 files\n");

    std::filesystem::path bundle = root / "ab/notes.bundle";
    std::string good = files::readText(bundle), damaged = good;
    // One flipped bit must be noticed although the sources are the same. Equal sources give equal
    // bytes, so the new bundle matches the one read before.
    damaged[good.size() / 2] ^= 1;
    files::write(bundle, damaged);
    EXPECT_EQ(pack().second, "notes: 1 files\n");
    EXPECT_EQ(files::readText(bundle), good);
}

TEST_F(ContentTest, AssetsNamedInAScriptArePrefetched) {
    writeSmallGame();
    // Prefetching starts from the strings in a script and follows what they lead to: the tray is
    // named here, the pen is a child of the tray, and the dot is its texture. Nothing refers to
    // pictures/other.
    files::write(source / "scripts/rooms/tower.lua",
                 std::string_view(R"(local main = require "app.main" return {tray = "props/tray"})"));
    files::write(
        source / "props/tray.json",
        std::string_view(
            R"({"children": [{"template": "props/pen"}], "components": [{"type": "engine.RawImage", "texture": {"asset": "pictures/dot"}}]})"));
    files::write(source / "pictures/dot.png", Texture(2, 3).toPng());
    files::write(source / "pictures/other.png", Texture(2, 3).toPng());
    ASSERT_TRUE(pack().first);
    deployment().load(root / "deployment.json");
    content().addFolder(root);
    // Takes the module name as require writes it. The loop also runs work that is queued for the
    // main thread, as no frames run here that could do it.
    auto prepare = [&] {
        preloadContent({"rooms.tower"});
        while (isPreloadingContent()) mainThread().drainWithin(std::chrono::milliseconds(1));
    };
    prepare();
    for (auto name : {"props/tray.json", "props/pen.json"})
        EXPECT_TRUE(takePreloaded(name, classOf<Template>())) << name;
    EXPECT_FALSE(takePreloaded("pictures/other.png", classOf<Texture>()));

    // The templates were taken out above, so the script is prepared again before an ordinary load
    // gets its turn.
    prepare();
    auto ready = content().load<Texture>("pictures/dot");
    EXPECT_FALSE(takePreloaded("pictures/dot.png", classOf<Texture>()))
        << "the load must have taken the prefetched texture";
    // As ready still holds the texture, the next load finds that same object without anything
    // prefetched.
    clearPreloaded();
    EXPECT_EQ(content().load<Texture>("pictures/dot"), ready);
    EXPECT_EQ(ready->name, "pictures/dot");
    EXPECT_EQ(ready->height(), 3);
}

TEST_F(ContentTest, PropAndItsScriptMayShareAName) {
    writeSmallGame();
    // Both get the key props/pen, since a script's key leaves out scripts/. The requested type,
    // Template or TextAsset, decides which of them is loaded.
    files::write(source / "scripts/props/pen.lua", std::string_view("return 'ink'"));
    ASSERT_TRUE(pack().first);
    deployment().load(root / "deployment.json");
    content().addFolder(root);
    EXPECT_EQ(content().load<Template>("props/pen")->instantiate(world).name(), "Pen(Clone)");
    EXPECT_EQ(textOf(decryptScript(content().load<TextAsset>("props/pen")->text)), "return 'ink'");
}

TEST_F(ContentTest, FoldersCanBePackedEncrypted) {
    writeSmallGame();
    // The bundle keys are there from the start, yet the notes stay readable until --encrypt names
    // their folder.
    files::write(
        source / "deployment.json",
        std::string_view(
            R"({"scriptKey": "0123456789abcdef0123456789abcdef", "bundleKey": "0123456789abcdef", "bundleStart": "fedcba9876543210"})"));
    auto isReadable = [&] { return files::readText(root / "ab/notes.bundle").find("a pen") != std::string::npos; };
    ASSERT_TRUE(pack().first);
    EXPECT_TRUE(isReadable());
    // The notes haven't changed since the first run, so the option alone must make the packer
    // write their bundle again.
    auto [packed, output] = pack("--encrypt notes");
    ASSERT_TRUE(packed) << output;
    EXPECT_FALSE(isReadable());
    deployment().load(root / "deployment.json");
    content().addFolder(root);
    EXPECT_EQ(content().load<TextAsset>("notes/pen")->text, "a pen");
    EXPECT_NE(pack("--encrypt nots").second.find("has no such folder"), std::string::npos);
}

TEST_F(ContentTest, PackerNamesTheLocationOfAMistake) {
    // Each entry has a file, its text and a part of the message expected for it. Syntax mistakes
    // are located by line, wrong values by their path: children/0/template is the template of the
    // first child.
    for (auto [name, text, place] :
         {std::tuple{"scripts/a.lua", "x = 1\ny = = 2", "scripts/a.lua:2"},
          {"props/a.json", "{\n\"name\": \n}", "props/a.json, line 3"},
          {"props/a.json", "{\"name\": \"A\", \"children\": [{}, {\"name\": \"B\"}],\n\"children\": []}",
           "props/a.json, line 2: this object has \"children\" twice"},
          {"props/a.json", "{\"children\": [{},\n]}", "or a literal. Is there a comma too many before it?"},
          {"props/a.json", "{\"name\": \"A\",\n}", "expected string literal. Is there a comma too many before it?"},
          {"props/a.json", "{\"children\": [{\"name\": \"B\",\n{}]}",
           "expected string literal. Is a } missing before it?"},
          {"props/a.json", "{\n“name”: “A”}", "props/a.json, line 2: there is a special character outside of"},
          {"props/a.json", R"({"name": 5, "children": []})", "props/a.json, name: wants a text\n"},
          {"props/a.json", R"({"children": [{"template": 5}]})", "props/a.json, children/0/template: wants a text\n"},
          {"props/a.json", R"({"rotation": -20, "children": []})",
           "props/a.json, rotation: wants 3 angles in degrees\n"},
          {"props/a.json", R"({"components": [{"type": "engine.Image", "sprite": "ui/dot"}]})",
           "props/a.json, components/0/sprite: wants {\"asset\": \"ui/dot\"}\n"},
          {"ui/a.sprite", R"({"texture": 5})", "ui/a.sprite: type must be string"},
          {"settings/a.json", R"({"type": "Varnholt.VoiceChat.VoiceSettings", "Voice": {"asset": ""}})",
           "settings/a.json: "},
          {"deployment.json", R"({"scriptKey": "short"})", "deployment.json: scriptKey needs 32 characters, not 5\n"},
          {"props/b.json", R"({"children": [{"template": "props/gone"}]})",
           "props/b.json, children/0/template: there is no content at props/gone"},
          {"version.bytes", "{\"appversion\": \"1.1.0\"", "version.bytes, line 1"},
          {"version.bytes", "{\"appVersion\": \"1.1.0\"}", "version.bytes: wants {\"appversion\": "}}) {
        // One mistake at a time: a file left from the entry before would make the packer fail by
        // itself, whatever it says about the new one.
        std::filesystem::remove_all(source);
        writeSmallGame();
        files::write(source / name, std::string_view(text));
        auto [packed, output] = pack();
        EXPECT_FALSE(packed);
        EXPECT_NE(output.find(place), std::string::npos) << output;
    }
}

TEST_F(ContentTest, PackerRefusesToPackItsOwnOutput) {
    writeSmallGame();
    // The output now lies inside the source folder, where the next run would take it for content.
    // The refusal must come before the folder is made.
    root = source / "packed";
    EXPECT_FALSE(pack().first);
    EXPECT_FALSE(std::filesystem::exists(root));
}

TEST_F(ContentTest, SecretKeysAreNotPacked) {
    writeSmallGame();
    files::write(
        source / "deployment.json",
        std::string_view(R"({"scriptKey": "0123456789abcdef0123456789abcdef", "voiceSecretKey": "only ours"})"));
    ASSERT_TRUE(pack().first);
    // The game needs scriptKey, so it stays in the installed file, while voiceSecretKey is left
    // out. The first check also shows that the file isn't empty, which the second alone wouldn't
    // notice.
    std::string installed = files::readText(root / "deployment.json");
    EXPECT_NE(installed.find("0123456789abcdef"), std::string::npos);
    EXPECT_EQ(installed.find("only ours"), std::string::npos);
    // In a settings asset the key isn't left out but reported, as the asset would take it to the
    // players.
    files::write(source / "settings/voice.json",
                 std::string_view(R"({"type": "Varnholt.VoiceChat.VoiceSettings", "VoiceSecretKey": "only ours"})"));
    EXPECT_NE(pack().second.find("settings/voice.json: players would get"), std::string::npos);
}

TEST_F(ContentTest, ReadmesAndHiddenFilesAreNotPacked) {
    writeSmallGame();
    // The text is no valid JSON, so the packer would fail if it read the settings.json among these
    // as content.
    for (auto name : {".git/config", ".vscode/settings.json", "notes/.git/config", "notes/pen.json~", ".secret"})
        files::write(source / name, std::string_view("{ // no content"));
    for (auto name : {"README.md", "notes/README.md"}) files::write(source / name, std::string_view("how it is made"));
    ASSERT_TRUE(pack().first);
    EXPECT_FALSE(std::filesystem::exists(root / "README.md"));
    std::string catalog = files::readText(root / "catalog.json");
    for (auto name : {"README", ".git", ".vscode", "pen.json~", ".secret"})
        EXPECT_EQ(catalog.find(name), std::string::npos) << name;
    EXPECT_FALSE(std::filesystem::exists(root / ".secret"));
    // This one is in the output folder and not in the source. A later run must not remove it as a
    // leftover.
    files::write(root / "README.md", std::string_view("how it is played"));
    ASSERT_TRUE(pack().first);
    EXPECT_TRUE(std::filesystem::exists(root / "README.md"));
}

TEST_F(ContentTest, PackerReportsAllMistakesInOneRun) {
    // The mistakes are spread over many files, and some files have several, so the packer must go
    // on after each. Where a name is nearly right, the message ends with a known one that
    // resembles it, as in "no component engine.Boddy, but engine.Body".
    writeSmallGame();
    files::write(source / "deployment.json",
                 std::string_view(R"({"scriptKey": "0123456789abcdef0123456789abcdef", "catalogkey": "MCow"})"));
    files::write(source / "scripts/a.lua", std::string_view("x = = 1"));
    files::write(source / "scripts/b.lua", std::string_view("if"));
    files::write(source / "props/c.json",
                 std::string_view(R"({"children": [{"template": "props/gone"}, {"template": "props/lost"}]})"));
    // One object holds an unknown component, a misspelt field beside a value of the wrong type,
    // and listeners with a wrong key, operation, value or scene. Its children add a misspelt key,
    // a name that the pen's template doesn't have, and a name and a tag that lead to warnings.
    files::write(source / "scenes/shed.json", std::string_view(R"({"roots": [{"name": "Shed", "components": [
        {"type": "engine.Boddy", "mass": 1}, {"type": "engine.Body", "mas": 1, "mass": "much"},
        {"type": "Hestan.Button", "onButtonDown": [{"call": "SetActive", "vlue": true}, {"call": "SetActiv", "value": true}],
        "onButtonUp": [{"call": "SetActive", "value": "yes"}, {"call": "LoadScene", "value": "shet"}]}], "children": [
        {"template": "props/pen", "positon": [0, 1, 0], "children": [{"at": "Tipp", "active": false}]}, {"name": "PlayerStrat"},
        {"tag": "Wrold"}, {"tag": "World"}, {"tag": "Saw"}]}]})"));
    files::write(source / "settings/voice.json",
                 std::string_view(R"({"type": "Varnholt.VoiceChat.VoiceSettings", "Voice": 1})"));
    files::write(
        source / "bank/shed.json",
        std::string_view(
            R"({"buses": ["bus:/Tools"], "events": {"event:/saw": {"clips": ["notes/pe"], "bus": "bus:/Tool"}}})"));
    files::write(source / "props/broken.json", std::string_view("{\"children\": []\n\"name\": \"Broken\"}"));
    files::write(source / "props/loose.json", std::string_view("{\"name: \"Loose\"}"));
    files::write(source / "props/pen.txt", std::string_view("blue ink"));
    // The template doesn't exist, so nobody can tell whether it has a "Tip": the packer reports
    // the template and stays silent about the child. The broken template is reported at its own
    // file and not again here.
    files::write(
        source / "props/beside.json",
        std::string_view(
            R"({"template": "props/pne", "layer": "Surfaces", "components": [{"type": "engine.Body", "mas": 1}],
        "children": [{"at": "Tip"}, {"template": "props/broken"}]})"));
    files::write(source / "input/saw.action.json",
                 std::string_view(R"({"bindings": [{"path": "<Keybord>/g"}, {"up": "<Keyboard>/upArow"}]})"));
    files::write(source / "no#1/pen.txt", std::string_view("red ink"));
    // The escape ends before the r, which is no hexadecimal digit. A lone \xfc isn't valid UTF-8,
    // and the expected message repeats the byte as it is.
    files::write(source / "notes/T\xfcr.txt", std::string_view("a door")); // Latin-1
    // The shader declares _Speed, so the misspelt _Sped in wave.material can be matched with it.
    // The other material names a shader that doesn't exist.
    files::write(source / "shaders/Underwater/Shimmering.shader",
                 std::string_view("@property _Speed float 2\n@pass Forward\n@fragment\nvoid main() {}\n"));
    files::write(source / "props/wave.material",
                 std::string_view(R"({"shader": "Underwater/Shimmering", "properties": {"_Sped": 3, "_Cull": 0}})"));
    files::write(source / "props/ink.material", std::string_view(R"({"shader": "Inkk"})"));
    files::write(source / "props/crate.gltf", std::string_view(R"({"images": [{"uri": "planks.png"}]})"));
    // The box contains the lid, and the lid, written below, contains the box. The packer must
    // report the circle for both files instead of following it without end.
    files::write(source / "props/box.json",
                 std::string_view(R"({"name": "Box", "children": [{"template": "props/lid"}]})"));
    files::write(source / "props/mug.json",
                 std::string_view(R"({"name": "Mug", "componets": [{"type": "engine.Body", "mass": 1}]})"));
    files::write(source / "props/lid.json",
                 std::string_view(R"({"name": "Lid", "children": [{"template": "props/box"}]})"));
    files::write(source / "pictures/ink.png", std::string_view("\x89PNG"));
    // These functions belong to the script's own table. The packer must not mention the file,
    // although nothing defines dao.save.
    files::write(source / "scripts/own.lua",
                 std::string_view("local dao = {} function dao.load() end return dao.load() or dao.save"));
    files::write(source / "scripts/shed.lua", std::string_view(R"(-- engine.Load("in a comment")
        local saw = require "app.mian" or require("app.main")
        local text = [[ engine.Load("in a text") ]] .. "\"" .. tostring(engine.HasContent("props/later") and engine.Load("props/later"))
        function engine.Near(thing) return engine.Instantiate("props/" .. thing), engine.Instantiate("props/penn") end
        saw:GetComponent("Hestan.Grabable").OnGrabEvent:add(engine.Near)
        saw.mode = AudioManager.PlayMode.Once or AudioManager.PlayMode.Single or AudioManager.Instance.anything
        AudioManager.Instance:LoadBank("bank:/shed", saw) AudioManager.Instance:LoadBank("bank:/shedd", saw)
        saw:LoadScene("shedd", "Saw") saw:LoadScene("shed")
        AudioManager.Instance:Play("event:/saw") AudioManager.Instance:Play("event:/" .. saw) AudioManager.Instance:Play("event:/sawn")
        return Hestan.SnapZon or engine.Vector3(0, 1, 0))"));
    auto [packed, output] = pack();
    EXPECT_FALSE(packed);
    for (
        const char* mistake : {
            "props/ink.material, shader: there is no content at shaders/Inkk\n",
            "input/saw.action.json: there is no control \"<Keybord>/g\"\n",
            "input/saw.action.json: there is no control \"<Keyboard>/upArow\"\n",
            "no#1/pen.txt: it needs another name",
            "notes/T\xfcr.txt: its name isn't UTF-8",
            "props/crate.gltf: there is no content at props/planks.png\n",
            "pictures/ink.png is no picture",
            "contains itself, by way of props/lid\n",
            "contains itself, by way of props/box\n",
            "scripts/shed.lua:2: there is no content at scripts/app/mian.lua, but scripts/app/main.lua\n",
            "scripts/shed.lua:4: there is no content at props/penn, but props/pen\n",
            "scripts/shed.lua:5: there is no class Hestan.Grabable, but Hestan.Grabbable\n",
            "scripts/shed.lua:6: there is no AudioManager.PlayMode.Once",
            "scripts/shed.lua:7: there is no content at bank/shedd, but bank/shed\n",
            "scripts/shed.lua:8: there is no content at scenes/shedd, but scenes/shed\n",
            "scripts/shed.lua:9: there is no sound event:/sawn, but event:/saw\n",
            "scripts/shed.lua:10: there is no Hestan.SnapZon, but Hestan.SnapZone\n",
            "warning: scenes/shed.json: there is no PlayerStart, but PlayerStrat; players stay where they were\n",
            "warning: scenes/shed.json: nothing looks for the tag Wrold, only for World\n",
            "warning: props/wave.material: Underwater/Shimmering has no property _Sped, but _Speed\n",
            "warning: deployment.json: there is no setting catalogkey, but catalogKey\n",
            "scripts/a.lua:1",
            "scripts/b.lua:1",
            "props/gone",
            "props/lost",
            "settings/voice.json, Voice: ",
            "scenes/shed.json, roots/0/components/0: there is no component engine.Boddy, but engine.Body\n",
            "scenes/shed.json, roots/0/components/1/mas: engine.Body has no such field, but mass\n",
            "scenes/shed.json, roots/0/components/1/mass: wants a number",
            "Shed has no operation SetActiv, but SetActive\n",
            "a listener has no vlue, but value\n",
            "roots/0/components/2/onButtonUp/0: SetActive doesn't accept the text \"yes\"\n",
            "roots/0/components/2/onButtonUp/1/value: there is no content at scenes/shet, but scenes/shed\n",
            "scenes/shed.json, roots/0/children/0: an object has no positon, but position\n",
            "scenes/shed.json, roots/0/children/0/children/0: Pen has nothing named \"Tipp\", but Tip\n",
            "bank/shed.json, events/event:/saw: there is no content at notes/pe, but notes/pen\n",
            "no bank has the bus bus:/Tool, but bus:/Tools\n",
            "props/broken.json, line 2: syntax error while parsing object - unexpected string literal; expected '}'. Is a comma missing before it?\n",
            "props/loose.json, line 1: syntax error while parsing object separator - invalid literal; last read: '\"name: \"L'; expected ':'\n",
            "props/mug.json: an object has no componets, but components\n",
            "props/beside.json, template: there is no content at props/pne, but props/pen\n",
            "props/beside.json, layer: there is no layer \"Surfaces\", but Surface\n",
            "props/beside.json, components/0/mas: ",
        })
        EXPECT_NE(output.find(mistake), std::string::npos) << mistake << "\nis missing in\n" << output;
    // These would repeat a mistake that is reported elsewhere, or complain about something
    // correct. The tag Saw, for one, is named in a LoadScene of shed.lua.
    for (const char* echo :
         {"named \"Tip\"", "props/broken, line", "shed.lua:1:", "shed.lua:3:", "own.lua", "tag Saw", "tag World"})
        EXPECT_EQ(output.find(echo), std::string::npos) << output;
}

TEST_F(ContentTest, PackerWarnsAboutItemsThatLackAComponent) {
    writeSmallGame();
    std::filesystem::copy(SOURCE_FOLDER "/content/shaders", source / "shaders",
                          std::filesystem::copy_options::recursive);
    files::write(source / "toys/ball.glb", files::readBytes(SOURCE_FOLDER "/content/models/rubber_ball.glb"));
    // Only ghost, mug and hollow deserve a warning. The balloon can't fall without gravity, the
    // rung is climbed and not moved, the knob has the Body of its parent, and the cube's
    // MeshCollider may do without a "mesh" because the object has a MeshFilter and a component
    // that makes a shape.
    files::write(source / "scenes/toys.json", std::string_view(R"({"name": "Toys", "children": [
        {"name": "ghost", "template": "toys/ball.glb", "components": [{"type": "engine.Body"}]},
        {"name": "hollow", "template": "toys/ball.glb", "components": [{"type": "engine.Body"}, {"type": "engine.MeshCollider"}]},
        {"name": "ball", "template": "toys/ball.glb", "components": [{"type": "engine.Body"}, {"type": "engine.SphereCollider"}]},
        {"name": "balloon", "template": "toys/ball.glb", "components": [{"type": "engine.Body", "usesGravity": false}]},
        {"name": "mug", "components": [{"type": "Hestan.Grabbable"}]},
        {"name": "rung", "components": [{"type": "Hestan.Climbable"}]},
        {"name": "lid", "components": [{"type": "engine.Body"}], "children": [{"name": "knob", "components": [{"type": "Hestan.Grabbable"}]}]},
        {"name": "cube", "components": [{"type": "engine.MeshFilter"}, {"type": "Plastrel_ProceduralPrimitives"},
            {"type": "engine.MeshRenderer"}, {"type": "engine.Body"}, {"type": "engine.MeshCollider"}]}]})"));
    auto [packed, output] = pack();
    // Warnings alone let the packing succeed.
    EXPECT_TRUE(packed) << output;
    for (const char* warning : {"warning: scenes/toys.json: ghost has no collider and falls through the floor\n",
                                "warning: scenes/toys.json: mug has no engine.Body, so hands can't move it\n",
                                "warning: scenes/toys.json: without a \"mesh\", the engine.MeshCollider of hollow has"})
        EXPECT_NE(output.find(warning), std::string::npos) << warning << output;
    // This searches the whole output, so even a message that mentions toys/ball.glb would count as
    // one about the ball.
    for (const char* solid : {"ball", "balloon", "rung", "knob", "cube"})
        EXPECT_EQ(output.find(solid), std::string::npos) << output;
}

// Returns the names that the pattern's first group matches in the code.
static std::set<std::string> namesInCode(const std::regex& pattern) {
    std::set<std::string> names;
    for (std::string layer : {"engine", "game", "main"})
        for (auto& file : files::list(std::filesystem::path(SOURCE_FOLDER) / layer, ".cpp")) {
            // The matches point into this string, so it must outlive the loop over them; the set
            // gets copies. Names that are read in a header alone aren't found.
            std::string code = files::readText(file);
            for (std::sregex_iterator found(code.begin(), code.end(), pattern), end; found != end; ++found)
                names.insert((*found)[1]);
        }
    return names;
}

// The packer reports settings and tags that it doesn't know as misspelt, so it must know all that the code reads.
TEST_F(ContentTest, PackerAndReadmeKnowEverySetting) {
    // Matches calls such as deployment().text("dataFolder"), so a setting that is read in another
    // way escapes this test. The count below guards against a pattern that no longer fits the
    // code, with which the loop would check nothing.
    auto names = namesInCode(std::regex(R"re((?:deployment\(\)\.text|address|secret)\("(\w+)")re"));
    EXPECT_GT(names.size(), 20u);
    std::string guide = files::readText(SOURCE_FOLDER "/main/README.md");
    Json settings;
    for (auto& name : names) {
        EXPECT_NE(guide.find("`" + name + "`"), guide.npos) << name;
        settings[name] = "";
    }
    files::write(source / "deployment.json", settings.dump());
    // Whether the packing succeeds doesn't matter here, only that no setting is called unknown.
    std::string output = pack().second;
    EXPECT_EQ(output.find("there is no setting"), output.npos) << output;
}

TEST_F(ContentTest, PackerKnowsTheTagsThatClassesLookFor) {
    // Finds the tags that are compared with tag() or given to findByTag. Each of them becomes an
    // object of one scene, which is then packed.
    auto tags = namesInCode(std::regex(R"re((?:tag\(\) [!=]= |findByTag\()"(\w+)")re"));
    EXPECT_GT(tags.size(), 8u);
    Json objects;
    for (auto& tag : tags) objects.push_back({{"tag", tag}});
    writeSmallGame();
    files::write(source / "scenes/shed.json", Json{{"roots", objects}}.dump());
    auto [packed, output] = pack();
    EXPECT_TRUE(packed);
    EXPECT_EQ(output.find("nothing looks for"), output.npos) << output;
}

// Some editors start a file with a byte order mark, and end its lines with CR LF.
TEST_F(ContentTest, FilesOfAllEditorsAreRead) {
    writeSmallGame();
    // The sprite below refers to this picture, so the packing would fail without it.
    files::write(source / "pictures/dot.png", Texture(2, 3).toPng());
    // One script, template, sprite and shader, each with the mark in front. A reader that took the
    // mark for a part of the text would fail at the first character.
    for (auto [name, text] :
         {std::pair{"scripts/gameplay/tent.lua", "return\r\n1"},
          {"props/tent.json", "{\r\n\"name\": \"Tent\", \"children\": []}"},
          {"pictures/part.sprite", "{\"texture\": \"pictures/dot\",\r\n\"rect\": [0, 0, 1, 1]}"},
          {"shaders/Tent.shader",
           "// a tent's\r\n@pass Forward\r\n@vertex\r\nvoid main() {}\r\n@fragment\r\nvoid main() {}\r\n"}})
        files::write(source / name, std::string_view("\xef\xbb\xbf" + std::string(text)));
    auto [packed, output] = pack();
    EXPECT_TRUE(packed) << output;
}

TEST_F(ContentTest, FileExtensionsAreOptionalInAddresses) {
    writeSmallGame();
    content().addFolder(source);
    auto pen = content().load<Template>("props/pen");
    // Compares the objects themselves: both spellings must lead to one asset, not to two equal
    // ones.
    EXPECT_EQ(pen, content().load<Template>("props/pen.json"));
}

TEST_F(ContentTest, AssetsHaveTheTypeThatTheirFileNames) {
    writeSmallGame();
    files::write(source / "scenes/ward.json", std::string_view(R"({"roots": [{"name": "Bed"}]})"));
    // A type in the file decides the class. The pen and the ward name none and become templates.
    files::write(source / "notes/dance.json",
                 std::string_view(R"({"type": "engine.MusicTrack", "music": "event:/dance"})"));
    content().addFolder(source);
    EXPECT_EQ(classOf(*content().load<Asset>("notes/dance")).name, "engine.MusicTrack");
    EXPECT_TRUE(dynamic_cast<Template*>(content().load<Asset>("props/pen").get()));
    EXPECT_TRUE(dynamic_cast<Template*>(content().load<Asset>("scenes/ward").get()));
}

// An attacker who controls the server or the connection doesn't have the private key.
TEST_F(ContentTest, OnlySignedCatalogsAreAcceptedOnceAKeyIsSet) {
    writeSmallGame();
    // Runs a command inside the test's folder, so that it can name its files without a path, and
    // drops its error output.
    auto run = [&](const std::string& command) {
        return std::system(("cd " + folder.string() + " && " + command + " 2> /dev/null").c_str()) == 0;
    };
    for (std::string name : {"ours", "theirs"})
        ASSERT_TRUE(run("openssl genpkey -algorithm ed25519 -out " + name + ".pem && openssl pkey -in " + name +
                        ".pem -pubout -outform DER | base64 -w0 > " + name + ".txt"));
    // The first is our public key as text, the second the path of the other private key.
    std::string key = files::readText(folder / "ours.txt"), theirs = (folder / "theirs.pem").string();
    files::write(source / "deployment.json",
                 Json{{"scriptKey", "0123456789abcdef0123456789abcdef"}, {"catalogKey", key}}.dump());
    EXPECT_NE(pack("--remote 127.0.0.1/cdn").second.find("begins with https://, not 127.0.0.1/cdn"), std::string::npos);
    std::string remote = "--remote https://127.0.0.1/cdn --version 7";
    EXPECT_NE(pack(remote).second.find("is not signed"), std::string::npos); // players would refuse the catalog
    EXPECT_NE(pack(remote + " --sign " + theirs).second.find("signed by somebody else"), std::string::npos);
    std::filesystem::copy_file(folder / "ours.pem", source / "ours.pem");
    EXPECT_NE(pack(remote + " --sign " + (source / "ours.pem").string()).second.find("players would get the key"),
              std::string::npos);
    std::filesystem::remove(source / "ours.pem");
    auto [packed, output] = pack(remote + " --sign " + (folder / "ours.pem").string());
    ASSERT_TRUE(packed) << output;

    // So far the key stood in files for the packer; verify runs in this process and takes it from
    // deployment().
    deployment().set("catalogKey", key);
    std::string good = files::readText(root / "ab/catalog_7.json"), plain = files::readText(root / "catalog.json");
    EXPECT_EQ(files::readText(root / "ab/catalog_7.hash"), bundleHash(viewOf(good)));
    EXPECT_NO_THROW(Catalog::verify(good, "remote"));
    EXPECT_EQ(Catalog::parse(good, "remote")->keys.size(), Catalog::parse(plain, "own")->keys.size());
    std::string changed = replaceAll(good, "notes/pen.txt", "notes/pin.txt");
    // None of these may pass: the unsigned catalog, one changed after it was signed, one signed
    // with another key, one that lacks its last character, and one with something appended. On
    // failure the end of the text is shown, as the signature stands there.
    for (std::string bad :
         {plain, changed, Catalog::sign(plain, theirs), good.substr(0, good.size() - 1), good + "\n// signed "})
        EXPECT_THROW(Catalog::verify(bad, "remote"), Error)
            << bad.substr(bad.size() - std::min<size_t>(bad.size(), 120));
    // Without a key, no signature is asked for. The reset also keeps the key away from tests that
    // run later in this process.
    deployment().set("catalogKey", "");
    EXPECT_NO_THROW(Catalog::verify(plain, "remote"));
}

// Two games on the same host must not accept each other's catalogs, even if the signature is valid.
TEST_F(ContentTest, AnotherGamesCatalogIsRefused) {
    writeSmallGame();
    files::write(source / "deployment.json",
                 std::string_view(R"({"scriptKey": "0123456789abcdef0123456789abcdef", "dataFolder": "the_hum"})"));
    std::string key = (folder / "key.pem").string();
    ASSERT_EQ(std::system(("openssl genpkey -algorithm ed25519 -out " + key).c_str()), 0);
    // The first round packs without a signature, the second with one. The name of the game must be
    // checked in both.
    for (std::string more : {"", " --sign "}) {
        auto [packed, output] = pack("--remote https://127.0.0.1/cdn --version 7" + more + (more.empty() ? "" : key));
        ASSERT_TRUE(packed) << output;
        std::string catalog = files::readText(root / "ab/catalog_7.json");
        deployment().set("dataFolder", "the_hum");
        EXPECT_NO_THROW(Catalog::verify(catalog, "remote"));
        deployment().set("dataFolder", "the_drum");
        try {
            Catalog::verify(catalog, "remote");
            ADD_FAILURE();
        } catch (const Error& error) {
            EXPECT_STREQ(error.what(), "the catalog remote belongs to another game, the_hum: this one is the_drum");
        }
        // Catalogs of older releases don't name their game.
        EXPECT_NO_THROW(Catalog::verify(files::readText(root / "catalog.json"), "remote"));
    }
    // Later tests in this process share the setting.
    deployment().set("dataFolder", "varnholt");
}

TEST_F(ContentTest, RemoteContentIsCheckedStoredAndUpdated) {
    writeSmallGame();
    httplib::Server server;
    // An idle connection is dropped after 1 s, so stopping the server doesn't wait long for it.
    server.set_keep_alive_timeout(1);
    int port = server.bind_to_any_port("127.0.0.1");
    // Atomic because the server's threads count while the test reads.
    std::atomic<int> bundleRequests = 0;
    // Reads the file anew for each request, so a later pack puts its release online at once.
    // Requests for bundles are counted even if they end in a 404.
    server.Get("/cdn/(.*)", [&](auto& request, auto& response) {
        auto text = files::tryReadText(root / "ab" / std::string(request.matches[1]));
        bundleRequests += std::string(request.matches[1]).ends_with(".bundle");
        if (text) response.set_content(*text, "application/octet-stream");
        else response.status = 404;
    });
    // The port is bound already, so requests that come before this thread runs wait instead of
    // being refused.
    std::thread thread([&] { server.listen_after_bind(); });
    std::string remote = "--remote http://127.0.0.1:" + std::to_string(port) + "/cdn --version 7";
    ASSERT_TRUE(pack(remote).first);
    // The program was shipped with the remote catalog and no bundles.
    auto shipped = folder / "shipped";
    files::write(shipped / "catalog.json", files::readText(root / "ab/catalog_7.json"));
    content().addFolder(shipped);
    content().catalogFolder = folder / "catalogs";
    content().store = std::make_shared<TestStore>(folder / "shelf");
    content().start().wait();

    EXPECT_GT(content().downloadSize({"notes/pen.txt", "notes.bundle"}), 0u);
    auto download = content().download({"notes/pen.txt"});
    ASSERT_TRUE(world.runUntil(
        [&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            return download->isDone();
        },
        100));
    EXPECT_EQ(download->status, LoadStatus::Succeeded) << download->failure;
    EXPECT_EQ(content().downloadSize({"notes/pen.txt"}), 0u);
    EXPECT_EQ(content().load<TextAsset>("notes/pen")->text, "a pen");
    // One request served both the download and the load, which found the bundle in the store.
    EXPECT_EQ(bundleRequests, 1);
    EXPECT_EQ(content().begin<Template>("props/pen")->wait().status,
              LoadStatus::Succeeded); // `wait` loads the template without running frames

    // The shipped catalog is the one on the server, so there is nothing to update yet.
    EXPECT_TRUE(content().findUpdates().wait().empty());
    files::write(source / "notes/pen.txt", std::string_view("a blue pen"));
    ASSERT_TRUE(pack(remote).first);
    auto updates = content().findUpdates().wait();
    ASSERT_EQ(updates.size(), 1u);
    content().update(updates).wait();
    // A new release comes into use in three steps: update fetches its catalog, download its
    // bundles, and switchToNewest changes over. Until the last step succeeds, loads are answered
    // from the old release.
    EXPECT_FALSE(content().switchToNewest(true)); // the new release's bundles aren't downloaded yet
    EXPECT_EQ(content().load<TextAsset>("notes/pen")->text, "a pen");
    EXPECT_EQ(content().download(content().newest()[0]->keys)->wait().status, LoadStatus::Succeeded);
    // The new release changes the notes and not the pen, and the pen is still held here. The
    // switch must not lead to a second copy of it.
    Keep<Template> inUse = content().load<Template>("props/pen");
    EXPECT_TRUE(content().switchToNewest(true));
    EXPECT_EQ(content().load<TextAsset>("notes/pen")->text, "a blue pen");
    EXPECT_EQ(content().load<Template>("props/pen"), inUse) << "scripts find the asset that the game uses";

    files::write(source / "notes/pen.txt", std::string_view("a bad pen"));
    ASSERT_TRUE(pack(remote).first);
    // With the extra byte, the bundle is no longer what its catalog describes. The download fails,
    // and without all bundles the switch is refused.
    files::append(root / "ab/notes.bundle", "x");
    content().update(updates).wait();
    auto bad = content().download(content().newest()[0]->keys);
    bad->wait();
    EXPECT_EQ(bad->status, LoadStatus::Failed);
    EXPECT_FALSE(content().switchToNewest(true));
    EXPECT_EQ(content().load<TextAsset>("notes/pen")->text, "a blue pen");
    EXPECT_NE(bad->failure.find("Unable to load asset bundle from : "), std::string::npos) << bad->failure;
    files::write(root / "ab/catalog_7.json", std::string_view("{}")); // an incomplete upload: the current catalog stays
    files::write(root / "ab/catalog_7.hash", std::string_view("0123"));
    EXPECT_THROW(content().update(updates).wait(), Error);
    EXPECT_EQ(content().load<Template>("props/pen")->name, "Pen");
    // The thread returns from listening only after the stop, so this order is needed. It must be
    // joined before it goes out of scope, or the program would be terminated.
    server.stop();
    thread.join();
}

TEST_F(ContentTest, LoadsShareADownloadAlsoWhenItIsRepeated) {
    writeSmallGame();
    files::write(source / "notes/cap.txt", std::string_view("a cap"));
    httplib::Server server;
    server.set_keep_alive_timeout(1);
    int port = server.bind_to_any_port("127.0.0.1");
    std::atomic<int> bundleRequests = 0;
    std::atomic<bool> isBusy = false;
    server.Get("/cdn/(.*)", [&](auto& request, auto& response) {
        std::string name = request.matches[1];
        // For a bundle, the comma expression counts the request and then reads and clears the flag
        // in one step, so one request gets the 503 even if two arrive together. For other files &&
        // stops before it.
        if (name.ends_with(".bundle") && (++bundleRequests, isBusy.exchange(false))) response.status = 503;
        else response.set_content(files::readText(root / "ab" / name), "application/octet-stream");
    });
    std::thread thread([&] { server.listen_after_bind(); });
    ASSERT_TRUE(pack("--remote http://127.0.0.1:" + std::to_string(port) + "/cdn --version 7").first);
    auto shipped = folder / "shipped";
    files::write(shipped / "catalog.json", files::readText(root / "ab/catalog_7.json"));
    // In the second round the store would lie below catalog.json, which is a file, so nothing can
    // be stored. No request gets a 503 then, and the loads must succeed all the same.
    for (bool canStore : {true, false}) {
        content().clear();
        content().addFolder(shipped);
        content().store = std::make_shared<TestStore>(canStore ? folder / "shelf" : shipped / "catalog.json/below");
        content().start().wait();
        bundleRequests = 0;
        isBusy = canStore;
        // Both notes are in one bundle. If the loads didn't share it, the first round would take
        // three requests: the refused one, its repetition, and one for the other note.
        auto pen = content().begin<TextAsset>("notes/pen.txt"), cap = content().begin<TextAsset>("notes/cap.txt");
        ASSERT_TRUE(world.runUntil(
            [&] {
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
                return pen->isDone() && cap->isDone();
            },
            100));
        for (auto& loading : {pen, cap}) EXPECT_EQ(loading->status, LoadStatus::Succeeded) << loading->failure;
        EXPECT_EQ(bundleRequests, 2);
    }
    server.stop();
    thread.join();
}

TEST_F(ContentTest, ServerCannotBringBackAnOlderRelease) {
    writeSmallGame();
    std::string key = (folder / "key.pem").string();
    ASSERT_EQ(std::system(("openssl genpkey -algorithm ed25519 -out " + key + " && openssl pkey -in " + key +
                           " -pubout -outform DER | base64 -w0 > " + key + ".txt")
                              .c_str()),
              0);
    files::write(
        source / "deployment.json",
        Json{{"scriptKey", "0123456789abcdef0123456789abcdef"}, {"catalogKey", files::readText(key + ".txt")}}.dump());
    httplib::Server server;
    server.set_keep_alive_timeout(1);
    // Bound before the packing, because the port becomes a part of the address that the packer is
    // given.
    int port = server.bind_to_any_port("127.0.0.1");
    std::string release = "--remote http://127.0.0.1:" + std::to_string(port) + "/cdn --version 7 --sign " + key;
    auto [packed, output] = pack(release);
    ASSERT_TRUE(packed) << output;
    // Follows the first pack, which creates the folder: a mount point that doesn't exist is
    // refused.
    server.set_mount_point("/cdn", (root / "ab").string());
    std::thread thread([&] { server.listen_after_bind(); });
    deployment().set("catalogKey", files::readText(key + ".txt"));
    content().addFolder(root);
    content().start().wait();
    std::string present = content().newest()[0]->hash;
    // Both catalogs have a valid signature; one is a second older than the present catalog, one a
    // second newer. The older one comes first, while the present hash is still the newest, and
    // must be ignored.
    for (int later : {-1, 1}) {
        Json other = parseJson(files::readText(root / "catalog.json"), "catalog.json");
        other["signedAt"] = other["signedAt"].get<int64_t>() + later;
        std::string text = Catalog::sign(other.dump(), key), hash = bundleHash(viewOf(text));
        files::write(root / "ab/catalog_7.json", text);
        files::write(root / "ab/catalog_7.hash", hash);
        content().update(content().findUpdates().wait()).wait();
        EXPECT_EQ(content().newest()[0]->hash, later > 0 ? hash : present);
    }
    // A release is newer than the one before, even if the clock was an hour ahead at that time.
    Json former = parseJson(files::readText(root / "catalog.json"), "catalog.json");
    // The packer finds this time in its former output and must go beyond it. If it just took the
    // clock's time, players would ignore the new release as an older one.
    former["signedAt"] = unixTime() + 3600;
    files::write(root / "catalog.json", former.dump());
    EXPECT_TRUE(pack(release).first);
    EXPECT_GT(parseJson(files::readText(root / "catalog.json"), "catalog.json")["signedAt"], former["signedAt"]);
    deployment().set("catalogKey", "");
    server.stop();
    thread.join();
}

TEST_F(ContentTest, SilentServerDelaysTheStartOnlyBriefly) {
    writeSmallGame();
    httplib::Server silent; // accepts connections, but never answers
    // Nothing calls listen_after_bind: the system takes the connection, but no answer follows. No
    // thread is started, so there is none to stop either.
    int port = silent.bind_to_any_port("127.0.0.1");
    ASSERT_TRUE(pack("--version 3 --remote http://127.0.0.1:" + std::to_string(port) + "/cdn").first);
    EXPECT_NE(files::readText(root / "version.bytes").find(R"("resversion":"3")"), std::string::npos);
    // This folder has its bundles, so the start can go on with them when no answer comes.
    content().addFolder(root);
    auto begun = std::chrono::steady_clock::now();
    content().start().wait();
    EXPECT_LT(std::chrono::steady_clock::now() - begun, std::chrono::seconds(10)); // the usual timeout is half a minute
    EXPECT_EQ(content().load<TextAsset>("notes/pen")->text, "a pen");
    // Nothing can be loaded without the bundles. Only the first load waits for the server.
    files::write(folder / "bare/catalog.json", files::readText(root / "ab/catalog_3.json"));
    content().clear();
    content().addFolder(folder / "bare");
    begun = std::chrono::steady_clock::now();
    for (int i = 0; i < 3; ++i) EXPECT_THROW(content().load<Asset>("notes/pen"), Error);
    EXPECT_LT(std::chrono::steady_clock::now() - begun, std::chrono::seconds(5));
    // The version is written without a remote address too.
    ASSERT_TRUE(pack("--version 4").first);
    EXPECT_NE(files::readText(root / "version.bytes").find(R"("resversion":"4")"), std::string::npos);
}

TEST(Bundle, RefusesDamagedFiles) {
    Bytes good = Bundle::pack({{"a", Bytes(100, 'a')}, {"b", {}}});
    EXPECT_EQ(Bundle::open(good, {}, "good")->read("a").size(), 100u);
    // Hash and crc are compared if the options give them; the line above opens the same bytes with
    // neither.
    EXPECT_THROW(Bundle::open(good, {.hash = std::string(32, '0')}, "other"), Error);
    // Tries each length from 0 to one byte short of the whole, so there is no place at which a cut
    // goes unnoticed.
    for (size_t size = 0; size < good.size(); ++size)
        EXPECT_THROW(Bundle::open(Bytes(good.begin(), good.begin() + ptrdiff_t(size)), {}, "cut"), Error);
    EXPECT_NO_THROW(Bundle::open(good, {.crc = engine::crc32(good)}, "good"));
    EXPECT_THROW(Bundle::open(good, {.crc = engine::crc32(good) + 1}, "other"), Error);
    Bytes endless = good; // the end of its first file exceeds 64 bits
    // Eight bytes of 255 make the largest 64-bit number. A sum with it wraps around to a small
    // one, which a plain comparison with the size of the bundle would accept.
    std::fill_n(endless.begin() + 20, 8, uint8_t(255));
    EXPECT_THROW(Bundle::open(endless, {}, "endless"), Error);
    // The fixed seed gives the same damage in each run, so a failure can be repeated.
    chance().setSeed(1);
    // Damaged sizes and offsets must not cause reads past the end.
    for (int i = 0; i < 20000; ++i) {
        // The bundle may turn out readable or be refused with an Error, and both are fine. A crash
        // or another kind of exception is not.
        Bytes bad = good;
        for (int k = 0; k < 3; ++k) bad[size_t(chance().range(0, 50))] = uint8_t(chance().range(0, 256));
        try {
            auto bundle = Bundle::open(bad, {}, "bad");
            for (auto& name : bundle->names()) bundle->read(name);
        } catch (const Error&) {}
    }
}
