/*
 * Covers the panels around the start of the game, and the texts and fonts they use. The fixture
 * mounts the content folder and instantiates panels by address; tests then raise the events or
 * press the buttons a panel reacts to, let the world run and look at what is shown. String tables
 * are put into the content under fixed names, and must be there before MultiLangManager reads
 * them. Panels share singletons such as Updater and UIWaiting::Instance, so some tests destroy one
 * panel before they create the next.
 */
#include "engine/graphics/gl/display.h"
#include "engine/platform/platform.h"
#include "engine/script/vm.h"
#include "engine/ui/controls.h"
#include "game/app/game_launch.h"
#include "game/arrival/update_tip.h"
#include "game/ui/fade_controller.h"
#include "game/ui/language_font_setting.h"
#include "game/ui/multi_lang_manager.h"
#include "game/ui/ui_safe_message.h"
#include "game/ui/ui_waiting.h"
#include "tests/support/player.h"

using namespace engine;

struct StartUpPanelsTest : testing::Test {
    // The comma expression adds the folder while members are initialised. It stands before the
    // world, so the content is available when the world is constructed.
    bool hasContent = (content().addFolder(SOURCE_FOLDER "/content"), true);
    GameWorld world;
    SceneObject& createPanel(const char* address) { return content().load<Template>(address)->instantiate(world); }
};

TEST_F(StartUpPanelsTest, TheNoticeStartsTheGameOnce) {
    auto& launcher = world.create("Boot").add<Varnholt::GameLaunch>();
    launcher.setEnabled(false); // keeps it from starting the game
    // The disabled component is entered as the running launcher by hand, because it does not start
    // by itself here.
    Varnholt::Launcher::running = Ref<Varnholt::Launcher>(launcher);
    Vm vm;
    // The hotfix replaces BeginEnterGame with a Lua function that counts its calls, so the test
    // can see the game being entered without entering it.
    vm.run("entered = 0 hotfix(Varnholt.GameLaunch, 'BeginEnterGame', function() entered = entered + 1 end)");
    auto entered = [&] { return vm.global("entered").whole(); };
    // The first pass leaves the notice alone, the second confirms it with a button after one
    // second. Both must fade out and enter the game exactly once.
    for (bool confirms : {false, true}) {
        vm.setGlobal("entered", 0);
        SceneObject& notice = createPanel("ui/notice");
        auto& group = *notice.get<CanvasGroup>();
        // Unattended, the notice is still fully opaque at 2.9 s. At 3.5 s its alpha is near 0.5,
        // which fits a fade of one second that begins at about three.
        world.run(confirms ? 1.0 : 2.9);
        EXPECT_EQ(group.alpha, 1);
        if (confirms) world.input->AButtonDown = true;
        world.run(0.2);
        world.input->AButtonDown = false;
        world.run(0.4);
        EXPECT_NEAR(group.alpha, 0.5f, 0.2f);
        // A second press in the middle of the fade must neither enter the game early nor enter it
        // twice.
        world.input->AButtonDown = true;
        world.frames(1);
        world.input->AButtonDown = false;
        EXPECT_EQ(entered(), 0);
        world.run(0.6);
        EXPECT_EQ(group.alpha, 0);
        EXPECT_EQ(entered(), 1);
        // Longer than the unattended delay, so a timer left over after the button press would show
        // up as a second entry.
        world.run(4);
        EXPECT_EQ(entered(), 1) << "confirmed by " << (confirms ? "a button" : "nobody");
        notice.destroyNow();
    }
}

TEST_F(StartUpPanelsTest, TheNoticeSpeaksOfTheRoomOnlyWithAHeadset) {
    SceneObject* notice = nullptr;
    auto text = [&] {
        std::string all;
        for (const char* name : {"Text", "ScreenText"})
            if (SceneObject* one = notice->child(name); one && one->isActive()) all += one->get<Label>()->text();
        return all;
    };
    // The notice is created from a callback inside the frame, and its text is read after that same
    // frame. A text that is corrected one frame later would fail here.
    world.create("Boot").add<Rectangle>().callAfter(0, [&] { notice = &createPanel("ui/notice"); });
    world.frames(1);
    EXPECT_EQ(text(), "Take a break if you feel unwell.") << "in the first picture";
    // The headset is connected while the notice is open, and the text has to change without a new
    // panel.
    world.part<Input>().connect(InputDevice::Head, "headset");
    world.frames(2);
    EXPECT_EQ(text().find("Make sure you have room to move"), 0u);
}

TEST_F(StartUpPanelsTest, TextsCoverNeitherEachOtherNorTheirPanel) {
    SceneObject& notice = createPanel("ui/notice"); // "Loading" appears while the hint fades out
    // Position plus full height is the top edge if the pivot is at the bottom, and lies above it
    // for any higher pivot, so this errs on the strict side.
    float hintsTop = notice.child("Hint")->localPosition().y + notice.child("Hint")->get<Rectangle>()->size().y;
    EXPECT_GE(notice.child("Waiting")->localPosition().y, hintsTop);

    UpdateTip& update = *createPanel("ui/update").get<UpdateTip>();
    world.frames(1);
    // The long message has to wrap within the label, and its lines together must not be taller
    // than the label's rectangle.
    Updater::Instance().UpdateError.raise(
        "Download failed: Unable to load asset bundle from : https://updates.example.org/harrowvinely/pc/12/ui.bundle "
        "(transfer closed with 447312 bytes remaining to read), check network or contact customer support.");
    world.frames(1);
    auto& lines = update.tipText->lines();
    EXPECT_LE(lines.front().top - lines.back().bottom, update.tipText->object().get<Rectangle>()->size().y);
}

TEST_F(StartUpPanelsTest, TheUpdatePanelSpeaksThePlayersLanguage) {
    // The language is set before Startup(), which picks the table by it.
    world.part<Platform>().language = "ChineseSimplified";
    MultiLangManager::Instance().Startup();
    UpdateTip& update = *createPanel("ui/update").get<UpdateTip>();
    world.frames(1);
    auto& updater = Updater::Instance();
    auto& package = UncomporessResource::Instance();
    // Each entry makes the panel show another message, through an event or a direct call.
    // Lowercase Latin letters would reveal an untranslated one; digits and capitals are allowed,
    // so a number like 404 passes.
    for (const std::function<void()>& tell : std::initializer_list<std::function<void()>>{
             [&] { package.onGetVersionInfo.raise("Checking resource version..."); },
             [&] { package.DisconnectNet.raise(); }, [&] { updater.ResourceSize.raise(25.5f); },
             [&] { updater.VerionCheckError.raise("404"); }, [&] { update.StartIniting(); }}) {
        tell();
        for (auto& c : update.tipText->characters())
            EXPECT_FALSE(c.letter >= 'a' && c.letter <= 'z') << update.tipText->text();
    }
    updater.VersionURL = "https://127.0.0.1:1"; // nothing answers there
    package.Startup();
    // The retry button appears when the connection has failed, so the message is read after that.
    ASSERT_TRUE(world.runUntil([&] { return update.retryBtn->object().isActive(); }));
    EXPECT_TRUE(update.tipText->text().starts_with("连接失败：")) << update.tipText->text();
}

TEST_F(StartUpPanelsTest, ProgressThatIsSetAtOnceEndsTheGradualOne) {
    UpdateTip& update = *createPanel("ui/update").get<UpdateTip>();
    world.frames(2);
    // The gradual change takes 0.5 s and is half done after 0.25 s. The call with duration 0 must
    // cancel it: the run afterwards outlasts it, and the value has to stay at 0.2.
    update.SetProgress(1, 0.5f);
    world.run(0.25);
    EXPECT_NEAR(update.slider->value(), 0.5f, 0.1f);
    update.SetProgress(0.2f, 0);
    world.run(0.5);
    EXPECT_EQ(update.slider->value(), 0.2f);
}

TEST_F(StartUpPanelsTest, TheWaitingCircleTurnsWhileTheGameIsPaused) {
    auto& waiting = *createPanel("ui/waiting").get<UIWaiting>();
    SceneObject& root = *waiting.object().child("Root");
    SceneObject& circle = *root.child("Circle");
    EXPECT_FALSE(root.isActive());
    // Game time stands still from here on, so the circle can turn only by a clock that ignores the
    // scale.
    world.clock.scale = 0;
    waiting.StartRotate();
    world.run(0.6);
    // Starting again resets the angle. At a turn per second, 0.25 s gives -90 degrees; without the
    // reset, 0.85 s would give about -306. One second later the circle is back at -90.
    waiting.StartRotate();
    world.frames(1);
    world.run(0.25);
    EXPECT_NEAR(deltaAngle(0, circle.localEulerAngles().z), -90, 15) << "clockwise, from the start";
    world.run(1);
    EXPECT_NEAR(deltaAngle(0, circle.localEulerAngles().z), -90, 15);

    SceneObject& second = createPanel("ui/waiting");
    // The Ref reads as false once its object is destroyed, which shows that the second panel
    // removes itself while the first stays the instance.
    Ref<SceneObject> gone = second;
    world.frames(1);
    EXPECT_FALSE(gone);
    EXPECT_EQ(*UIWaiting::Instance, &waiting);
    waiting.StopRotate();
    EXPECT_FALSE(root.isActive());
    EXPECT_LT(angle(circle.localRotation(), noRotation), 0.01f);

    // The first panel has to go, or the next one would be a second and remove itself too.
    waiting.object().destroyNow();
    SceneObject& hidden = world.create("Hidden");
    hidden.setActive(false);
    SceneObject& late = content().load<Template>("ui/waiting")->instantiate(world, &hidden);
    // Called while the parent is inactive. The request must be remembered until the panel is
    // activated.
    late.get<UIWaiting>()->StartRotate();
    hidden.setActive(true);
    EXPECT_TRUE(late.child("Root")->isActive()) << "it was started before its panel was shown";
}

TEST_F(StartUpPanelsTest, TheViewIsDarkWhileTheSceneChanges) {
    Display display(world, {.width = 160, .height = 120});
    content().put("scenes/Ward",
                  Template::parse(R"({"roots": [{"name": "WardCamera", "tag": "MainCamera", "position": [0, 1, 50],
        "components": [{"type": "engine.Camera", "clearFlags": "Color", "backgroundColor": [0, 1, 0, 1]}]}]})",
                                  "Ward"));
    // The same template serves as both scenes. Renaming the first camera tells them apart: once
    // HallCamera is gone, the scene has changed.
    content().load<Template>("scenes/Ward")->load(world, "Hall");
    world.find("WardCamera")->setName("HallCamera");
    SceneObject& boot = world.create("Boot");
    // The fade is a child of an object that survives scenes, so it can go on across the change.
    boot.survivesScenes = true;
    auto& fade = *createPanel("ui/fade").get<FadeController>();
    fade.object().setParent(&boot);
    SceneObject& hand = world.create("Hand"); // nearer to the camera than the dark cover
    // Half a metre in front of the camera, while the fade stands one metre away; the hand must be
    // darkened all the same.
    hand.setPosition({0, 1, 50.5f});
    hand.add<MeshRenderer>().setSharedMesh(Mesh::box(Vector3(0.2f)));
    hand.get<MeshRenderer>()->setSharedMaterial(Material::of("Unlit"));
    // Samples the picture on a coarse grid and returns the brightest green or red value. Green is
    // the camera's background, and red also catches objects drawn over it, so a single uncovered
    // sample keeps the result high.
    auto greenest = [&] {
        Keep<Texture> picture = display.picture();
        float largest = 0;
        for (int x = 0; x < 160; x += 9)
            for (int y = 0; y < 120; y += 7)
                largest = std::max({largest, picture->pixel(x, y).g, picture->pixel(x, y).r});
        return largest;
    };
    world.frames(2);
    EXPECT_GT(greenest(), 0.8f);

    int replaced = 0, done = 0;
    fade.StartFade(true, [&] { ++replaced; });
    world.run(0.5);
    // Starts half a second into the other fade and takes its place; just the second callback may
    // run.
    fade.StartFade(false, [&] { ++done; });
    world.run(3.2);
    EXPECT_EQ(replaced, 0) << "a replaced fade has no callback";
    EXPECT_EQ(done, 1);
    EXPECT_GT(greenest(), 0.8f);
    fade.StartFade(false, [&] { ++done; });
    world.run(0.5);
    // Hiding the fade in the middle of its run must not lose the callback or leave the view dark.
    fade.object().setActive(false); // as when all panels are hidden for a moment
    world.frames(1);
    fade.object().setActive(true);
    world.run(3.2);
    EXPECT_EQ(done, 2);
    EXPECT_GT(greenest(), 0.8f);

    fade.TransitionToScene("Ward");
    float darkest = 1;
    for (int i = 0; i < 100 && world.find("HallCamera"); ++i) {
        // Taken before each frame, so when the loop ends this holds the last picture of the old
        // scene.
        darkest = greenest();
        world.frames(1);
    }
    EXPECT_LT(darkest, 0.05f) << "the view is dark when the scene changes";
    ASSERT_TRUE(world.find("WardCamera"));
    // The fade has to find the new camera and stand one metre ahead of it: 80 + 1 = 81.
    world.find("WardCamera")->setPosition({0, 1, 80});
    world.run(0.2);
    EXPECT_LT(distance(fade.object().position(), {0, 1, 81}), 0.01f)
        << "the fade is in front of the new scene's camera";
    world.run(1.5);
    EXPECT_GT(greenest(), 0.8f);

    // With this off, the fade stays where it was although the camera rises by 4 m.
    fade.followHeadRotation = false;
    world.find("WardCamera")->setPosition({0, 5, 80});
    world.frames(2);
    EXPECT_LT(distance(fade.object().position(), {0, 1, 81}), 0.01f);
}

// Stores a string table under the address that MultiLangManager looks up by table name. A table
// put under an existing name takes the place of the one from the content folder.
static void putTable(const char* name, const char* text) {
    auto table = make<TextAsset>();
    table->text = text;
    content().put(std::string("resources/multilang/") + name, table);
}

TEST_F(StartUpPanelsTest, StringTablesAreReadUpToAFaultyOne) {
    auto& texts = MultiLangManager::Instance();
    EXPECT_FALSE(texts.IsInitialized());
    texts.Startup();
    EXPECT_TRUE(texts.IsInitialized());
    // Startup() alone does not fill these tables, and an id that is not found comes back
    // unchanged. LoadMultiLang() fills them.
    EXPECT_EQ(texts.GetMultiLangValue("coins", 0), "coins");
    texts.LoadMultiLang();
    EXPECT_EQ(texts.GetMultiLangValue("coins", 0), "金币");
    texts.multiLangDatas.clear();
    // Mixes line endings, tabs and an escaped space, and has an entry without a value, which reads
    // as an empty string and not as its id.
    putTable(
        "simplechinese",
        "[\r\n  {\n\t\"id\": \"greet\", \"type\": \"menu\",\n\t\"value\": \"你 好\\u0020医生\"\n  },\n  {\"id\": \"bye\"}\n]");
    putTable("twice", R"([{"id": "a", "value": "1"}, {"id": "a", "value": "2"}])");
    // The second table uses an id twice and makes the load throw. The third is then never reached,
    // so one table remains.
    texts.multiLangJsonFileNames = {"simplechinese", "twice", "simplechinese"};
    EXPECT_ANY_THROW(texts.LoadMultiLang());
    EXPECT_EQ(texts.multiLangDatas.size(), 1u) << "tables before the faulty one are kept";
    EXPECT_EQ(texts.GetMultiLangValue("greet", 0), "你好 医生");
    EXPECT_EQ(texts.GetMultiLangValue("bye", 0), "");
    // A table index below or beyond the loaded ones gives the id back, and so does an unknown id.
    for (auto [id, table] : {std::pair("greet", -1), std::pair("greet", 7), std::pair("nobody", 0)})
        EXPECT_EQ(texts.GetMultiLangValue(id, table), id);
}

TEST_F(StartUpPanelsTest, LabelsAreTranslatedIntoThePlayersLanguage) {
    // The "English" entry describes the table itself: its type is the platform's name for the
    // language, and its value is the name shown to players.
    putTable(
        "simplechinese",
        R"([{"id": "English", "type": "ChineseSimplified", "value": "中文"}, {"id": "Continue", "value": "继续"}])");
    putTable("german",
             R"([{"id": "English", "type": "German", "value": "Deutsch"}, {"id": "Continue", "value": "Weiter"}])");
    world.part<Platform>().language = "ChineseSimplified";
    MultiLangManager::Instance().Startup();
    // Reads the characters that are laid out, because text() returns what was set and not its
    // translation.
    auto says = [](Label& label) {
        std::string shown;
        for (auto& c : label.characters()) shown += fromCodePoints(&c.letter, 1);
        return shown;
    };
    auto& button = world.create("Button").add<Label>();
    auto& field = world.create("Field");
    auto& typed = world.create("Typed", &field).add<Label>();
    field.add<InputField>().textComponent = Ref<Label>(typed);
    world.frames(1);
    // The text component was assigned after the field had been added, so the field is switched off
    // and on to be enabled with it in place.
    field.get<InputField>()->setEnabled(false), field.get<InputField>()->setEnabled(true);
    field.get<InputField>()->setText("Continue");
    button.setText("Continue");
    EXPECT_EQ(says(button), "继续") << "the system's language";
    EXPECT_EQ(button.text(), "Continue") << "scripts read the text that they have set";
    EXPECT_EQ(says(typed), "Continue") << "the player's own text is not translated";

    button.object().setActive(false);
    MultiLangManager::Instance().setLanguage("german");
    EXPECT_EQ(says(button), "Weiter") << "immediately, also while it is hidden";
    button.setText("Nobody has translated this");
    EXPECT_EQ(says(button), button.text());
    EXPECT_ANY_THROW(MultiLangManager::Instance().setLanguage("volapuk"));
    EXPECT_EQ(MultiLangManager::Instance().GetMultiLangValue("Goon", 0), "Goon") << "scripts use other tables";

    // The label gets its text while the manager is gone. The next start must translate it, and
    // into the language chosen before, not the system's.
    MultiLangManager::Instance().DestroySelf();
    button.setText("Continue");
    MultiLangManager::Instance().Startup();
    EXPECT_EQ(says(button), "Weiter") << "after the next start";
    MultiLangManager::Instance().setLanguage("english");
    EXPECT_EQ(says(button), "Continue");
}

TEST_F(StartUpPanelsTest, IncompleteLanguagesFallBackToTheOriginalText) {
    putTable(
        "simplechinese",
        R"([{"id": "English", "type": "ChineseSimplified", "value": "中文"}, {"id": "Continue", "value": "继续"}])");
    // These ids differ only in the number of spaces and count as the same, so the table is faulty.
    // It must fail when it is chosen and leave the others usable.
    putTable("broken", R"([{"id": "Go on", "value": "?"}, {"id": "Go  on", "value": "!"}])");
    putTable(
        "dutch",
        R"([{"id": "Continue", "value": ""}, {"id": "Stay", "value": "Blijf"}, {"id": "First tool", "value": "Eerste\u0020gereedschap"}])");
    world.part<Platform>().language = "ChineseTraditional"; // its readers understand simplified Chinese
    // The stored choice is ignored because it has no table, and the system's language decides
    // instead.
    world.settings->set("settings.language", "klingon");    // there is no such table
    auto& words = MultiLangManager::Instance();
    EXPECT_EQ(words.language(), "simplechinese")
        << "the system's language is used, and the broken table affects no other";
    EXPECT_ANY_THROW(words.setLanguage("broken"));
    // The Dutch table has no entry for "English", so its table name serves as its display name.
    for (auto [language, name] : {std::pair("english", "English"), {"dutch", "dutch"}, {"simplechinese", "中文"}})
        EXPECT_EQ(words.nameOf(language), name);
    words.setLanguage("dutch");
    // An empty translation counts as missing. Lines are looked up one by one, tags and a trailing
    // number are kept around the translated part, and a lone "<" is ordinary text.
    for (auto [text, shown] : {std::pair("Continue", "Continue"),
                               {"Continue\n\nStay", "Continue\n\nBlijf"},
                               {"<b>Stay</b>", "<b>Blijf</b>"},
                               {"First tool <size=14>#1", "Eerste gereedschap <size=14>#1"},
                               {"1 < 2", "1 < 2"},
                               {"Stay <", "Blijf <"}})
        EXPECT_EQ(words.translate(text), shown);
    // 280,000 characters in 40,000 lines. A translation that recursed once per line would need as
    // many nested calls here.
    std::string lines;
    for (int i = 0; i < 40000; ++i) lines += "a line\n";
    EXPECT_EQ(words.translate(lines), lines);
}

TEST_F(StartUpPanelsTest, LongTranslationsShrinkToTheirLabel) {
    putTable("german", R"([{"id": "OK", "value": "Einverstanden"}, {"id": "Keys", "value": "Tastenbelegung"}])");
    MultiLangManager::Instance().Startup();
    MultiLangManager::Instance().setLanguage("german");
    SceneObject& panel = world.create("Panel");
    panel.add<Canvas>();
    auto write = [&](const char* text, Vector2 size) -> Label& {
        auto& label = world.create("Label", &panel).add<Label>();
        label.rectangle().setSizeDelta(size);
        label.setFontSize(20);
        label.setText(text);
        return label;
    };
    // Both labels show the same word in the same space, but just the first got it by translation.
    // It must shrink to one line, while the other keeps its size and wraps.
    Label& button = write("OK", {100, 30});
    Label& typed = write("Einverstanden", {100, 30});
    world.frames(1);
    EXPECT_EQ(button.lineCount(), 1);
    EXPECT_LE(button.lines()[0].right - button.lines()[0].left, 100.1f);
    EXPECT_GT(typed.lineCount(), 1) << "untranslated text keeps its font size";
    EXPECT_GT(button.preferredWidth(), 110) << "the preferred width has room for the full font size";
    // Given its preferred width, the translated label has to return to the full font size; its
    // line is then as high as one of the untranslated label.
    button.rectangle().setSizeDelta({button.preferredWidth(), 30});
    EXPECT_NEAR(button.lines()[0].top - button.lines()[0].bottom, typed.lines()[0].top - typed.lines()[0].bottom,
                0.01f);
}

TEST_F(StartUpPanelsTest, FontsGetFallbacks) {
    auto& fonts = LanguageFontSetting::Instance();
    fonts.regular = make<Font>();
    fonts.bold = make<Font>();
    auto other = make<Font>(), further = make<Font>();
    // The loaded font brings a fallback of its own. Both end up in the regular font's table, the
    // loaded one first and its fallback second.
    other->fallbackFontAssetTable = {further};
    content().put("fonts/other", other);
    // An asset that is not a font, so the bold font must be left without fallbacks.
    content().put("fonts/none", make<TextAsset>());
    fonts.regularFont = "fonts/other";
    fonts.blodFont = "fonts/none";
    fonts.SetFont();
    world.frames(2);
    ASSERT_EQ(fonts.regular->fallbackFontAssetTable.size(), 2u);
    EXPECT_EQ(fonts.regular->fallbackFontAssetTable[1], further);
    EXPECT_TRUE(fonts.bold->fallbackFontAssetTable.empty());
    auto& label = world.create("Label").add<Label>();
    fonts.SetRichText();
    EXPECT_EQ(label.font(), fonts.GetFont(true));
}
