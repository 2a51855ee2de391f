#pragma once

#include "engine/input/recording.h"

#include <optional>

// A file of visits/: a recording of a played scene, with actions, and with expectations that have to be met.
// visits/README.md describes the format.
struct Visit {
    struct Expectation {
        double by = 0;             // deadline in seconds; the expectations before it have to be met first
        double from = -1, to = -1; // instead of `by`: seconds between which the condition always has to be true
        std::string that;          // the condition in words
        std::string lua;           // the condition as a Lua expression
        bool isLasting() const { return from >= 0; }
    };
    struct Action {
        double at = 0;   // seconds
        std::string lua; // one or more Lua statements
    };
    std::string about, scene;
    double seconds = 0;
    double rate = 0;              // frames per second with `--fast`; 0: 72
    engine::Vector2 phone{0};     // size of the phone's screen in pixels; zero: not played on a phone
    std::vector<double> pictures; // seconds at which pictures are taken
    std::vector<Action> actions;
    std::vector<Expectation> expect;

    static Visit read(const std::filesystem::path& file);
    // Finds an object: "trolley/pen" is a pen at any depth below a trolley. Null if there is none.
    static engine::SceneObject* Find(const std::string& path);
    // The current numbers of objects, components, colliders, bodies and sounds, and the heap's size.
    static std::map<std::string, double> Counts();
};

// Runs the actions of a visit and checks its expectations while it is played. Call both functions after each frame.
class VisitWatch {
public:
    VisitWatch(engine::World& world, Visit visit) : world(world), visit(std::move(visit)) {}
    // Runs the actions that are due, each once. Throws an Error if one fails.
    void act();
    // Passes each met expectation to `tell`, and throws an Error for one that wasn't met in time.
    void check(const std::function<void(const std::string&)>& tell);

private:
    bool holds(const Visit::Expectation& expectation);
    [[noreturn]] void fail(const Visit::Expectation& expectation) const;

    engine::World& world;
    Visit visit;
    size_t nextAction = 0; // index of the first action that hasn't run yet
    size_t next = 0;       // index of the first expectation that isn't met yet
    std::string why;       // why the last condition could not be evaluated, or empty
};

// Moves recorded devices to the objects that the recording names, for example a hand to an item's grip.
std::shared_ptr<engine::Guide> visitGuide(engine::World& world);
// Requests the visit's scene and plays back its devices.
engine::EndPlaying playVisit(engine::World& world, const Visit& visit, const std::filesystem::path& file);
