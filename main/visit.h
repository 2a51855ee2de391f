#pragma once

#include "engine/input/recording.h"

#include <optional>

// A file of visits/: a recording of a played scene, with expectations that have to be met. visits/README.md describes
// the format.
struct Visit {
    struct Expectation {
        double by = 0;             // deadline in seconds; the expectations before it have to be met first
        double from = -1, to = -1; // instead of `by`: seconds between which the condition always has to be true
        std::string that;          // the condition in words
        std::string lua;           // the condition as a Lua expression
        bool isLasting() const { return from >= 0; }
    };
    std::string about, scene;
    double seconds = 0;
    engine::Vector2 phone{0};     // size of the phone's screen in pixels; zero: not played on a phone
    std::vector<double> pictures; // seconds at which pictures are taken
    std::vector<Expectation> expect;

    static Visit read(const std::filesystem::path& file);
    // Finds an object: "trolley/pen" is a pen at any depth below a trolley. Null if there is none.
    static engine::SceneObject* Find(const std::string& path);
    // The current numbers of objects, components, colliders, bodies and sounds, and the heap's size.
    static std::map<std::string, double> Counts();
};

// Checks the expectations of a visit while it is played.
class VisitWatch {
public:
    VisitWatch(engine::World& world, Visit visit) : world(world), visit(std::move(visit)) {}
    // Call it after each frame. Passes each met expectation to `tell`, and throws an Error for one that wasn't met in
    // time.
    void check(const std::function<void(const std::string&)>& tell);

private:
    bool holds(const Visit::Expectation& expectation);
    [[noreturn]] void fail(const Visit::Expectation& expectation) const;

    engine::World& world;
    Visit visit;
    size_t next = 0; // index of the first expectation that isn't met yet
    std::string why; // why the last condition could not be evaluated, or empty
};

// Moves recorded devices to the objects that the recording names, for example a hand to an item's grip.
std::shared_ptr<engine::Guide> visitGuide(engine::World& world);
// Requests the visit's scene and plays back its devices.
engine::EndPlaying playVisit(engine::World& world, const Visit& visit, const std::filesystem::path& file);
