/*
 * Turns binding paths such as "<Keyboard>/space" into values of the current input, and lets named
 * actions announce changes. A path is parsed when first read and then remembered, and an action
 * takes the strongest of its bindings. Enabling an action lists it in the world's EnabledActions,
 * which calls `beginFrame` in the input stage; there the new value is compared with the former one
 * and listeners are told. Between frames, actions can also be asked for their value directly.
 * Actions and sets are loaded from JSON files, whose field names are declared at the end.
 */
#include "engine/input/action.h"

#include "engine/content/content.h"
#include "engine/reflect/json.h"

#include <algorithm>

namespace engine {

// --- paths

// The control, key or mouse value that a binding path refers to.
struct Reading {
    enum { None, Device, Key, Button, MousePosition, MouseDelta, Scroll } kind = None;
    uint32_t traits = 0;
    int number = 0; // of the control, key or button
    char part = 0;  // 'x' or 'y' if only one axis is wanted, otherwise 0

    Vector2 from(const Input& input) const {
        Vector2 value = whole(input);
        // A single axis is moved to x, where one-dimensional callers look for it: with part 'y',
        // (0.3, -0.8) becomes (-0.8, 0).
        return part == 'x' ? Vector2(value.x, 0) : part == 'y' ? Vector2(value.y, 0) : value;
    }

private:
    Vector2 whole(const Input& input) const {
        switch (kind) {
        case Device: return input.largest(traits, Control(number));
        case Key: return Vector2(input.plays(engine::Key(number)) ? 1 : 0, 0);
        case Button:
            // A click that starts and ends within one frame is no longer held, but still counts
            // through `wentDown`.
            return Vector2(input.mouse.isHeld(MouseButton(number)) || input.mouse.wentDown(MouseButton(number)) ? 1 : 0,
                           0);
        case MousePosition: return input.mousePosition;
        case MouseDelta: return input.mouseDelta;
        case Scroll: return input.scroll;
        case None: break;
        }
        return Vector2(0);
    }
};

// Parses a path such as "<XRController>{LeftHand}/{grip}": a device, which hand, a control, and optionally "/x" or
// "/y".
static Reading parsePath(std::string_view path) {
    // Cuts a bracketed word off the front of the path. If the path doesn't start with `open`, or
    // `close` is missing, it stays as it is and the result is empty.
    auto between = [&](char open, char close) -> std::string_view {
        if (path.empty() || path[0] != open) return {};
        size_t end = path.find(close);
        if (end == std::string_view::npos) return {};
        std::string_view inner = path.substr(1, end - 1);
        path.remove_prefix(end + 1);
        return inner;
    };
    // The device must be cut off before the hand. The example above gives "XRController" and
    // "LeftHand", and leaves "/{grip}".
    std::string_view device = between('<', '>'), usage = between('{', '}');
    if (path.empty() || path[0] != '/') return {};
    path.remove_prefix(1);
    Reading reading;
    // The axis is removed before the braces, so "{grip}/x" becomes "grip" with part 'x'. The key
    // in "<Keyboard>/x" is not taken for an axis, because its slash is already gone.
    if (path.ends_with("/x") || path.ends_with("/y")) {
        reading.part = path.back();
        path.remove_suffix(2);
    }
    if (path.starts_with('{') && path.ends_with('}')) path = path.substr(1, path.size() - 2);

    // An unknown name leaves `kind` at None, which callers treat as a path without a control.
    auto find = [&](auto kind, const std::type_info& names, std::string_view name) {
        auto value = valueNamed(names, name);
        if (!value) return;
        reading.kind = kind;
        reading.number = int(*value);
    };
    if (device == "Keyboard") {
        // Enumerators can't start with a digit, so "5" is looked up as "Digit5".
        find(Reading::Key, typeid(Key),
             path.size() == 1 && path[0] >= '0' && path[0] <= '9' ? "Digit" + std::string(path) : path);
    } else if (device == "Mouse") {
        if (path == "position") reading.kind = Reading::MousePosition;
        else if (path == "delta") reading.kind = Reading::MouseDelta;
        else if (path == "scroll") reading.kind = Reading::Scroll;
        else if (path.ends_with("Button")) find(Reading::Button, typeid(MouseButton), path.substr(0, path.size() - 6));
    } else {
        // Device and hand are combined: "<XRController>{LeftHand}" asks for InHand and Left
        // together. If neither is known, no control is looked up.
        if (device == "XRController") reading.traits = InputDevice::InHand;
        if (device == "XRHMD") reading.traits = InputDevice::Head;
        if (device == "Gamepad") reading.traits = InputDevice::GameController;
        if (usage == "LeftHand") reading.traits |= InputDevice::Left;
        if (usage == "RightHand") reading.traits |= InputDevice::Right;
        if (reading.traits) find(Reading::Device, typeid(Control), path);
    }
    return reading;
}

static const Reading& readingOf(const std::string& path) {
    static std::unordered_map<std::string, Reading> known;
    // Failed paths are remembered too, so the warning appears once and not on each read.
    // References to the map's values stay valid when it grows.
    auto [found, fresh] = known.try_emplace(path);
    if (fresh && !path.empty()) {
        found->second = parsePath(path);
        if (found->second.kind == Reading::None) logWarning("there is no control \"{0}\"; it always reads 0", path);
    }
    return found->second;
}

Vector2 InputBinding::read(const Input& input) const {
    // A path takes precedence over the four directions.
    if (!path.empty()) return readingOf(path).from(input);
    auto key = [&](const std::string& path) { return path.empty() ? 0 : readingOf(path).from(input).x; };
    // Opposite keys cancel out. Right and up give (1, 1), whose length of 1.41 is reduced to 1, so
    // about (0.71, 0.71).
    Vector2 stick(key(right) - key(left), key(up) - key(down));
    return length(stick) > 1 ? normalized(stick) : stick; // diagonals are not faster
}

// --- actions

// Updates the enabled actions of a world at the start of each frame.
struct EnabledActions {
    explicit EnabledActions(World& world) {
        world.at(
            Stage::Input,
            [this, &world] {
                const Input& input = world.part<Input>();
                // References to destroyed actions have become null and are dropped here.
                std::erase_if(actions, [](auto& action) { return !action; });
                auto present = actions; // a copy, because listeners may enable others
                // `enabled` is checked again for each action, because a listener called earlier in
                // this loop may have disabled it.
                for (auto& action : present)
                    if (action && action->enabled) action->beginFrame(input);
            },
            1);
    }
    // An action that outlives the world can then be enabled in the next one; otherwise `enable`
    // would return early and never list it.
    ~EnabledActions() {
        for (auto& action : actions)
            if (action) action->enabled = false;
    }
    std::vector<Ref<InputAction>> actions;
};

InputAction::InputAction(std::string name, std::string path, bool isValue) : isValue(isValue) {
    this->name = std::move(name);
    bindings.push_back({std::move(path)});
}
void InputAction::enable() {
    // A second entry in the list would make the action begin each frame twice.
    if (enabled) return;
    World& world = World::current();
    world.part<EnabledActions>().actions.push_back(this);
    enabled = true;
    before = read(world.part<Input>()); // a button that is already held is not pressed again
    wasPressed = length(before) > 0.5f;
}
void InputAction::disable() {
    if (!enabled) return;
    enabled = false;
    std::erase(World::current().part<EnabledActions>().actions, this);
}

// The longest value wins and values are not added, so a stick at 0.4 and a key at 1 give 1. On a
// tie, the earlier binding is kept.
Vector2 InputAction::read(const Input& input) const {
    Vector2 most(0);
    for (const InputBinding& binding : bindings)
        if (Vector2 value = binding.read(input); length(value) > length(most)) most = value;
    return most;
}
// Reads the input as it is now, not the value stored by `beginFrame`.
Vector2 InputAction::value2D() const { return enabled ? read(World::current().part<Input>()) : Vector2(0); }
bool InputAction::isPressed() const { return length(value2D()) > 0.5f; }
// Stays true for the rest of the frame in which the action was performed, however often it is
// asked.
bool InputAction::wasPerformed() const { return enabled && performedIn == World::current().clock.frame; }

void InputAction::beginFrame(const Input& input) {
    Vector2 value = read(input);
    bool isPressed = length(value) > 0.5f;
    // A value action performs on each change to something other than zero, a button when it passes
    // 0.5. If a stick goes from 0 to 0.3, 0.7, 0.9 and 0.2, the former performs four times and the
    // latter once, at 0.7.
    bool performs = isValue ? value != before && value != Vector2(0) : isPressed && !wasPressed;
    // All state is stored before listeners are called, so one that asks `wasPerformed` already
    // gets true.
    before = value;
    wasPressed = isPressed;
    if (!performs) return;
    performedIn = input.world.clock.frame;
    performed.raise(this);
}

void InputActionMap::enable() const {
    for (auto& action : actions)
        if (action) action->enable();
}
void InputActionMap::disable() const {
    for (auto& action : actions)
        if (action) action->disable();
}
void InputActionSet::enable() const {
    for (auto& map : maps) map.enable();
}
void InputActionSet::disable() const {
    for (auto& map : maps) map.disable();
}
InputAction* InputActionSet::find(std::string_view name) const {
    for (auto& map : maps)
        for (auto& action : map.actions)
            if (action && (action->name == name || map.name + "/" + action->name == name)) return action;
    return nullptr;
}

// --- files: an action is {"value": true, "bindings": [{"path": "<Keyboard>/space"}]}; a set refers to actions by
// address

class ActionReader : public JsonReader {
    // A field that refers to an action holds an address in the JSON, and the action is loaded from
    // its own file.
    Value reference(const Type& type, const Json& json) override {
        if (!json.is_string()) fail("wants the address of an action");
        return Value(content().load(json.get<std::string>(), *type.objectClass()));
    }
};
// `varnholt-pack` refuses content with logged errors, and the game continues without these controls.
static void checkControls(const InputAction& action, const std::string& file) {
    // Uses `parsePath` directly, so a bad path is reported as an error with its file, without the
    // warning from `readingOf`. Empty paths are unused and skipped.
    for (const InputBinding& binding : action.bindings)
        for (auto* path : {&binding.path, &binding.up, &binding.down, &binding.left, &binding.right})
            if (!path->empty() && parsePath(*path).kind == Reading::None)
                logError("{0}: there is no control \"{1}\"", file, *path);
}
// Lets `readAction` serve both classes. A set has no bindings of its own; its actions are checked
// when their files are read.
static void checkControls(const InputActionSet&, const std::string&) {}

template <class T> static Keep<Asset> readAction(const AssetFile& file) {
    ActionReader reader;
    reader.file = file.address;
    auto made = make<T>();
    // "input/jump.action.json" gives the name "jump". An address without a slash also works, since
    // npos + 1 is 0.
    std::string name = file.address.substr(file.address.rfind('/') + 1);
    made->name = name.substr(0, name.find('.'));
    reader.readFields(classOf<T>(), made.get(), parseJson(file.text(), file.address));
    checkControls(*made, file.address);
    return made;
}
static AssetReader readsActions(classOf<InputAction>, {".action.json"}, readAction<InputAction>);
static AssetReader readsSets(classOf<InputActionSet>, {".actions.json"}, readAction<InputActionSet>);

}

DESCRIBE(engine::InputBinding, engine::Record) { FIELDS(path, up, down, left, right); }
DESCRIBE(engine::InputAction, engine::Asset) {
    // The JSON key "value" sets `isValue`, not a reading of the control.
    field<&Self::isValue>("value");
    FIELDS(bindings);
    EVENTS(performed);
    property<&Self::isEnabled>("enabled");
    method<&Self::enable>("Enable");
    method<&Self::disable>("Disable");
    method<&Self::value>("ReadValue");
    method<&Self::value2D>("ReadValue2D");
    method<&Self::isPressed>("IsPressed");
    method<&Self::wasPerformed>("WasPerformed");
}
// Maps have no reader of their own; they are written inside the file of their set.
DESCRIBE(engine::InputActionMap, engine::Record) {
    FIELDS(name, actions);
    method<&Self::enable>("Enable");
    method<&Self::disable>("Disable");
}
DESCRIBE(engine::InputActionSet, engine::Asset) {
    FIELDS(maps);
    method<&Self::enable>("Enable");
    method<&Self::disable>("Disable");
    method<&Self::find>("FindAction");
}
