/*
 * Gives physics tests a world in which one call creates a placed object with its collider and
 * body. box() and ball() go through at() and addBody(), which tests also call directly to build
 * objects with other colliders.
 */
#pragma once

#include "engine/physics/character.h"
#include "engine/physics/joint.h"
#include "engine/physics/physics.h"
#include "tests/support/test_world.h"

// A world with helpers that create the objects of physics tests.
struct PhysicsWorld : TestWorld {
    engine::Physics& physics = part<engine::Physics>();

    // The box is 1 high, so its centre lies half a metre below the wanted surface.
    engine::SceneObject& floor(float top = 0) { return box({20, 1, 20}, {0, top - 0.5f, 0}, 0, "Floor"); }
    // An object with a mass of 0 is static.
    engine::SceneObject& box(engine::Vector3 size, engine::Vector3 position, float mass = 1, std::string name = "Box") {
        engine::SceneObject& object = at(position, std::move(name));
        object.add<engine::BoxCollider>().setSize(size);
        return addBody(object, mass);
    }
    engine::SceneObject& ball(float radius, engine::Vector3 position, float mass = 1, std::string name = "Ball") {
        engine::SceneObject& object = at(position, std::move(name));
        object.add<engine::SphereCollider>().setRadius(radius);
        return addBody(object, mass);
    }
    engine::SceneObject& at(engine::Vector3 position, std::string name = "Object",
                            engine::SceneObject* parent = nullptr) {
        engine::SceneObject& object = create(std::move(name), parent);
        object.setPosition(position);
        return object;
    }
    engine::SceneObject& addBody(engine::SceneObject& object, float mass) {
        if (mass > 0) object.add<engine::Body>().setMass(mass);
        return object;
    }
};
// Needs an object that has a body: one created with a mass of 0 has none, and the null result
// would be dereferenced.
inline engine::Body& bodyOf(engine::SceneObject& object) { return *object.get<engine::Body>(); }
