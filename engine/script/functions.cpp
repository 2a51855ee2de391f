#include "engine/animation/tween.h"
#include "engine/content/preload.h"
#include "engine/graphics/drawing.h"
#include "engine/reflect/help.h"
#include "engine/scene/prebuild.h"
#include "engine/scene/time_stop.h"
#include "engine/scene/wanted_scene.h"

// Functions for scripts such as engine.Find and engine.Create, the clocks in engine.Time, and engine.Settings.
namespace engine {

struct Functions {
    // Finds the first active object: "Tray" anywhere, "Desk/Tray" directly below a Desk, "/Boot" without a parent.
    static SceneObject* Find(const std::string& path) { return World::current().find(path); }
    static SceneObject* FindByTag(const std::string& tag) { return World::current().findByTag(tag); }
    // Finds the first component of a class that is on an active object.
    static Component* FindComponent(const Class& type) { return World::current().first(type); }
    static std::vector<Ref<Component>> FindComponents(const Class& type) {
        auto found = World::current().all(type);
        return {found.begin(), found.end()};
    }
    static SceneObject& Create(const std::string& name, SceneObject* parent) {
        return World::current().create(name, parent);
    }
    // Creates an object from a template, from a template's address, or as a copy of another object. Its name ends in
    // "(Clone)".
    static SceneObject& Instantiate(Value what, SceneObject* parent) {
        Keep<Template> source = what.as<Template>();
        if (auto* object = what.as<SceneObject>()) source = Template::of(*object);
        if (what.kind() == Value::Kind::Text) source = content().load<Template>(what.text());
        if (!source) wants("a template, its address, or an object to copy", what);
        return source->instantiate(World::current(), parent);
    }

    // Replaces the current scenes by another one; `app:enter` calls this. Everything that came with the old scenes is
    // destroyed, also items that were carried elsewhere, except roots with `survivesScenes`.
    static SceneObject& EnterScene(const std::string& address) {
        World& world = World::current();
        Keep<Template> source = content().load<Template>(address);
        std::vector<Ref<SceneObject>> former;
        for (SceneObject* root : world.roots())
            if (!root->sceneName.empty() && !root->survivesScenes) former.push_back(root);
        std::string before = std::exchange(world.activeScene, std::filesystem::path(address).stem().string());
        SceneObject* made = nullptr;
        try {
            made = &source->instantiate(world);
        } catch (...) {
            world.activeScene = before;
            throw;
        }
        for (auto& root : former)
            if (root) root->destroyNow();
        return *made;
    }
    static Keep<Asset> Load(const std::string& address, const Class& type) { return content().load(address, type); }
    // Starts loading content that is needed soon, and everything it refers to, in the background.
    static void Prepare(std::vector<std::string> addresses) {
        Drawing::current().prepareShaders();
        preloadContent(std::move(addresses));
    }
    // Builds instances of these templates in advance, for the next `Instantiate` or `EnterScene`.
    static void BuildAhead(std::vector<std::string> templates) { prebuild(World::current(), std::move(templates)); }
    static void Destroy(Object* what, float seconds) {
        if (auto* object = dynamic_cast<SceneObject*>(what)) object->destroyAfter(seconds);
        else if (seconds > 0) tweens::call(seconds, [alive = Ref<Object>(what)] { Destroy(alive, 0); });
        else if (auto* component = dynamic_cast<Component*>(what)) SceneObject::destroy(*component);
        else if (auto* asset = dynamic_cast<Counted*>(what)) asset->destroy();
    }
    static bool HasContent(const std::string& address) { return content().has(address); }
    static Value WantedScene() {
        const std::string& address = World::current().part<engine::WantedScene>().address;
        return address.empty() ? Value() : Value(address);
    }
    static bool IsAlive(Value what) { return !what.isNone(); }
    // Describes a class or an enumeration; "" lists all classes.
    static std::string Describe(const std::string& name) { return describe(name); }
    static std::string ClassName(Object* what) { return what ? classOf(*what).name : ""; }
};

struct Time {
    static Clock& clock() { return World::current().clock; }
    static double time() { return clock().time; }
    static double unscaledTime() { return clock().unscaledTime; }
    static double realTime() { return World::current().realTime(); }
    static float frameTime() { return clock().delta(); }
    static float unscaledFrameTime() { return clock().unscaledFrameTime; }
    static int64_t frame() { return int64_t(clock().frame); }
    static float scale() { return clock().scale; }
    static void setScale(float scale) {
        if (!(scale >= 0 && scale <= 100)) throw Error("the time scale is a number from 0 to 100");
        World::current().part<TimeStops>().setScale(scale);
    }
    static float step() { return clock().step; }
    static void setStep(float step) {
        if (!(step >= 0.0005f && step <= 1)) throw Error("a physics step lasts from 0.0005 to 1 second");
        clock().step = step;
    }
};

// Small values that are stored on this device: engine.Settings.Set("leftHanded", 1).
struct Settings {
    static StoredSettings& stored() { return *World::current().settings; }
    static Value Get(const std::string& key, Value otherwise) {
        StoredSettings& all = stored();
        if (!all.has(key)) return otherwise;
        // Flags are stored as 0 and 1. Scripts get them back as flags, because in Lua 0 counts as true.
        if (otherwise.kind() == Value::Kind::Flag) return Value(all.number(key, otherwise.flag()) != 0);
        // Find the stored type: reading a value as another type returns the given default, so the results for the
        // defaults 0 and 1 differ.
        if (int64_t whole = all.whole(key, 0); whole == all.whole(key, 1)) return Value(whole);
        if (double number = all.number(key, 0); number == all.number(key, 1)) return Value(number);
        // If the script expects a number, this text was written into the file by hand. Use the default unless it is a
        // number; otherwise the script would fail at each start.
        double number = 0;
        if (!otherwise.isNumber()) return Value(all.text(key));
        if (!parseNumber(all.text(key), number) || !(std::abs(number) < 1e15)) return otherwise;
        return number == std::floor(number) ? Value(int64_t(number)) : Value(number);
    }

    static void Set(const std::string& key, Value value) {
        switch (value.kind()) {
        case Value::Kind::Flag:
        case Value::Kind::Whole: stored().set(key, value.whole()); break;
        case Value::Kind::Number: stored().set(key, value.number()); break;
        case Value::Kind::Text: stored().set(key, value.text()); break;
        default: wants("a number or a text to store", value);
        }
    }
    static bool Has(const std::string& key) { return stored().has(key); }
    static void Remove(const std::string& key) { stored().remove(key); }
    static void Save() { stored().saveSoon(); } // in the background; the end of the game saves them too
};

}

using namespace engine;
DESCRIBE(engine::Settings, engine::Record) {
    method<&Self::Get>("Get").defaults(nullptr);
    METHODS(Set, Has, Remove, Save);
}
DESCRIBE(engine::Functions, engine::Record) {
    METHODS(Find, FindByTag, FindComponent, FindComponents);
    method<&Self::Create>("Create").defaults(nullptr);
    method<&Self::Instantiate>("Instantiate").defaults(nullptr);
    METHODS(EnterScene);
    // `classOf` could deadlock here with another thread that is creating the same class and waits for this description.
    method<&Self::Load>("Load").defaults(Value(Class::require(typeid(Asset))));
    method<&Self::Destroy>("Destroy").defaults(0.0f);
    METHODS(Prepare, BuildAhead, HasContent, WantedScene, IsAlive, ClassName);
    method<&Self::Describe>("Describe").defaults("");
}
DESCRIBE(engine::Time, engine::Record) {
    PROPERTIES(time, unscaledTime, realTime, frameTime, unscaledFrameTime, frame);
    property<&Self::scale, &Self::setScale>("scale");
    property<&Self::step, &Self::setStep>("step");
}
