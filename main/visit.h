#pragma once

#include "engine/input/recording.h"

#include <optional>

// A file of visits/: somebody plays a scene, and this must have happened by then. visits/README.md says what stands in
// it.
struct Visit {
    struct Expectation {
        double by = 0;             // the latest second for it to come true, once those before it have
        double from = -1, to = -1; // in place of `by`: it holds all the time between these
        std::string that, lua;     // in words, and as an expression for the game's scripts
        bool isLasting() const { return from >= 0; }
    };
    std::string about, scene;
    double seconds = 0;
    engine::Vector2 phone{0};     // the pixels of the screen when it is a phone that plays
    std::vector<double> pictures; // at these seconds
    std::vector<Expectation> expect;

    static Visit read(const std::filesystem::path& file);
    // "trolley/pen" is a pen somewhere below a trolley: of several trolleys, one that has a pen.
    static engine::SceneObject* Find(const std::string& path);
    // What the game holds at this moment.
    static std::map<std::string, double> Counts();
};

// Sees to it that a visit goes as its file says.
class VisitWatch {
public:
    VisitWatch(engine::World& world, Visit visit) : world(world), visit(std::move(visit)) {}
    // After each frame; `tell` hears what has come true. Throws an Error for what has not.
    void look(const std::function<void(const std::string&)>& tell);

private:
    bool holds(const Visit::Expectation& expectation);
    [[noreturn]] void fail(const Visit::Expectation& expectation) const;

    engine::World& world;
    Visit visit;
    size_t next = 0; // those before it are done
    std::string why; // the last condition could not be answered
};

// Brings the recorded devices to the things that the recording names: a hand to where it takes them.
std::shared_ptr<engine::Guide> visitGuide(engine::World& world);
// Asks for the visit's scene and plays its devices.
engine::EndPlaying playVisit(engine::World& world, const Visit& visit, const std::filesystem::path& file);
