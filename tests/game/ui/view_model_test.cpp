/*
 * Binds controls of a panel to fields and functions of Lua tables and checks that changes travel
 * both ways. The fixture prepares a VM with the script library and a global table called model;
 * control() then creates a control with its binding, and contextOf() a context that shares the VM.
 * Attach connects the bindings that exist at that moment, so the tests add them first. From then
 * on input changes the table and Lua assignments change the controls, until Detach. Further tests
 * cover the order of destruction, released memory, reloaded scripts, functions of compiled code
 * and the choice of adapters.
 */
#include "engine/script/vm.h"
#include "engine/ui/scroll_bar.h"
#include "game/scripts/encryption_helper.h"
#include "game/scripts/lua_manager.h"
#include "game/sound/audio_manager.h"
#include "game/ui/context.h"
#include "game/ui/raw_adapters.h"
#include "game/ui/view_binding.h"
#include "tests/engine/ui/panel_world.h"

using namespace engine;
using namespace Orvane;

// Compiled code that view models can call.
namespace {
class Shop : public Component {
public:
    // Collects the calls in order, so that one comparison shows which methods ran and with what
    // arguments.
    std::string sold;
    void Buy(const std::string& what) { sold += what; }
    void Price(int number) { sold += std::to_string(number); }
    void Close() { sold += "closed"; }
};
}
DESCRIBE(Shop, Component) { METHODS(Buy, Price, Close); }
// Buy is offered as a command and Price as an export. Close is described above but has neither
// attribute, so scripts must not find it.
static const CommandAttribute buys(typeid(Shop), "Buy");
static const ExportAttribute prices(typeid(Shop), "Price");

struct ViewModels : testing::Test {
    PanelWorld world;
    Vm vm;
    // Members are initialised in the order of their declaration: the panel needs the world, and
    // the binding needs the panel.
    SceneObject& panel = world.create("Panel", &world.canvas.object());
    // The comma expression adds the Rectangle first and then yields the ViewBinding that the
    // reference is bound to.
    UiAdapter::ViewBinding& binding = (panel.add<Rectangle>(), panel.add<UiAdapter::ViewBinding>());

    ViewModels() {
        deployment().set("scriptKey", "test-key-of-the-sample-content-1");
        auto module = make<TextAsset>(); // encrypted, as in packed content
        module->text =
            EncryptionHelper::Encrypt(files::readText(SOURCE_FOLDER "/content/scripts/base/viewmodel/orvane.lua"));
        content().put("base/viewmodel/orvane", module);
        // Lets the VM find modules in the content, where the encrypted library has just been
        // stored under its module name.
        vm.loader = Varnholt::LuaManager::CustomLoader;
        panel.get<Rectangle>()->fillParent();
        // The function changed is called when a field changes and adds the field's name to told.
        // It skips told itself, because that assignment would call it again without end.
        vm.run(R"(model = { name = "Ann", count = 1, on = false, part = 0.25, choice = 1, told = "" }
            function model:more() self.count = self.count + 1 end
            function model:changed(field, value) if field ~= "told" then self.told = self.told .. field .. " " end end)");
    }
    // Creates a control as a child of the panel, together with its binding. The position is given
    // in the coordinates of world.click; {0, 0} is meant for controls that a test doesn't click.
    template <class T> T& control(const std::string& name, Vector2 position, const std::string& field) {
        // The child is placed relative to the centre of the panel: {100, 100} becomes {-300,
        // -200}, and a click at {100, 100} hits it.
        T& made = position == Vector2(0) ? world.add<T>(name, position, {100, 30}, &panel)
                                         : world.addControl<T>(name, position - Vector2(400, 300), {100, 30}, &panel);
        // Bindings are stored in the order of the calls, which lets tests change them later by
        // index. An empty field leaves the control unbound for the time being.
        binding.uiBindings.push_back(
            {.Name = name, .Component = made, .BindTo = field.empty() ? "" : "model." + field});
        return made;
    }
    // The options are a Lua chunk that returns a table. The default passes on the global model, so
    // scripts run by a test and the panel work on the same table.
    Keep<Context> contextOf(const char* options = "return { data = { model = model } }") {
        return make<Context>(std::string(options), ScriptMachine::of(vm));
    }
    // Evaluates one Lua expression and returns it as text, so numbers, booleans and nil can be
    // compared alike. Statements have to go through vm.run instead.
    std::string text(const char* expression) {
        return vm.run(std::string("return tostring(") + expression + ")").text();
    }
};

TEST_F(ViewModels, APanelAndItsTableFollowEachOther) {
    auto& label = control<Label>("label", Vector2(0), "count");
    auto& button = control<Button>("button", {100, 100}, "more");
    auto& field = control<InputField>("field", {300, 100}, "name");
    field.textComponent = world.add<Label>("text", {0, 0}, {100, 30}, &field.object());
    auto& toggle = control<Toggle>("toggle", {500, 100}, "on");
    auto& slider = control<Slider>("slider", {100, 200}, "part");
    slider.setHandleRect(&world.add<Image>("handle", {0, 0}, {10, 30}, &slider.object()).rectangle());
    auto& dropdown = control<Dropdown>("dropdown", {300, 200}, "choice");
    dropdown.AddOptions({"a", "b", "c"});
    (void)button;
    auto context = contextOf();
    context->Attach(panel);
    context->Attach(panel);
    // Attaching a panel again is accepted silently, but with true as second argument it is an
    // error.
    EXPECT_THROW(context->Attach(panel, true), Error);
    EXPECT_EQ(label.text(), "1");
    EXPECT_EQ(field.text(), "Ann");
    EXPECT_EQ(slider.value(), 0.25f);
    EXPECT_EQ(dropdown.value(), 1);
    world.frames(1);

    world.click({100, 100});
    EXPECT_EQ(label.text(), "2") << "the click counts once, although the panel was attached twice";
    world.click({300, 100});
    // Moves the caret behind "Ann", so that the typed letter is appended.
    world.strike(Key::End);
    world.type("e");
    EXPECT_EQ(text("model.name"), "Anne");
    world.click({500, 100});
    EXPECT_EQ(text("model.on"), "true");
    // The slider is 100 wide with its centre at x = 100, so it spans 50 to 150. A click at 145
    // gives (145 - 50) / 100 = 0.95.
    world.click({145, 200});
    EXPECT_EQ(text("model.part > 0.94 and model.part < 0.96"), "true");
    dropdown.setValue(2);
    EXPECT_EQ(text("model.choice"), "2");
    // One name for each change, in the order of the input above. Filling the controls during
    // Attach added none, and the count appears once.
    EXPECT_EQ(text("model.told"), "count name on part choice ");
    // The assignments must reach the controls at once, as no frame passes before the checks.
    vm.run("model.on, model.part, model.choice, model.name = false, 1, 0, 'Bo'");
    EXPECT_FALSE(toggle.isOn());
    EXPECT_EQ(slider.value(), 1);
    EXPECT_EQ(dropdown.value(), 0);
    EXPECT_EQ(field.text(), "Bo");

    context->Detach(panel);
    EXPECT_THROW(context->Detach(panel, true), Error);
    // With the panel detached, neither this assignment may reach the label nor the following click
    // the table: the label stays at 2 and the count at 7.
    vm.run("model.count = 7");
    world.click({100, 100});
    EXPECT_EQ(label.text(), "2") << "the panel no longer follows the table";
    EXPECT_EQ(text("model.count"), "7");
    EXPECT_EQ(text("#model.told > 0 and model.more ~= nil"), "true") << "the table still works without the panel";
}

TEST_F(ViewModels, ATableCanAlsoBeAListAndAButtonNeedsAFunction) {
    auto& label = control<Label>("label", Vector2(0), "changed");
    control<Button>("button", {100, 100}, "count");
    // Replaces the function that is normally told of changes by a string. It must then be treated
    // as an ordinary field, which the label shows.
    vm.run("model.changed = 'no function'");
    auto context = contextOf();
    context->Attach(panel);
    // In Lua table.insert returns nothing, which counts as nil in an "or", so both inserts run and
    // the last operand gives the result: length 2, then "a" and "b".
    EXPECT_EQ(text("table.insert(model, 'a') or table.insert(model, 'b') or #model .. model[1] .. model[2]"), "2ab");
    vm.run("model.changed = 'nor now'");
    EXPECT_EQ(label.text(), "nor now");
    world.frames(1);
    // The button is bound to the number count. The click must leave it at 1, and the mistake is
    // logged once.
    world.click({100, 100});
    EXPECT_EQ(text("model.count"), "1");
    EXPECT_EQ(world.logged("a button needs a function"), 1u);
    // A failing pcall returns false and the message, and select(2, ...) picks the message.
    EXPECT_NE(text("select(2, pcall(Orvane.Context, {}, 1, 2))").find("Orvane.Context does not accept these arguments"),
              std::string::npos);
}

TEST_F(ViewModels, AMisspeltNameIsReportedWithItsLocation) {
    control<Label>("label", Vector2(0), "cuont");
    auto& other = control<Label>("other", Vector2(0), "count");
    auto context = contextOf();
    context->Attach(panel);
    EXPECT_EQ(world.logged(
                  "Panel/Panel/label, bound to \"model.cuont\": model has no cuont, but changed, choice, count, more"),
              1u);
    EXPECT_EQ(other.text(), "1") << "the other bindings work";
    // A table can't be shown by a label. The failure is logged with the place of the binding and
    // doesn't make the assignment itself throw.
    vm.run("model.count = {}");
    EXPECT_EQ(world.logged("Panel/Panel/other, bound to \"model.count\": "), 1u);
    // A plain Rectangle is not a control that can be bound, so Attach throws. It must do so before
    // it replaces the adapters cached by the first Attach.
    binding.uiBindings.push_back({.Name = "none", .Component = panel.get<Rectangle>(), .BindTo = "model.count"});
    EXPECT_THROW(contextOf()->Attach(panel), Error);
    EXPECT_EQ(binding.cacheAdapters.size(), 3u) << "the previous adapters stay";
}

TEST_F(ViewModels, PanelsCanCloseInTheirOwnCallbacks) {
    control<Button>("button", {100, 100}, "close");
    auto& label = control<Label>("label", Vector2(0), "count");
    vm.setGlobal("panel", Value(panel));
    auto context = contextOf();
    vm.setGlobal("context", Value(context));
    Ref<Object> adapter;
    Ref<SceneObject> open = panel;
    // Each round lets the button's own handler take the panel away while the click is still being
    // handled: detached, detached and attached again, then destroyed.
    for (const char* close :
         {"context:Detach(panel)", "context:Detach(panel) context:Attach(panel)", "panel:DestroyNow()"}) {
        // The count is raised after the panel was closed, which shows that the handler runs to its
        // end.
        vm.run(std::string("function model:close() ") + close + " self.count = self.count + 1 end");
        context->Attach(panel);
        // Observes the button's adapter without keeping it alive; group 2 holds the adapters that
        // trigger actions.
        adapter = binding.cacheAdapters[2][0].object();
        world.frames(1);
        world.click({100, 100});
    }
    // Starts at 1 and gains one per round. A 5 would mean that the second round, which attaches
    // again inside the handler, had called it twice.
    EXPECT_EQ(text("model.count"), "4");
    EXPECT_FALSE(open);
    (void)label;
    world.frames(2);
    // Changes the table once more after the panel is gone, then drops the globals, which would
    // otherwise keep the context reachable from Lua.
    vm.run("model.count = 9 context = nil panel = nil");
    // One pass isn't enough, because Lua frees an object with a finalizer in a later cycle than
    // the one that runs the finalizer. The frame between gives the engine its turn.
    vm.collect();
    world.frames(1);
    vm.collect();
    vm.collect();
    EXPECT_FALSE(adapter) << "the panel's adapters are released";
    EXPECT_EQ(world.logged("gone"), 0u);
}

TEST_F(ViewModels, ReopeningAPanelLeaksNothing) {
    auto& button = control<Button>("button", {100, 100}, "more");
    auto& label = control<Label>("label", Vector2(0), "count");
    auto first = contextOf(), second = contextOf();
    // Opens and closes the panel 50 times with both contexts, then collects garbage, so that the
    // returned size covers what is still referenced.
    auto open = [&] {
        for (int i = 0; i < 50; ++i) {
            first->Attach(panel), second->Attach(panel);
            world.frames(1);
            first->Detach(panel), second->Detach(panel);
        }
        for (int i = 0; i < 3; ++i) vm.tick(), vm.collect();
        return vm.memoryInUse();
    };
    // The first run is not measured, as it also fills caches and lets tables grow to their usual
    // size.
    open();
    size_t before = open(), after = open();
    if (after >= before + 2000) before = after, after = open(); // one of Lua's tables may have grown once
    // The limit applies to 100 attachments, so even a leak of 20 bytes for each of them would be
    // noticed.
    EXPECT_LT(after, before + 2000);
    // At least 300 attachments have been made by now, so a list that kept its ended listeners
    // would be far longer.
    EXPECT_LT(button.onClick.size(), 70u);       // ended listeners are removed from time to time
    first->Attach(panel), second->Attach(panel); // both at the same time
    world.frames(1);
    vm.collect();
    world.click({100, 100});
    // Both contexts are attached to the one button, so a single click calls the function twice: 1
    // + 2 = 3.
    EXPECT_EQ(label.text(), "3");
}

TEST_F(ViewModels, TheVmCanEndFirst) {
    control<Button>("button", {100, 100}, "more");
    auto& label = control<Label>("label", Vector2(0), "count");
    auto context = contextOf();
    context->Attach(panel);
    world.frames(1);
    // Ends the VM while the panel is still attached. The click below must then do nothing, and the
    // label keeps its 1.
    vm.close();
    world.click({100, 100});
    world.frames(2);
    EXPECT_EQ(label.text(), "1");
    EXPECT_THROW(context->Attach(panel), Error);
    context->Dispose();
    // A second Dispose must be accepted, even though the VM was gone before the first.
    context->Dispose();
    EXPECT_EQ(world.logged("pointer"), 0u);
}

TEST_F(ViewModels, AContextCanHaveItsOwnVm) {
    auto& label = control<Label>("label", Vector2(0), "count");
    control<Button>("button", {100, 100}, "close");
    // Without a ScriptMachine argument the context creates a VM of its own, so the model is local
    // to this chunk and unrelated to the fixture's.
    Keep<Context> context = make<Context>(R"(local model = { count = 5 }
        function model:close() self.context:Dispose() self.count = 6 end
        return { data = { model = model } })");
    // Puts the context into its own model for self.context. The VM now refers to the context that
    // owns it, a cycle that Dispose has to break.
    context->options->get("data").table()->get("model").table()->set("context", Value(context));
    context->Attach(panel);
    Ref<Context> observed = context;
    Ref<ScriptMachine> none;
    world.frames(1);
    EXPECT_EQ(label.text(), "5");
    world.click({100, 100}); // the script disposes of its own context
    world.frames(3);
    EXPECT_THROW(context->Compile("return {}"), Error);
    // Gives up the last reference held here. The observing Ref turns empty if nothing in the
    // disposed VM still holds the context.
    context = nullptr;
    world.frames(2);
    EXPECT_FALSE(observed);
    auto shared = contextOf("return {}");
    shared->Dispose();
    EXPECT_EQ(text("1 + 1"), "2") << "a shared VM stays";
}

TEST_F(ViewModels, CompiledCodeOffersCommandsAndExports) {
    auto& shop = world.create("Shop").add<Shop>();
    control<Button>("button", {100, 100}, "more");
    binding.uiBindings[0].BindTo = "shop.Buy";
    // The chunk also stores its options in a global, so that the scripts below can see what
    // AddCompiledModule puts into them.
    auto context = contextOf("options = {} return options");
    context->AddCompiledModule("shop", shop);
    // Commands are found under the full name 'shop.Buy', exports in a table per module. Buy
    // returns nothing, hence the 0 results.
    EXPECT_EQ(text("select('#', options.commands['shop.Buy']('pen'))"), "0");
    vm.run("options.exports.shop.Price(3)");
    EXPECT_EQ(shop.sold, "pen3");
    // Close has no attribute and Buy is a command but no export, so both lookups give nil.
    EXPECT_EQ(text("options.commands['shop.Close'] or options.exports.shop.Buy"), "nil");
    vm.run("options.exports = nil");
    EXPECT_THROW(context->AddCompiledModule("shop", shop), Error);
}

TEST_F(ViewModels, ScriptsCanBeReloadedWhileTheGameRuns) {
    auto& label = control<Label>("label", Vector2(0), "");
    auto& late = control<Label>("late", Vector2(0), "");
    control<Button>("button", {100, 100}, "");
    // One field for each control in the order they were created. The first script has no colour,
    // so the second label gets its text after the reload.
    const char* fields[] = {"shelf.count", "shelf.colour", "shelf.add"};
    for (int i = 0; i < 3; ++i) binding.uiBindings[size_t(i)].BindTo = fields[i];
    std::string script =
        "local shelf = { count = 1 } function shelf:add() shelf.count = shelf.count + 1 end return shelf";
    // Captures the script by reference: assigning a new text below is enough for the next reload
    // to see it. Other names go to the usual loader, which still has to find the library.
    vm.loader = [&](std::string& name) {
        return name == "mine.shelf" ? std::optional(script) : Varnholt::LuaManager::CustomLoader(name);
    };
    auto context = contextOf("return { modules = { shelf = 'mine.shelf' } }");
    context->Attach(panel);
    world.frames(1);
    world.click({100, 100});
    EXPECT_EQ(label.text(), "2");
    script =
        "local shelf = { count = 0, colour = 'red' } function shelf:add() shelf.count = shelf.count + 10 end return shelf";
    // The new script starts with a count of 0, but the 2 already reached wins over it. Its
    // function is taken over, so the next click adds 10 instead of 1.
    context->ReloadModule("shelf");
    EXPECT_EQ(label.text(), "2") << "the current values are kept";
    EXPECT_EQ(late.text(), "red") << "the new script adds this field";
    world.click({100, 100});
    EXPECT_EQ(label.text(), "12");
    script = "this is no Lua";
    // The new text doesn't compile. The error must come before anything is replaced, so the next
    // click still adds 10 to 12.
    EXPECT_THROW(context->ReloadModule("shelf"), Error);
    world.click({100, 100});
    EXPECT_EQ(label.text(), "22") << "the panel keeps the previous script";
    script = "return { count = 0 }";
    // With true the values of the new script replace the current ones, so the count drops from 22
    // to 0.
    context->ReloadModule("shelf", true);
    EXPECT_EQ(label.text(), "0");
}

// Adapters can also be components of the controls, and objects can react to a pointer.
TEST_F(ViewModels, AdaptersOnControlsAndTriggersOnObjectsWork) {
    auto collected = UiAdapter::Collector::Collect(panel);
    EXPECT_TRUE(collected.empty()) << "a binding without controls has no groups either";
    EXPECT_TRUE(UiAdapter::Collector::CollectObjectBinding(world.create("None")).empty());
    SceneObject& image = world.add<Image>("image", {100, 100}, {50, 50}).object();
    binding.objectBindings.push_back({.Name = "image",
                                      .Object = image,
                                      .Type = UiAdapter::EventType::Click,
                                      .BindTo = "model.more",
                                      .Vibration = true});
    // This type of event is not supported. It is logged once and must not stop the click on the
    // same object from working.
    binding.objectBindings.push_back(
        {.Name = "image", .Object = image, .Type = UiAdapter::EventType::LongPress, .BindTo = "model.more"});
    auto context = contextOf();
    context->Attach(panel);
    EXPECT_EQ(world.logged("this type of event doesn't exist"), 1u);
    world.run(1);
    world.click({100, 100});
    EXPECT_EQ(text("model.count"), "2");
    // The Vibration flag of the first binding has added this component to the image.
    EXPECT_TRUE(image.get(*Class::find("Orvane.EventTrigger.ButtonVibrateEvent")));

    // Here the adapters are components with their own BindTo, so no ViewBinding is needed. The
    // label is inactive and must be found and updated nevertheless.
    auto made = Template::parse(R"({"name": "Second", "children": [
        {"name": "Count", "active": false, "components": [{"type": "engine.Label"}, {"type": "Orvane.UiAdapter.TextAdapter", "BindTo": "model.count"}]},
        {"name": "Name", "components": [{"type": "engine.InputField"}, {"type": "Orvane.UiAdapter.InputFieldAdapter", "BindTo": "model.name"}]},
        {"name": "Choice", "components": [{"type": "engine.Dropdown"}, {"type": "Orvane.UiAdapter.DropdownAdapter", "BindTo": "model.choice"}, {"type": "Orvane.UiAdapter.DropdownOptionsAdapter", "BindTo": "model.choices"}]},
        {"name": "More", "components": [{"type": "engine.Button"}, {"type": "Orvane.UiAdapter.ButtonAdapter", "BindTo": "model.more"}]}]})",
                                "second");
    SceneObject& second = made->instantiate(world, &world.canvas.object());
    auto groups = UiAdapter::Collector::Collect(second);
    // Group 0 holds the four adapters that show a value, group 1 the two that report input (text
    // field and dropdown), group 2 the button. The input adapters are therefore in two groups.
    EXPECT_EQ(groups[0].size(), 4u);
    EXPECT_EQ(groups[1].size(), 2u);
    EXPECT_EQ(groups[2].size(), 1u);
    // The list has a gap and its high keys are written in descending order. The options must
    // follow the keys upwards without empty entries: a, b, i, j.
    vm.run("model.choices = { 'a', 'b', [10] = 'j', [9] = 'i' }");
    context->Attach(second);
    world.frames(1);
    second.child("More")->get<Button>()->Press();
    EXPECT_EQ(second.child("Count")->get<Label>()->text(), "3");
    second.child("Name")->get<InputField>()->setText("Cy");
    EXPECT_EQ(text("model.name"), "Cy");
    auto& dropdown = *second.child("Choice")->get<Dropdown>();
    std::string options;
    for (auto& option : dropdown.options) options += option.text;
    EXPECT_EQ(options, "abij");
    EXPECT_EQ(dropdown.value(), 1) << "the value was set before the options";
    // The choice is set before the list is replaced, and the new options must not reset it to the
    // first.
    vm.run("model.choice = 3 model.choices = { 'w', 'x', 'y', 'z' }");
    EXPECT_EQ(dropdown.value(), 3) << "the options were replaced";
}

TEST_F(ViewModels, AToggleMakesASoundWhenItIsSwitchedOn) {
    Audio& audio = world.part<Audio>();
    world.create("Ears").add<AudioListener>();
    audio.record();
    auto& sounds = AudioManager::Instance();
    sounds.bankAddressablePaths = {"bank:/clinic"};
    sounds.Startup();
    // The banks take some frames to load, and no sound can be expected before that.
    ASSERT_TRUE(world.runUntil([&] { return sounds.IsInitialized(); }));
    auto& toggle = control<Toggle>("toggle", {100, 100}, "on");
    binding.uiBindings[0].EventName = "click";
    auto flip = [&](bool on) {
        toggle.setIsOn(on);
        world.frames(2);
    };
    auto adapters = binding.GetAdapters();
    // The adapter has no OnAction yet, so switching on makes no sound and isn't part of the count
    // below.
    flip(true), flip(false); // there is no listener yet
    adapters[2].at(0).as<UiAdapter::RawToggleAdapter>()->OnAction = [](bool) {};
    // Switched on twice and off once. Switching off is silent, which gives the 2 sounds.
    flip(true), flip(false), flip(true);
    EXPECT_EQ(std::count_if(audio.startedSounds.begin(), audio.startedSounds.end(),
                            [](auto& one) { return one.clip == "click"; }),
              2);
}

TEST_F(ViewModels, TheTypeOfAControlSelectsItsAdapter) {
    struct {
        Component* control;
        const char* adapter;
    } kinds[] = {{&world.create().add<PlainLabel>(), "RawTextAdapter"},
                 {&world.create().add<Label>(), "RichTextAdapter"},
                 {&world.create().add<BoardLabel>(), "ToolkitRichTextAdapter"},
                 {&world.create().add<PlainInputField>(), "RawInputFieldAdapter"},
                 {&world.create().add<InputField>(), "RichInputFieldAdapter"},
                 {&world.create().add<Toggle>(), "RawToggleAdapter"},
                 {&world.create().add<BoardToggle>(), "RawToolkitToggleAdapter"},
                 {&world.create().add<ScrollBar>(), "RawScrollBarAdapter"},
                 {&world.create().add(*Class::find("ZerArurSlider")), "RawDoubleSideSliderAdapter"},
                 {&world.create().add<Image>(), "RawImageAdapter"},
                 {&world.create().add<RawImage>(), "RawRawImageAdapter"}};
    for (auto& kind : kinds) {
        // Replaces the list, so that the groups contain the adapter of this one control and index
        // 0 is sure to be it.
        binding.uiBindings = {{.Name = "it", .Component = *kind.control, .BindTo = "model.x"}};
        auto groups = binding.GetAdapters();
        // A control that shows a value has its adapter in group 0; one without such an adapter is
        // looked up among the actions.
        Value adapter = groups[0].empty() ? groups[2].at(0) : groups[0].at(0);
        EXPECT_EQ(classOf(*adapter.object()).name, std::string("Orvane.UiAdapter.") + kind.adapter);
    }
}
