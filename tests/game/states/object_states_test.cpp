/*
 * Tests object states: named groups of settings that a manager writes to objects, materials,
 * components and cameras when a group is entered. The first test builds its managers from JSON, so
 * it also covers references between parts of a copied template; the others build managers or
 * single states in code or from a script. Control runs from EnterState through the states of the
 * group to further managers linked to it. Most results are read from the changed objects, the rest
 * from messages counted in the world's log.
 */
#include "engine/script/vm.h"
#include "engine/ui/label.h"
#include "game/states/camera_state.h"
#include "game/states/component_state.h"
#include "game/states/object_states.h"
#include "tests/support/test_world.h"

using namespace engine;
namespace States = Varnholt::ObjectStateManager;
using Manager = States::ObjectStateManager;

// A keyboard key whose states change its position, material and lamp, and the state of its cap.
static const char* key = R"({
    "name": "Key",
    "components": [
        {"type": "Varnholt.ObjectStateManager.ObjectStateManager", "defaultStateGroup": "Normal", "stateGroups": [
            {"name": "Normal", "states": [
                {"type": "GameObjectState", "gameObject": {"ref": "Lamp"}, "isVisuable": false},
                {"type": "TransformObjectState", "transform": {"ref": "."}, "localPosition": [0, 0, 0]}
            ],
            "objectStateManagers": [{"ref": "Cap"}], "objectStateDefaultNames": ["Up"]},
            {"name": "Pressed", "states": [
                {"type": "GameObjectState", "gameObject": {"ref": "Lamp"}},
                {"type": "TransformObjectState", "transform": {"ref": "."}, "localPosition": [0, -0.004, 0]},
                {"type": "MaterialState", "material": {"asset": "paint"}, "properties": [
                    {"propertyName": "_BaseColor", "propertyType": "Color", "colorValue": [1, 0, 0, 1]},
                    {"propertyName": "_Smoothness", "propertyType": "Range", "floatValue": 0.75}]},
                {"type": "MonoBehaviorState", "monoBehaviour": {"ref": "Lamp", "type": "engine.Light"}, "enable": true, "properties": [
                    {"propertyName": "intensity", "propertyType": "Float", "floatValue": 3},
                    {"propertyName": "removed", "propertyType": "Float", "floatValue": 3},
                    {"propertyName": "color", "propertyType": "Color", "colorValue": [0, 1, 0, 1]}]}
            ],
            "objectStateManagers": [{"ref": "Cap"}], "objectStateDefaultNames": ["Down"]}
        ]}
    ],
    "children": [
        {"name": "Lamp", "components": [{"type": "Light"}]},
        {"name": "Cap", "components": [{"type": "Varnholt.ObjectStateManager.ObjectStateManager", "stateGroups": [{"name": "Up"}, {"name": "Down"}]}]}
    ]
})";

TEST(ObjectStates, EnteringAStateChangesTheObjectAndItsParts) {
    TestWorld world;
    // The template's Pressed group names the asset "paint", so the material is put into the
    // content before the template is parsed.
    Keep<Material> paint = Material::plain({1, 1, 1, 1});
    content().put("paint", paint);
    SceneObject& first = Template::parse(key, "Key")->instantiate(world);
    SceneObject& second = Template::of(first)->instantiate(world); // its states refer to its own parts
    SceneObject& lamp = *second.child("Lamp");
    // Nothing has called EnterState yet: instantiating alone entered the default group Normal,
    // whose first state turns the lamp off.
    EXPECT_FALSE(lamp.isActiveSelf());
    EXPECT_EQ(world.logged("StateGroup not found"), 0u);

    // The GameObjectState of Pressed leaves out isVisuable, and the lamp still turns on, so a
    // missing value counts as true.
    second.get<Manager>()->EnterState("Pressed");
    EXPECT_EQ(world.logged("Key(Clone)(Clone) EnterState: Pressed, currentState: Normal"), 1u);
    EXPECT_TRUE(lamp.isActiveSelf());
    // The first copy's lamp must stay off. If the second copy had kept the first one's references,
    // this lamp would have turned on instead.
    EXPECT_FALSE(first.child("Lamp")->isActiveSelf());
    EXPECT_EQ(second.localPosition().y, -0.004f);
    // The state writes to the shared asset itself, not to a copy for this key, so the values are
    // read from paint.
    EXPECT_EQ(paint->getFloat("_Smoothness"), 0.75f);
    EXPECT_EQ(paint->getColor("_BaseColor"), (Color{1, 0, 0, 1}));
    EXPECT_EQ(readMember(*lamp.get(*Class::find("engine.Light")), "intensity").number(), 3);
    // Linked managers and state names are paired by index: Cap is entry 0 of both lists, so
    // Pressed sends it to "Down". The first copy's Cap keeps "Up" from its own default group.
    EXPECT_EQ(second.child("Cap")->get<Manager>()->currentState, "Down");
    EXPECT_EQ(first.child("Cap")->get<Manager>()->currentState, "Up");

    // An unknown name is logged with the groups that exist, each followed by a comma and a space,
    // also the last. The object keeps what Pressed has set.
    second.get<Manager>()->EnterState("Lost");
    EXPECT_EQ(world.logged("StateGroup not found: Lost\nAvailable StateGroups: Normal, Pressed, "), 1u);
    EXPECT_TRUE(lamp.isActiveSelf());
}

TEST(ObjectStates, ManagersThatReferToEachOtherDoNotLoop) {
    TestWorld world;
    auto manager = [&](const char* name) -> Manager& {
        auto& made = world.create(name).add<Manager>();
        made.stateGroups = {make<States::StateGroup>("On")};
        // The groups are assigned after the component was added, so hasInit is cleared to make the
        // next EnterState take in the new list. The script test below does the same.
        made.hasInit = false;
        return made;
    };
    Manager &door = manager("Door"), &lock = manager("Lock"), &bell = manager("Bell");
    auto link = [](Manager& from, Manager& to) { from.stateGroups[0]->objectStateManagers.push_back(to); };
    link(door, lock);
    link(lock, door);
    link(lock, bell); // without the name of a state
    // Each list gets a single name. Door links only Lock, so that is enough; Lock links Door and
    // Bell, so "On" goes to Door at index 0 and nothing is left for Bell at index 1.
    door.stateGroups[0]->objectStateDefaultNames = lock.stateGroups[0]->objectStateDefaultNames = {"On"};
    // Door enters On and passes it to Lock, which would pass it back to Door. That step is
    // reported instead of followed; otherwise the calls would never end. Bell is reported too and
    // keeps its empty state.
    door.EnterState("On");
    EXPECT_EQ(lock.currentState, "On");
    EXPECT_EQ(bell.currentState, "");
    EXPECT_EQ(world.logged("leads back to Door"), 1u);
    EXPECT_EQ(world.logged("names no state for Bell"), 1u);
    // The second call reports the loop once more, which shows that the mark against loops is
    // cleared after each entry and doesn't block later ones.
    door.EnterState("On");
    EXPECT_EQ(world.logged("leads back to Door"), 2u);
}

TEST(ObjectStates, ScriptsFindManagersByObjectAndName) {
    TestWorld world;
    SceneObject& panel = world.create("Panel");
    for (int i = 0; i < 3; ++i)
        panel.add<Manager>().stateGroups = {make<States::StateGroup>("A"), make<States::StateGroup>("B")};
    Vm vm;
    // GetStateIndex counts from 0, so "B" is 1, and the unknown "C" gives 0, the same as the first
    // group. Script lists count from 1, so "B" is entry 2 of the names.
    vm.run(R"(
        local Manager = Varnholt.ObjectStateManager.ObjectStateManager
        local panel = engine.Find("Panel")
        assert(#Manager.GetObjectStateManagers(panel) == 3)
        assert(Manager.GetObjectStateManager(panel, "Default") == panel:GetComponent("Varnholt.ObjectStateManager.ObjectStateManager"))
        local third = Manager.GetObjectStateManager(panel, "Default_2")
        assert(Manager.objectStateManagerDic[panel]["Default_2"] == third)
        assert(third:GetStateIndex("B") == 1 and third:GetStateIndex("C") == 0)
        third.hasInit = false
        third:EnterState("B")
        assert(third.currentState == "B" and third:GetAllStateGroupNames()[2] == "B")
        assert(Manager.GetObjectStateManager(panel, "Other") == nil)

        local hidden = Varnholt.ObjectStateManager.StateGroup("Hidden")
        hidden:AddState(Varnholt.ObjectStateManager.GameObjectState{gameObject = panel, isVisuable = false})
        third.stateGroups, third.hasInit = {hidden}, false
        third:EnterState("Hidden")
    )");
    // The script enters groups only on the third manager, and its second list holds just Hidden,
    // so A and B are logged together once.
    EXPECT_EQ(world.logged("Panel StateGroups: AB"), 1u);
    EXPECT_FALSE(panel.isActive());
    // The dictionary is static and keyed by object, so a destroyed object must take its managers
    // out of it.
    panel.destroyNow();
    EXPECT_TRUE(Manager::objectStateManagerDic->empty());
}

TEST(ObjectStates, CameraSettingsApplyOnlyWhileTheCameraIsEnabled) {
    TestWorld world;
    auto& camera = world.create("Camera").add<Camera>();
    States::CameraState state;
    state.camera = camera;
    // The subtype is stored as an int because its enum depends on the type; auto lets one helper
    // take them all.
    auto set = [&](States::MainPropertyType type, auto subType, States::MainProperty property) {
        property.type = type;
        property.subType = int(subType);
        state.mainProperties.push_back(property);
    };
    using Type = States::MainPropertyType;
    set(Type::ProjectionType, States::ProjectionType::FieldOfView, {.floatValue = 30});
    set(Type::Rendering, States::RenderingType::Renderer, {.intValue = 0});
    set(Type::Rendering, States::RenderingType::Priority, {.intValue = 7});
    set(Type::Environment, States::EnvironmentType::BackgroundType, {.intValue = 2});
    set(Type::Output, States::OutputType::HDRRendering, {.intValue = 0});
    set(Type::Output, States::OutputType::MASS, {.intValue = 3});
    // Starts at a value other than -1, so that the change made by the Renderer entry with intValue
    // 0 can be seen.
    camera.data.rendererIndex = 4;
    // A state that disables the camera writes none of its main properties: the field of view stays
    // 60 although the list asks for 30.
    state.enable = false;
    state.EnterState();
    EXPECT_FALSE(camera.isEnabled());
    EXPECT_EQ(camera.fieldOfView, 60);
    state.enable = true;
    state.EnterState();
    EXPECT_TRUE(camera.isEnabled());
    EXPECT_EQ(camera.fieldOfView, 30);
    EXPECT_EQ(camera.data.rendererIndex, -1);
    EXPECT_EQ(camera.depth, 7);
    EXPECT_EQ(camera.clearFlags, ClearFlags::Color);
    EXPECT_FALSE(camera.hdr);
    EXPECT_TRUE(camera.msaa);

    state.mainPropertyType = Type::ProjectionType;
    // The new entry is filled from the camera as it is now, so it holds the 30 set above and not
    // the initial 60.
    state.CreateCameraProperty();
    EXPECT_EQ(state.mainProperties.back().floatValue, 30);
}

TEST(ObjectStates, ComponentFieldsAreListedWithTheirValues) {
    TestWorld world;
    auto& label = world.create("Label").add<Label>();
    label.setText("21 °C");
    States::MonoBehaviorState state;
    state.monoBehaviour = label;
    state.enable = true;
    state.FreshProperties();
    // Returns a pointer into the list. Adding or refreshing entries can move or remove them, so
    // look the property up again after each change.
    auto property = [&](const std::string& name) -> States::MonoBehaviourProperty* {
        for (auto& p : state.properties)
            if (p.propertyName == name) return &p;
        return nullptr;
    };
    ASSERT_TRUE(property("text"));
    EXPECT_EQ(property("text")->stringValue, "21 °C");
    property("text")->stringValue = "37 °C";
    state.properties.push_back({"removed", States::FieldKind::Int, 1});
    // A refresh drops entries whose field the component lacks, but keeps edited values: the label
    // still shows 21 °C here, yet EnterState then writes 37 °C.
    state.FreshProperties();
    EXPECT_FALSE(property("removed"));
    state.EnterState();
    EXPECT_EQ(label.text(), "37 °C");
}
