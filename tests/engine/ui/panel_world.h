#pragma once

#include "engine/graphics/camera.h"
#include "engine/input/input.h"
#include "engine/ui/controls.h"
#include "tests/support/test_world.h"

// A screen of 800 by 600 pixels with a panel, and a mouse, fingers and keys to use it.
class PanelWorld : public TestWorld {
public:
    PanelWorld() {
        engine::setScreenSize(800, 600);
        input.hasMouse = true;
        engine::EventSystem::require();
        canvas.renderMode = engine::CanvasMode::Overlay;
        canvas.object().add<engine::GraphicRaycaster>();
        frames(1);
    }

    // Adds an object to the panel. Its centre is at `place`, from the screen's lower left corner or the parent's
    // centre.
    template <class T> T& add(const std::string& name, engine::Vector2 place, engine::Vector2 size,
                              engine::SceneObject* parent = nullptr) {
        engine::SceneObject& object = create(name, parent ? parent : &canvas.object());
        auto& rectangle = object.add<engine::Rectangle>();
        rectangle.setSizeDelta(size);
        if (!parent) rectangle.setAnchors({0, 0}, {0, 0});
        rectangle.setAnchoredPosition(place);
        return object.add<T>();
    }
    // Adds a control with an image, which receives the pointer's events.
    template <class T> T& addControl(const std::string& name, engine::Vector2 place, engine::Vector2 size,
                                     engine::SceneObject* parent = nullptr) {
        return add<engine::Image>(name, place, size, parent).object().template add<T>();
    }

    void moveMouse(engine::Vector2 to) {
        input.moveMouse(to);
        frames(1);
    }
    void pressMouse(bool down = true) {
        input.report(engine::MouseButton::Left, down);
        frames(1);
    }
    void click(engine::Vector2 at) {
        moveMouse(at);
        pressMouse();
        pressMouse(false);
    }
    void touch(int64_t finger, engine::TouchPhase phase, engine::Vector2 at) {
        input.report(finger, phase, at);
        frames(1);
    }
    void strike(engine::Key key) {
        input.report(key, true);
        frames(1);
        input.report(key, false);
        frames(1);
    }
    void type(std::string_view text) {
        input.type(text);
        frames(1);
    }

    engine::Input& input = part<engine::Input>();
    engine::Canvas& canvas = create("Panel").add<engine::Canvas>();
};
