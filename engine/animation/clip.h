#pragma once

#include "engine/core/maths.h"
#include "engine/core/object.h"
#include "engine/reflect/value.h"

#include <string>
#include <vector>

namespace engine {

class SceneObject;

// A value that a clip changes over time.
struct Channel {
    enum class Kind {
        Position,   // local; 3 numbers per key
        Rotation,   // local; 4 numbers per key: x y z w
        Scale,      // local; 3 numbers per key
        Angles,     // local Euler angles, which may exceed 360 degrees; 3 numbers
        BlendShape, // of the object's skinned mesh, with the name `field`; 1 number, 0 to 1
        Field,      // a described field, named by `component` and `field`; as many numbers as it has
    };
    enum class Between { Linear, Step, Smooth }; // in `Smooth`, a key consists of in-tangent, value, out-tangent

    std::string path; // "Bip001/Bip001 Pelvis", below the animated object; empty for that object itself
    Kind kind = Kind::Position;
    std::string component, field;
    Between between = Between::Linear;
    std::vector<float> times;  // seconds, ascending
    std::vector<float> values; // `width()` numbers per key, three times as many when `between` is `Smooth`

    size_t width() const;         // numbers per key
    Vector4 at(float time) const; // before the first and after the last key, the value stays the same
};

struct ClipEvent {
    float time = 0;   // seconds
    std::string call; // an operation of a component on the animator's or clip player's object
    Value value;      // argument for `call`, if any
};

// An animation of a tree of objects, with events.
class Clip : public Asset {
public:
    float length = 0; // seconds
    bool loops = false;
    std::vector<Channel> channels;
    std::vector<ClipEvent> events; // sorted by time

    // Applies the pose at this time. To play a clip, keep an `AnimatedTree` instead.
    void sample(SceneObject& object, float time) const;
    // Converts a time before the start or after the end into one within the clip.
    float wrapped(double time) const;
    void check() const; // throws an Error that names the channel whose keys are wrong
};

}
