/*
 * Derives a template from the rig's JSON in memory: the components are copied in order to a new
 * list, without the character capsule and with the locomotion switched to a rigid body.
 */
#pragma once

#include "engine/core/files.h"
#include "engine/reflect/json.h"
#include "engine/scene/template.h"

// The game's rig with a rigid body instead of a character capsule.
inline engine::Keep<engine::Template> rigidPlayer() {
    engine::Json tree = engine::Json::parse(engine::files::readText(SOURCE_FOLDER "/content/player/rig.json"));
    engine::Json parts = engine::Json::array();
    for (engine::Json& part : tree["components"]) {
        if (part["type"] == "engine.CharacterCapsule") continue;
        if (part["type"] == "Hestan.SmoothLocomotion") part["ControllerType"] = "Rigidbody";
        parts.push_back(part);
    }
    tree["components"] = parts;
    return engine::Template::parse(tree.dump(), "rigid");
}
