#pragma once

#include "engine/core/maths.h"
#include "engine/core/object.h"
#include "engine/reflect/value.h"

#include <string>
#include <vector>

namespace engine {

class SceneObject;

// One thing that a clip changes over time.
struct Channel {
    enum class Kind {
        Position,
        Rotation,
        Scale,      // local ones; 3, 4 (x y z w) and 3 numbers a key
        Angles,     // local Euler angles, which may turn further than once round; 3 numbers
        BlendShape, // of the object's skinned mesh, by `field`; 1 number, 0 to 1
        Field,      // a described one: `component` and `field`; as many numbers as it has
    };
    enum class Between { Linear, Step, Smooth }; // Smooth: each key is in-tangent, value, out-tangent

    std::string path; // "Bip001/Bip001 Pelvis", from the object that is animated; empty is that object itself
    Kind kind = Kind::Position;
    std::string component, field;
    Between between = Between::Linear;
    std::vector<float> times, values; // seconds, ascending; `width()` numbers a key, three times as many when Smooth

    size_t width() const;         // numbers a key
    Vector4 at(float time) const; // holds the first and the last value outside
};

struct ClipEvent {
    float time = 0;   // seconds
    std::string call; // an operation of a component that stands beside the animator or clip player
    Value value;      // passed to it when there is one
};

// How a tree of objects moves, and what happens meanwhile.
class Clip : public Asset {
public:
    float length = 0; // seconds
    bool loops = false;
    std::vector<Channel> channels;
    std::vector<ClipEvent> events; // by time

    // Puts the tree into the pose of that moment. Who plays a clip for long keeps an `AnimatedTree`.
    void sample(SceneObject& object, float time) const;
    // The place in the clip for a time that may run past its end or before its start.
    float wrapped(double time) const;
    void check() const; // throws an Error that names the channel whose keys do not fit together
};

}
