/*
 * Prepares a scene for tests that point at a user interface with either hand. The members create
 * the world, the canvas and the hands in the order of their declaration, so `world` must stay
 * first. The constructor then turns the canvas into a panel that can be hit, gives each hand a
 * line and a pointer, and runs two frames before the test begins. Tests add their controls with
 * `element`.
 */
#pragma once

#include "engine/ui/controls.h"
#include "game/controls/ui_pointer.h"
#include "tests/support/player.h"

// A panel 2 m in front of two hands with pointers. One panel unit is 1 cm.
struct HandPanel : testing::Test {
    GameWorld world;
    engine::Ref<Hestan::VRUISystem> ui = Hestan::VRUISystem::Instance();
    engine::Canvas& canvas = world.create("Panel").add<engine::Canvas>();
    engine::SceneObject& left = world.create("LeftPointer");
    engine::SceneObject& right = world.create("RightPointer");

    HandPanel() {
        canvas.object().setPosition({0, 1.5f, 2});
        canvas.object().setLocalScale(engine::Vector3(0.01f));
        // At the scale of 0.01 this is 3 m by 2 m.
        canvas.rectangle().setSizeDelta({300, 200});
        canvas.object().add<engine::GraphicRaycaster>();
        canvas.object().add<Hestan::VRCanvas>();
        left.setPosition({-0.3f, 1.5f, 0});
        right.setPosition({0.3f, 1.5f, 0});
        engine::SceneObject& dot = world.create("UICursor");
        dot.add<engine::Canvas>();
        for (engine::SceneObject* hand : {&left, &right}) {
            hand->add<engine::LineRenderer>();
            hand->add(engine::classOf<Hestan::UIPointer>(), [&](engine::Component& c) {
                auto& pointer = static_cast<Hestan::UIPointer&>(c);
                pointer.ControllerSide = hand == &right ? Hestan::ControllerHand::Right : Hestan::ControllerHand::Left;
                pointer.cursor = engine::Template::of(dot);
            });
        }
        world.frames(2);
    }
    engine::SceneObject& element(const std::string& name, engine::Vector2 place, engine::Vector2 size,
                                 engine::SceneObject* parent = nullptr) {
        engine::SceneObject& object = world.create(name, parent ? parent : &canvas.object());
        // The local pose and scale are reset, so place and size count in the parent's units: {50,
        // 20} directly on the canvas is 50 cm by 20 cm.
        object.setLocalPose(engine::Vector3(0), engine::noRotation);
        object.setLocalScale(engine::Vector3(1));
        auto& rectangle = object.add<engine::Rectangle>();
        rectangle.setSizeDelta(size);
        rectangle.setAnchoredPosition(place);
        object.add<engine::Image>();
        return object;
    }
};
