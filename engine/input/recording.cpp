/*
 * Turns a JSON recording into input reports that replay headset, controllers, gamepad, keys, mouse
 * and touches. `RecordingReader` splits the marks: positions and rotations go into tracks, while
 * keys, buttons, scrolling and device controls stay in the mark as steps. A named place gets a
 * placeholder in its track, plus an aim that holds the placeholder's index. In each frame, `play`
 * first lets `aim` fill placeholders from the guide, then applies the marks that are due, and
 * finally reports the interpolated poses and pointers. `end` releases what is still held or
 * connected.
 */
#include "engine/input/recording.h"

#include "engine/core/files.h"
#include "engine/core/log.h"
#include "engine/reflect/json.h"

#include <algorithm>

namespace engine {

// A value that is interpolated between marks; null while the device is disconnected.
template <class T> struct Track {
    // Sorted by time, which `at` needs for its binary search. Two marks may share a time; the
    // later one then counts from that moment on.
    std::vector<std::pair<double, std::optional<T>>> marks;

    // The returned index stays valid because marks are only appended. Aims use it to fill in the
    // value later.
    size_t add(double time, std::optional<T> value) {
        marks.emplace_back(time, std::move(value));
        return marks.size() - 1;
    }
    // Null before the first mark, and the last value after the last one. With 0 at 1 s and 10 at 3
    // s, 2 s gives t = 0.5 and thus 5. Before a null mark the value holds still instead of fading.
    std::optional<T> at(double time) const {
        auto after =
            std::upper_bound(marks.begin(), marks.end(), time, [](double t, auto& mark) { return t < mark.first; });
        if (after == marks.begin()) return {};
        auto& [from, value] = *std::prev(after);
        if (!value || after == marks.end() || !after->second) return value;
        // `after` is the first mark later than `time`, and `from` is not later, so the divisor is
        // greater than 0.
        float t = float((time - from) / (after->first - from));
        if constexpr (std::is_same_v<T, Quaternion>) return slerp(*value, *after->second, t);
        else return lerp(*value, *after->second, t);
    }
};

// The position in this table is the `kind` that indexes the tracks, aims and devices below.
static constexpr struct {
    const char* name;
    uint32_t traits;
} recordable[] = {{"headset", InputDevice::Head},
                  {"leftController", InputDevice::LeftHand},
                  {"rightController", InputDevice::RightHand},
                  {"gamepad", InputDevice::GameController}};
static constexpr size_t kinds = std::size(recordable);

struct Recording {
    struct Controls { // the controls of one device, from a mark on
        size_t kind;
        bool isThere;
        std::vector<std::pair<Control, Vector2>> values;
    };
    struct Mark {
        double at = 0;
        std::vector<Controls> devices;
        // In the optional members, null means that the mark says nothing and the state stays. An
        // empty list is different: it releases everything of that sort.
        std::optional<std::vector<Key>> keys;
        std::optional<std::vector<MouseButton>> buttons;
        std::optional<Vector2> scroll;
        std::optional<std::vector<int>> fingers;
    };
    // A mark with a named place. The place is determined while the device is on its way there, and then stays.
    struct Aim {
        double at;
        NamedPlace place;
        std::optional<size_t> position, rotation; // indices of the marks in the tracks
    };
    struct Aims {
        std::vector<Aim> list;
        // The first aim that hasn't been reached yet. Those before it are settled and keep their
        // place.
        size_t next = 0;
    };
    std::vector<Mark> marks;
    Aims poseAims[kinds], mouseAims;
    std::map<int, Aims> touchAims;
    Track<Vector3> positions[kinds];
    Track<Quaternion> rotations[kinds];
    Track<Vector2> mouse;
    std::map<int, Track<Vector2>> touches;

    std::shared_ptr<Guide> guide;
    bool isOver = false;

    void play(Input& input, double now);
    void end(Input& input);

private:
    template <class Resolve> void follow(Aims& aims, double now, const Resolve& resolve);
    void aim(double now);
    void apply(const Mark& mark, Input& input);
    size_t next = 0;
    Ref<InputDevice> devices[kinds];
    std::vector<Key> heldKeys;
    std::vector<MouseButton> heldButtons;
    std::vector<int> fingersDown;
    // The pose last reported for each kind. The guide gets it as the current pose, and it stands
    // in for a place that isn't found.
    Pose shown[kinds];
    Vector2 pointer{0};
    std::map<int, Vector2> fingerTips;
};

// --- reading

class RecordingReader : public JsonReader {
public:
    Recording read(const Json& json) {
        if (!json.is_object() || !json.contains("marks") || !json["marks"].is_array()) fail("wants {\"marks\": [...]}");
        Step all(*this, "marks");
        for (size_t i = 0; i < json["marks"].size(); ++i) {
            Step one(*this, i);
            readMark(json["marks"][i]);
        }
        return std::move(recording);
    }

private:
    template <class T> T get(const Json& json) {
        T value{};
        // Qualified because this class's own `read` hides the one it inherits.
        JsonReader::read(typeOf<T>(), &value, json);
        return value;
    }
    template <class T> std::vector<T> names(const Json& json) {
        if (!json.is_array()) fail("wants a list of names");
        std::vector<T> list;
        for (auto& name : json) {
            auto value = name.is_string() ? valueNamed(typeid(T), name.get<std::string>()) : std::nullopt;
            // `fail` must not return, because the next line dereferences `value`.
            if (!value) fail("there is no " + name.dump());
            list.push_back(T(*value));
        }
        return list;
    }

    void readMark(const Json& json) {
        if (!json.is_object() || !json.contains("at")) fail("wants \"at\", the time in seconds");
        Recording::Mark mark;
        // The time gets a pass of its own, because reading the other members stores it in tracks
        // and aims, whatever their order.
        for (auto& [name, value] : json.items()) {
            Step step(*this, name);
            if (name == "at") mark.at = get<double>(value);
        }
        // Written as a negation so that NaN fails too. Equal times pass.
        if (!(mark.at >= 0) || (!recording.marks.empty() && mark.at < recording.marks.back().at))
            fail("at " + std::to_string(mark.at) + " is earlier than the previous mark, or negative");
        for (auto& [name, value] : json.items()) {
            Step step(*this, name);
            if (name == "keys") mark.keys = names<Key>(value);
            else if (name == "mouse") readMouse(mark, value);
            else if (name == "touches") readTouches(mark, value);
            else if (name != "at" && name != "comment") readDevice(mark, name, value);
        }
        recording.marks.push_back(std::move(mark));
    }

    void readMouse(Recording::Mark& mark, const Json& json) {
        if (!json.is_object()) fail("wants position, buttons or scroll");
        if (json.contains("at")) {
            // The zero is a placeholder, which `aim` overwrites once playing gets to this place.
            size_t position = recording.mouse.add(mark.at, Vector2(0));
            recording.mouseAims.list.push_back({mark.at, readPlace(json, {"at", "with", "offset"}), position, {}});
        } else if (!json.contains("position") && !recording.mouse.marks.empty()) { // the pointer rests until this mark
            // Without this mark the pointer would already be moving: with positions at 1 s and 3 s
            // and a click at 2 s, it would click halfway. The copied value may itself be a
            // placeholder, so the aim without a place makes `aim` copy it again when it is known.
            size_t position = recording.mouse.add(mark.at, recording.mouse.marks.back().second);
            recording.mouseAims.list.push_back({mark.at, {}, position, {}});
        }
        for (auto& [name, value] : json.items()) {
            Step step(*this, name);
            if (json.contains("at") && (name == "at" || name == "with" || name == "offset")) continue;
            if (name == "position") recording.mouse.add(mark.at, get<Vector2>(value));
            else if (name == "buttons") mark.buttons = names<MouseButton>(value);
            else if (name == "scroll") mark.scroll = Vector2(0, get<float>(value));
            else fail("a mouse has no such thing");
        }
    }

    void readTouches(Recording::Mark& mark, const Json& json) {
        if (!json.is_object()) fail("wants fingers with their places, {\"0\": [x, y]} or {\"0\": \"Button\"}");
        // Set even when no finger is listed, so that `{}` lifts them all.
        mark.fingers.emplace();
        for (auto& [name, value] : json.items()) {
            Step step(*this, name);
            if (name.size() != 1 || name[0] < '0' || name[0] > '9') fail("fingers go from 0 to 9");
            int finger = name[0] - '0';
            mark.fingers->push_back(finger);
            bool isNamed = value.is_object() || value.is_string();
            // A named place starts as a placeholder here too, and the aim added below remembers
            // its index.
            size_t position = recording.touches[finger].add(mark.at, isNamed ? Vector2(0) : get<Vector2>(value));
            if (!isNamed) continue;
            NamedPlace place = value.is_string() ? NamedPlace{.at = get<std::string>(value)}
                                                 : readPlace(value, {"at", "with", "offset"});
            recording.touchAims[finger].list.push_back({mark.at, std::move(place), position, {}});
        }
        // Fingers that this mark leaves out get a null, which ends their track. Otherwise a finger
        // put down again later would glide there from its old place.
        for (auto& [finger, track] : recording.touches)
            if (!json.contains(std::to_string(finger))) track.marks.emplace_back(mark.at, std::nullopt);
    }

    NamedPlace readPlace(const Json& json, const std::vector<std::string_view>& members) {
        NamedPlace place;
        // Takes only the members that the caller lists, because the same object can also hold
        // controls and other values, which the caller reads itself.
        for (std::string_view name : members) {
            auto value = json.find(name);
            if (value == json.end()) continue;
            Step step(*this, name);
            if (name == "at") place.at = get<std::string>(*value);
            else if (name == "with") place.with = get<std::string>(*value);
            else if (name == "offset") place.offset = get<Vector3>(*value);
            else if (name == "from") place.from = get<Vector3>(*value);
            else place.rotation = get<Quaternion>(*value);
        }
        return place;
    }

    // Keeps the device where it is until this mark, which only changes its controls.
    void stay(double at, size_t kind) {
        // False after a disconnection, whose mark is null. The device then has nowhere to stay,
        // and its next position starts afresh.
        auto isPlaced = [](auto& track) { return !track.marks.empty() && track.marks.back().second; };
        Recording::Aim here{at, {}, {}, {}};
        auto& positions = recording.positions[kind];
        // A separate track: a head can turn to named objects without moving.
        auto& rotations = recording.rotations[kind];
        if (isPlaced(positions)) here.position = positions.add(at, Vector3(*positions.marks.back().second));
        if (isPlaced(rotations)) here.rotation = rotations.add(at, Quaternion(*rotations.marks.back().second));
        // An aim without a place. If the copied pose is still a placeholder, `aim` replaces it
        // with the resolved one.
        recording.poseAims[kind].list.push_back(std::move(here));
    }

    // Keeps the head in place up to its previous mark, which may only have turned it. Its movement to a named place
    // begins there.
    void standUntilLastTurn(size_t kind) {
        auto& positions = recording.positions[kind];
        auto& rotations = recording.rotations[kind].marks;
        // Nothing to add unless the last turn is later than the last position.
        if (positions.marks.empty() || rotations.empty() || rotations.back().first <= positions.marks.back().first)
            return;
        double start = rotations.back().first;
        // With a position at 1 s, a turn at 3 s and a named place at 5 s, this adds a mark at 3 s,
        // so that the head walks from 3 s to 5 s and not from 1 s. The null is filled by `aim`
        // from the mark before it.
        recording.poseAims[kind].list.push_back({start, {}, positions.add(start, std::nullopt), {}});
    }

    void readDevice(Recording::Mark& mark, const std::string& device, const Json& json) {
        size_t kind = 0;
        while (kind < kinds && device != recordable[kind].name) ++kind;
        if (kind == kinds) fail("there is no such device");
        Recording::Controls controls{kind, !json.is_null(), {}};
        if (json.is_null()) {
            // Null marks in both tracks keep the pose from being interpolated across the time
            // without the device.
            recording.positions[kind].add(mark.at, std::nullopt);
            recording.rotations[kind].add(mark.at, std::nullopt);
        } else if (!json.is_object()) {
            fail("wants the values of the device, or null to disconnect it");
        }
        std::vector<std::string_view> ofPlace;
        if (json.is_object() && json.contains("at")) {
            bool isHead = recordable[kind].traits == InputDevice::Head;
            ofPlace = isHead ? std::vector<std::string_view>{"at", "offset", "from"}
                             : std::vector<std::string_view>{"at", "offset", "with", "rotation"};
            // Must come before the new rotation is added below, or the last turn found would be
            // this mark's own.
            if (isHead && json.contains("from")) standUntilLastTurn(kind);
            Recording::Aim aim{
                mark.at, readPlace(json, ofPlace), {}, recording.rotations[kind].add(mark.at, noRotation)};
            // A head without `from` only turns towards the place, so its position track is left
            // alone and can be set separately. Other devices are moved there as well.
            if (!isHead || aim.place.from) aim.position = recording.positions[kind].add(mark.at, Vector3(0));
            recording.poseAims[kind].list.push_back(std::move(aim));
        } else if (json.is_object() && !json.contains("position") && !json.contains("rotation")) {
            // Only controls are given, so the pose must not start moving to the next mark before
            // this one.
            stay(mark.at, kind);
        }
        for (auto& [name, value] : json.items()) {
            if (std::find(ofPlace.begin(), ofPlace.end(), name) != ofPlace.end()) continue;
            Step step(*this, name);
            if (name == "position") {
                // `ofPlace` is filled only where an aim has just been added, so the last aim
                // belongs to this mark.
                if (!ofPlace.empty() && recording.poseAims[kind].list.back().position)
                    fail("\"at\" already sets the position");
                recording.positions[kind].add(mark.at, get<Vector3>(value));
            } else if (name == "rotation") {
                recording.rotations[kind].add(mark.at, get<Quaternion>(value));
            } else {
                auto control = controlNamed(name);
                if (!control) fail("no device has such a control");
                // An array sets both axes. `true` becomes (1, 0), and a plain number such as 0.5
                // becomes (0.5, 0).
                Vector2 reading = value.is_array()     ? get<Vector2>(value)
                                  : value.is_boolean() ? Vector2(value.get<bool>() ? 1 : 0, 0)
                                                       : Vector2(get<float>(value), 0);
                controls.values.emplace_back(*control, reading);
            }
        }
        mark.devices.push_back(std::move(controls));
    }

    Recording recording;
};

// --- playing

// Reports the differences between the held entries and the new ones.
template <class T, class Report>
static void change(std::vector<T>& held, const std::vector<T>& now, const Report& report) {
    // Both lists are compared as sets, and releases are reported before presses. From W and A to A
    // and D, W goes up, D goes down and A isn't mentioned.
    auto has = [](const std::vector<T>& list, T entry) {
        return std::find(list.begin(), list.end(), entry) != list.end();
    };
    for (T entry : held)
        if (!has(now, entry)) report(entry, false);
    for (T entry : now)
        if (!has(held, entry)) report(entry, true);
    held = now;
}

void Recording::apply(const Mark& mark, Input& input) {
    for (const Controls& controls : mark.devices) {
        Ref<InputDevice>& device = devices[controls.kind];
        if (!controls.isThere) {
            if (device) input.disconnect(*device);
            continue;
        }
        // Connects at the first mark that mentions the device. After a null mark the reference is
        // empty again, so a later mark connects a new device.
        if (!device)
            device = input.connect(recordable[controls.kind].traits,
                                   std::string("Recorded ") + recordable[controls.kind].name);
        for (auto& [control, value] : controls.values) device->set(control, value);
    }
    if (mark.keys) change(heldKeys, *mark.keys, [&](Key key, bool isDown) { input.report(key, isDown); });
    // Report the position before the buttons, so that clicks get it.
    if (auto position = mouse.at(mark.at)) input.moveMouse(*position);
    if (mark.buttons) change(heldButtons, *mark.buttons, [&](MouseButton b, bool isDown) { input.report(b, isDown); });
    if (mark.scroll) input.turnWheel(*mark.scroll);
    if (mark.fingers)
        change(fingersDown, *mark.fingers, [&](int finger, bool isDown) {
            // At the time of the mark that lifts the finger, its track is already null, hence the
            // question for the moment just before. Putting it down uses the mark's own time.
            auto& track = touches[finger];
            // A finger is lifted at its last position.
            auto position = track.at(isDown ? mark.at : std::nextafter(mark.at, 0.0));
            input.report(int64_t(finger), isDown ? TouchPhase::Began : TouchPhase::Ended,
                         position.value_or(Vector2(0)));
        });
}

// Updates the next named place until the device has arrived there.
template <class Resolve> void Recording::follow(Aims& aims, double now, const Resolve& resolve) {
    for (; aims.next < aims.list.size(); ++aims.next) {
        const Aim& aim = aims.list[aims.next];
        // Resolved before the time is checked, so that a place that moves is followed in each
        // frame and once more on arrival. After that it is fixed.
        bool isFound = resolve(aim);
        if (aim.at > now) return;
        if (isFound) continue;
        std::string names = aim.place.at + (aim.place.with.empty() ? "" : " with " + aim.place.with);
        // Reached once per aim, because the loop then moves on to the next.
        logError("The recording names {0} at {1:F2} s, and {2}", names, aim.at,
                 aim.place.with.empty() ? "it is not there" : "one of them is not there or not held");
    }
}

void Recording::aim(double now) {
    auto stay = [](auto& track, auto mark) {
        // The mark before it exists, because the reader adds such aims only to tracks that already
        // have one. Aims are handled in order, so that mark is already resolved.
        if (mark) track.marks[*mark].second = track.marks[*mark - 1].second;
    };
    for (size_t kind = 0; kind < kinds; ++kind)
        follow(poseAims[kind], now, [&](const Aim& aim) {
            if (aim.place.at.empty()) {
                stay(positions[kind], aim.position);
                stay(rotations[kind], aim.rotation);
                return true;
            }
            auto found = guide ? guide->pose(recordable[kind].traits, aim.place, shown[kind]) : std::nullopt;
            // If the place isn't found, the mark gets the current pose, so the device waits where
            // it is instead of heading for the placeholder.
            Pose pose = found.value_or(shown[kind]);
            if (aim.position) positions[kind].marks[*aim.position].second = pose.position;
            if (aim.rotation) rotations[kind].marks[*aim.rotation].second = pose.rotation;
            return found.has_value();
        });
    follow(mouseAims, now, [&](const Aim& aim) {
        if (aim.place.at.empty()) {
            stay(mouse, aim.position);
            return true;
        }
        auto found = guide ? guide->mouse(aim.place, pointer) : std::nullopt;
        // As with poses, the pointer stays put while its place can't be found. The index is set
        // for each mouse aim, so it needs no check.
        mouse.marks[*aim.position].second = found.value_or(pointer);
        return found.has_value();
    });
    for (auto& [finger, aims] : touchAims)
        follow(aims, now, [&, finger = finger](const Aim& aim) {
            Vector2 position = fingerTips[finger]; // not from the track, because its next mark may not have a place yet
            auto found = guide ? guide->finger(aim.place, position) : std::nullopt;
            touches[finger].marks[*aim.position].second = found.value_or(position);
            return found.has_value();
        });
}

void Recording::end(Input& input) {
    // A second call does nothing, and `play`, which the world may still call, stops as well.
    if (std::exchange(isOver, true)) return;
    for (Key key : heldKeys) input.report(key, false);
    for (MouseButton button : heldButtons) input.report(button, false);
    // Canceled rather than ended, so that stopping in the middle of a touch doesn't count as a
    // click.
    for (int finger : fingersDown) input.report(int64_t(finger), TouchPhase::Canceled, Vector2(0));
    for (auto& device : devices)
        if (device) input.disconnect(*device);
}

void Recording::play(Input& input, double now) {
    if (isOver) return;
    // Must precede the marks, which read the mouse and touch tracks for their clicks and would
    // otherwise get placeholders.
    aim(now);
    while (next < marks.size() && marks[next].at <= now) apply(marks[next++], input);
    for (size_t kind = 0; kind < kinds; ++kind) {
        auto position = positions[kind].at(now);
        auto rotation = rotations[kind].at(now);
        // A pose alone doesn't connect a device; a mark has to do that first. If only one of
        // position and rotation is known, the other gets a neutral value.
        if (!devices[kind] || !(position || rotation)) continue;
        shown[kind] = {position.value_or(Vector3(0)), rotation.value_or(noRotation)};
        devices[kind]->set(shown[kind]);
    }
    // Reported even when it rests, and remembered in `pointer` as the start for the next named
    // place.
    if (auto position = mouse.at(now)) input.moveMouse(pointer = *position);
    // Report them again, because they are released when the window loses the focus.
    for (Key key : heldKeys) input.report(key, true);
    // Reports for buttons that are already held change nothing, so repeating them causes no new
    // press.
    for (MouseButton button : heldButtons) input.report(button, true);
    // A move for a contact that was canceled meanwhile is ignored, so unlike keys, a finger isn't
    // put down again here.
    for (int finger : fingersDown)
        if (auto position = touches[finger].at(now))
            input.report(int64_t(finger), TouchPhase::Moved, fingerTips[finger] = *position);
}

EndPlaying playDevices(World& world, std::string_view json, const std::string& name, std::shared_ptr<Guide> guide) {
    RecordingReader reader;
    reader.file = name;
    // Shared by the stage callback and the returned function, so that it lives as long as either
    // of them.
    auto recording = std::make_shared<Recording>(reader.read(parseJson(json, name)));
    recording->guide = std::move(guide);
    Input& input = world.part<Input>();
    // The recording's clock continues while the game is paused, but slows down with the game when frames take too long.
    world.at(
        Stage::Input,
        [&world, &input, recording, time = 0.0]() mutable {
            time += std::min(world.clock.unscaledFrameTime, world.maxFrameTime);
            // The small margin makes up for rounding. Ten steps of 0.1 add up to
            // 0.9999999999999999, and without it a mark at 1 s would come a frame late.
            recording->play(input, time + 1e-6);
        },
        -1);
    // Holds a reference to the world's input, so it must not be called after the world is gone.
    return [&input, recording] { recording->end(input); };
}
EndPlaying playDevices(World& world, const std::filesystem::path& file, std::shared_ptr<Guide> guide) {
    return playDevices(world, files::readText(file), file.filename().string(), std::move(guide));
}

}
