/*
 * These tests type into input fields with two kinds of VR keyboard and pick flags on a similar
 * panel. The fixture supplies a canvas, a hand that points and a first field, and its press method
 * plays a whole trigger pull. The simple keyboard is worked mostly by such pulls, with focus
 * deciding where the text goes and whether the keyboard stays open. The rich keyboard's handlers
 * take no key, so the pointer has to rest on a key for a frame before they are called. The last
 * test reaches the same handlers through pointer events, from the mouse as well as the hand.
 */
#include "engine/input/input.h"
#include "game/controls/pointer_events.h"
#include "game/player/rich_vr_keyboard.h"
#include "game/player/vr_keyboard.h"
#include "game/ui/country_flags.h"
#include "tests/support/hand_panel.h"

using namespace engine;
using namespace Hestan;

namespace {
// The base is constructed before the field member, so makeField can already place elements on the
// panel.
struct Keyboards : HandPanel {
    InputField& field = makeField("Name", {0, 80});

    // Both elements come with an Image. The outer one keeps it, while the inner one loses it at
    // once and gets the Label that shows the field's text.
    InputField& makeField(const char* name, Vector2 place) {
        SceneObject& object = element(name, place, {200, 20});
        SceneObject& text = element("Text", {0, 0}, {200, 20}, &object);
        SceneObject::destroyNow(*text.get<Image>());
        auto& made = object.add<InputField>();
        made.textComponent = text.add<Label>();
        return made;
    }
    // The first frame lets the pointer settle on the key before the trigger is pulled. The trigger
    // is back at 0 on return, since otherwise the next call would continue this pull instead of
    // starting a new one.
    void press(SceneObject& key) {
        right.lookAt(key.position());
        world.frames(1);
        world.input->RightTrigger = 1;
        world.frames(2);
        world.input->RightTrigger = 0;
        world.frames(2);
    }
};
}

TEST_F(Keyboards, KeysTypeAtTheCaret) {
    SceneObject& board = element("Keyboard", {0, 0}, {200, 60});
    board.add<KeepsSelection>();
    auto& keyboard = board.add<VRKeyboard>();
    std::map<std::string, SceneObject*> keys;
    // x grows before it is used, so the keys sit at -58, -36 and so on up to 74. Steps of 22 leave
    // a gap of 2 between keys that are 20 wide.
    float x = -80;
    for (const char* name : {"a", "b", "c", "ü", "space", "backspace", "shift"}) {
        SceneObject& key = element(name, {x += 22, 0}, {20, 20}, &board);
        keys[name] = &key;
        key.add<Button>();
        key.add(classOf<VRKeyboardKey>(), [&](Component& c) { static_cast<VRKeyboardKey&>(c).Keycode = name; });
        keyboard.KeyboardKeys.push_back(key.get<VRKeyboardKey>());
    }
    keys["a"]->get<VRKeyboardKey>()->KeycodeShift = "A";
    field.object().add(classOf<VRTextInput>(),
                       [&](Component& c) { static_cast<VRTextInput&>(c).AttachedKeyboard = keyboard; });
    // If focusing selected the whole text, the next key would replace it instead of typing at the
    // caret.
    field.onFocusSelectAll = false;
    press(field.object());
    ASSERT_TRUE(field.isFocused());
    press(*keys["a"]);
    EXPECT_TRUE(field.isFocused()) << "keys don't take the focus";
    press(*keys["c"]);
    EXPECT_EQ(field.text(), "ac");
    field.setCaretPosition(1);
    // The letter takes two bytes in UTF-8 but moves the caret by one, from 1 to 2, and backspace
    // has to remove it as a whole.
    press(*keys["ü"]);
    EXPECT_EQ(field.text(), "aüc");
    EXPECT_EQ(field.caretPosition(), 2);
    press(*keys["backspace"]);
    EXPECT_EQ(field.text(), "ac");
    EXPECT_EQ(field.caretPosition(), 1);
    // The caret is at 1 in "ac", so A, b and a space go in between the two letters.
    press(*keys["shift"]);
    press(*keys["a"]);
    press(*keys["b"]);
    press(*keys["space"]);
    EXPECT_EQ(field.text(), "aAb c");

    InputField& password = makeField("Password", {0, 50});
    password.object().add(classOf<VRTextInput>(),
                          [&](Component& c) { static_cast<VRTextInput&>(c).AttachedKeyboard = keyboard; });
    // Both fields share one keyboard. Focusing them one after the other checks that it follows the
    // latest one.
    press(field.object());
    press(password.object());
    press(*keys["c"]);
    EXPECT_EQ(password.text(), "c");
    EXPECT_EQ(field.text(), "aAb c") << "the password was typed into the name";
    // One key can type several characters. The b that follows must land behind all four of them.
    keyboard.PressKey(".com");
    world.frames(1);
    press(*keys["b"]);
    EXPECT_EQ(password.text(), "c.comb");
}

TEST_F(Keyboards, StaysOpenUntilNoFieldHasTheFocus) {
    auto& keyboard = element("Keyboard", {0, 0}, {200, 60}).add<VRKeyboard>();
    InputField& code = makeField("Code", {0, 50});
    for (InputField* one : {&field, &code})
        one->object().add(classOf<VRTextInput>(), [&](Component& c) {
            static_cast<VRTextInput&>(c).AttachedKeyboard = keyboard;
            static_cast<VRTextInput&>(c).DeactivateKeyboardOnDeselect = true;
        });
    keyboard.object().setActive(false);
    for (float timeScale : {1.0f, 0.0f}) { // menus are also used in a pause
        world.clock.scale = timeScale;
        // Each press takes the focus from the field before it, which asks for the keyboard to be
        // closed. The 0.2 seconds give a delayed closing time to show up, although the next field
        // is already using the keyboard. At time scale 0, such a delay can't rely on game time.
        for (InputField* one : {&code, &field, &code}) {
            press(one->object());
            world.run(0.2);
            EXPECT_TRUE(keyboard.object().isActive());
            EXPECT_EQ(keyboard.AttachedInputField, one);
        }
        // The keyboard is now attached to one field while the other has the focus. Losing that
        // focus must still close it, as no field is focused any more.
        keyboard.AttachToInputField(&field); // as a new field does
        code.DeactivateInputField();
        world.frames(1);
        EXPECT_FALSE(keyboard.object().isActive()) << timeScale;
    }
    world.clock.scale = 1;
    // No frame runs between hiding the panel and the check, so the keyboard has to close within
    // setActive. Showing the canvas again proves that the keyboard itself was switched off and not
    // just hidden with its parent.
    for (SceneObject* panel : {&code.object(), &canvas.object()}) { // the second one also contains the keyboard
        press(code.object());
        world.run(0.2);
        EXPECT_TRUE(keyboard.object().isActive());
        panel->setActive(false);
        EXPECT_FALSE(keyboard.object().isActive());
        panel->setActive(true);
        EXPECT_FALSE(keyboard.object().isActive());
    }
}

TEST_F(Keyboards, RichKeyboardRefusesInputThatTheFieldDoesNotAllow) {
    SceneObject& board = element("Rich", {0, 0}, {250, 60});
    SceneObject& row = element("Row", {0, 0}, {250, 30}, &board);
    std::map<std::string, SceneObject*> keys;
    float x = -110;
    for (const char* name : {"a", "7", "del", "caps", "enter", "中"}) {
        SceneObject& key = element(name, {x += 30, 0}, {28, 28}, &row);
        keys[name] = &key;
        key.add(classOf<RichVRKeyboardKey>(), [&](Component& c) { static_cast<RichVRKeyboardKey&>(c).Keycode = name; });
    }
    keys["a"]->get<RichVRKeyboardKey>()->KeycodeCaps = "A";
    row.add<RichVRKeyboardRow>();
    auto& keyboard = board.add<RichVRKeyboard>();
    keyboard.AttachToInputField(&field);
    // Both events write to one string, so the order of the refusals is checked too.
    std::string refused;
    keyboard.OnInputEvent.add([&] { refused += "full "; });
    keyboard.OnInputEventTip2.add([&] { refused += "digits "; });
    world.frames(2);
    // The second press without a release must not type again, so each call enters at most one
    // character. The release then allows the next press.
    auto type = [&](const std::string& name) { // calls the keyboard as the panel's pointer events do
        right.lookAt(keys[name]->position());
        world.frames(1);
        keyboard.OnEnterKeyBorder();
        keyboard.OnPressDownKeyBorder();
        keyboard.OnPressDownKeyBorder();
        keyboard.OnPressUpKeyBorder();
        world.frames(1);
    };
    using enum RichInputFieldType;
    // A limit of 0 means no limit. In the digits case a, caps and the second a are refused for
    // their kind and the last 7 for the length. That second a comes when "77" is already full but
    // still reports digits, so the kind is checked before the length. Enter types nothing and
    // isn't refused.
    struct {
        const char* what;
        RichInputFieldType kind;
        int limit;
        std::vector<std::string> keys;
        std::string text, refused;
    } cases[] = {
        {"letters", common, 0, {"a", "中", "7", "enter"}, "a中7", ""},
        {"a full name", common, 2, {"a", "a", "a", "7"}, "aa", "full full "},
        {"digits", num, 2, {"a", "7", "caps", "7", "a", "7"}, "77", "digits digits digits full "},
        {"caps", account, 0, {"caps", "a", "caps", "a"}, "Aa", ""},
        {"deleted", password, 0, {"del", "a", "7", "del", "del", "del", "7"}, "7", ""},
    };
    // The keyboard is shared by the cases and its caps state isn't reset. The caps key refused in
    // the digits case must leave it off, or the next case would give "aA" instead of "Aa".
    for (auto& c : cases) {
        field.setText("");
        refused.clear();
        keyboard.inputFieldType = c.kind;
        keyboard.num = c.limit;
        for (auto& key : c.keys) type(key);
        EXPECT_EQ(field.text(), c.text) << c.what;
        EXPECT_EQ(refused, c.refused) << c.what;
        EXPECT_EQ(field.caretPosition(), int(textLength(c.text))) << c.what;
    }
    keyboard.inputFieldType = common;
    keyboard.num = 0;
    field.setText("a中77a");
    // Positions count characters, not bytes: 1 to 4 covers "中77", which leaves "aa" with the caret
    // at 1.
    field.setSelectionAnchorPosition(1);
    field.setSelectionFocusPosition(4);
    type("del");
    EXPECT_EQ(field.text(), "aa");
    EXPECT_EQ(field.caretPosition(), 1);
    type("7");
    EXPECT_EQ(field.text(), "a7a");
    // The caret stands at 2, so adding this value directly would overflow an int. It has to stop
    // at the text's length, 3.
    keyboard.MoveCaretUp(INT32_MAX); // scripts use it to move to the end
    world.frames(1);
    EXPECT_EQ(field.caretPosition(), 3);
    field.setCaretPosition(1);
    // c has to see the caret already moved by b, without a frame in between; otherwise the text
    // would become "acb7a".
    for (const char* key : {"b", "c"}) keyboard.PressKey(key); // in the same frame, as scripts can
    EXPECT_EQ(field.text(), "abc7a");
    for (const char* key : {"del", "del"}) keyboard.PressKey(key);
    EXPECT_EQ(field.text(), "a7a");

    // The keyboard is closed while a key is held. The key can be pressed again afterwards.
    keyboard.OnEnterKeyBorder();
    keyboard.OnPressDownKeyBorder();
    board.setActive(false);
    EXPECT_FALSE(keyboard.pressedKey);
    board.setActive(true);
    type("7");
    // The held key typed one character on its way down and the new press adds another to "a7a": 3
    // + 1 + 1 = 5.
    EXPECT_EQ(textLength(field.text()), 5u);

    // A code field has a box for each character.
    InputField& pin = makeField("Code", {0, 50});
    SceneObject& list = element("stylelist", {0, 0}, {100, 20}, &pin.object());
    std::vector<Label*> boxes;
    std::vector<ClipPlayer*> carets;
    for (int i = 0; i < 4; ++i) {
        SceneObject& box = world.create("Box", &list);
        boxes.push_back(&box.add<Label>());
        carets.push_back(&world.create("Caret", &box).add<ClipPlayer>());
    }
    keyboard.inputFieldType = RichInputFieldType::code;
    keyboard.num = 4;
    keyboard.AttachToInputField(&pin);
    keyboard.AttachToCodeInputField(&pin);
    for (const char* key : {"7", "a"}) type(key);
    EXPECT_EQ(boxes[0]->text() + boxes[1]->text() + boxes[2]->text(), "7a");
    // Two characters are entered, so only the caret of the third box, the next one to fill, is
    // shown.
    for (int i = 0; i < 4; ++i) EXPECT_EQ(carets[size_t(i)]->object().isActive(), i == 2) << i;
    // Only two of these three fit into the limit of 4; the last must leave the text as it is.
    for (const char* key : {"7", "7", "7"}) type(key);
    EXPECT_EQ(pin.text(), "7a77");
}

TEST_F(Keyboards, MousePressesKeysWhereverTheHandPoints) {
    setScreenSize(800, 600);
    Camera& eyes = world.create("Eyes").add<Camera>();
    eyes.object().setTag("MainCamera");
    eyes.object().setPosition({0, 1.5f, 0});
    Input& input = world.part<Input>();
    input.hasMouse = true;

    SceneObject& board = element("Rich", {0, 20}, {250, 30});
    SceneObject& row = element("Row", {0, 0}, {250, 30}, &board);
    SceneObject &a = element("a", {-40, 0}, {28, 28}, &row), &caps = element("⇧", {40, 0}, {28, 28}, &row);
    Label& sign = world.create("Sign", &caps).add<Label>();
    sign.setText("⇧");
    a.add(classOf<RichVRKeyboardKey>(), [](Component& c) {
        static_cast<RichVRKeyboardKey&>(c).Keycode = "a", static_cast<RichVRKeyboardKey&>(c).KeycodeCaps = "A";
    });
    caps.add(classOf<RichVRKeyboardKey>(), [](Component& c) { static_cast<RichVRKeyboardKey&>(c).Keycode = "caps"; });
    row.add<RichVRKeyboardRow>();
    auto& keyboard = board.add<RichVRKeyboard>();
    keyboard.AttachToInputField(&field);

    SceneObject& flags = element("Flags", {0, -40}, {250, 30});
    SceneObject& line = element("Line", {0, 0}, {250, 30}, &flags);
    SceneObject &ireland = element("IE", {-40, 0}, {28, 28}, &line), &romania = element("RO", {40, 0}, {28, 28}, &line);
    for (SceneObject* flag : {&ireland, &romania})
        flag->add(classOf<CountryFlagsItem>(),
                  [&](Component& c) { static_cast<CountryFlagsItem&>(c).Keycode = flag->name(); });
    line.add<CountryFlagsRow>();
    auto& panel = flags.add<CountryFlagsPanel>();
    std::string chosen;
    panel.OnPress.add([&](std::string key) { chosen += key; });

    // The keyboard and the flags panel have handlers of the same names, so one generic function
    // serves both. The events sit on the whole panel, not on each key, which leaves it to the
    // panel to find the key under the pointer.
    auto connect = [](auto& keys) { // as content does
        using Keys = std::remove_reference_t<decltype(keys)>;
        auto& events = keys.object().template add<PointerEvents>();
        events.OnPointerEnterEvent.add(keys, &Keys::OnEnterKeyBorder);
        events.OnPointerDownEvent.add(keys, &Keys::OnPressDownKeyBorder);
        events.OnPointerUpEvent.add(keys, [&keys](PointerEvent*) { keys.OnPressUpKeyBorder(); });
    };
    connect(keyboard);
    connect(panel);
    world.frames(2);

    // The key's position is projected through the camera to get the mouse position. Press and
    // release are reported in separate frames, so that each is seen.
    auto click = [&](SceneObject& on) {
        Vector3 at = eyes.worldToScreenPoint(on.position());
        input.moveMouse({at.x, at.y});
        world.frames(2);
        for (bool down : {true, false}) {
            input.report(MouseButton::Left, down);
            world.frames(1);
        }
    };
    // The hand keeps pointing at caps during all three clicks. If it chose the key, the first
    // click would not type "a".
    right.lookAt(caps.position());
    click(a);
    click(caps);
    click(a);
    EXPECT_EQ(field.text(), "aA");
    EXPECT_EQ(sign.text(), "⇧") << "caps must not change the caption of keys without capitals";
    right.lookAt(romania.position());
    click(ireland);
    // The mouse still rests on the first flag while the hand's trigger presses the second. The key
    // must come from the pointer that pressed, which gives IE, RO and IE again.
    press(romania);
    click(ireland);
    EXPECT_EQ(chosen, "IEROIE");
}
