#include "engine/animation/timeline.h"

#include "engine/animation/animated_tree.h"
#include "engine/animation/players.h"
#include "engine/animation/reader.h"

#include <algorithm>
#include <cmath>

namespace engine {

static float lengthOf(const TimelineItem& item) {
    return item.length > 0 ? item.length : item.clip ? item.clip->length : 0;
}

float Timeline::end() const {
    float last = length;
    if (length <= 0)
        for (auto& item : items) last = std::max(last, item.start + lengthOf(item));
    return last;
}

TimelinePlayer::TimelinePlayer() = default;
TimelinePlayer::~TimelinePlayer() = default;
void TimelinePlayer::onCreate() { world().part<Players<TimelinePlayer>>(); }
void TimelinePlayer::onStart() {
    if (playAutomatically) play();
}

SceneObject* TimelinePlayer::find(const std::string& name) const {
    if (auto bound = bindings.find(name); bound != bindings.end()) return bound->second;
    return name.empty() ? &object() : object().child(name);
}
AnimatedTree& TimelinePlayer::treeOf(SceneObject& object) {
    for (auto& [root, tree] : trees)
        if (root == &object) return *tree;
    return *trees.emplace_back(&object, std::make_unique<AnimatedTree>(object)).second;
}

void TimelinePlayer::play() {
    if (!timeline) return;
    double end = timeline->end();
    if (std::exchange(isOver, false) || (speed < 0 ? now <= 0 : now >= end))
        now = speed < 0 ? end : 0; // restart after the end, even if the timeline is longer now
    playing = true;
}
void TimelinePlayer::stop() {
    now = 0;
    if (std::exchange(playing, false)) onStopped.raise(this);
}

void TimelinePlayer::evaluate() {
    if (!timeline) return;
    std::vector<std::pair<SceneObject*, bool>> shown;
    std::vector<AnimatedTree*> moved;
    for (auto& item : timeline->items) {
        SceneObject* target = find(item.object);
        if (!target) continue;
        bool lasts = now >= item.start && (lengthOf(item) <= 0 || now < item.start + lengthOf(item));
        if (item.shows) {
            auto known = std::find_if(shown.begin(), shown.end(), [&](auto& entry) { return entry.first == target; });
            if (known == shown.end()) shown.emplace_back(target, lasts);
            else known->second |= lasts;
        }
        if (!item.clip || now < item.start) continue;
        // A finished clip keeps its last pose until a later item animates the object.
        AnimatedTree& tree = treeOf(*target);
        tree.add(*item.clip, item.clip->wrapped(std::min(now - item.start, double(lengthOf(item)))), 1);
        tree.finishLayer(std::find(moved.begin(), moved.end(), &tree) == moved.end() ? 0 : 1);
        moved.push_back(&tree);
    }
    for (AnimatedTree* tree : moved) tree->write();
    for (auto& [target, visible] : shown) target->setActive(visible);
}

void TimelinePlayer::callFrom(double before, double after) {
    auto kept = timeline; // a call may replace `timeline`
    double reached = now;
    bool isBack = after < before;
    // When a call stops the timeline or sets its time, the items after it are no longer due.
    for (size_t i = 0; i < kept->items.size() && now == reached; ++i) {
        const TimelineItem item = kept->items[isBack ? kept->items.size() - 1 - i : i];
        bool isPassed =
            isBack ? item.start <= before && item.start > after : item.start >= before && item.start < after;
        if (!isPassed || item.call.empty()) continue;
        if (SceneObject* target = find(item.object)) callOperation(*target, item.call, item.value);
    }
}

void TimelinePlayer::onAnimate(bool inStep) {
    if (!inStep) advance(unscaled ? world().clock.unscaledFrameTime : world().clock.frameTime);
}
void TimelinePlayer::advance(float seconds) {
    if (!playing || !timeline) return;
    Keep<Timeline> played = timeline;
    double before = now, end = played->end();
    now += double(seconds) * speed;
    bool isBack = speed < 0, over = isBack ? now <= 0 : now >= end;
    double first = isBack ? end : 0, last = end - first;
    if (over) now = played->loops && end > 0 ? now - std::floor(now / end) * end : last;
    double after = over ? last + (isBack ? -1e-6 : 1e-6) : now; // beyond the end, so that the items there are due
    double reached = now;
    evaluate(); // may hide this player's object, which returns `now` to the start
    callFrom(before, after);
    if (!over || !playing || timeline != played || now != reached) return; // a call may have restarted it
    if (played->loops) return callFrom(first, now);
    playing = false;
    isOver = true;
    onStopped.raise(this);
}

static AssetReader readsTimelines(classOf<Timeline>, {".json"}, [](const AssetFile& file) -> Keep<Asset> {
    auto timeline = make<Timeline>();
    AnimationReader(file.address).readAsset(*timeline, file.text());
    return timeline;
});

}

DESCRIBE(engine::TimelineItem, engine::Record) { FIELDS(start, length, object, clip, call, value, shows); }
DESCRIBE(engine::Timeline, engine::Asset) { FIELDS(length, loops, items); }
DESCRIBE(engine::TimelinePlayer, engine::Component) {
    field<&Self::timeline>("playableAsset");
    FIELDS(bindings, playAutomatically, unscaled, speed);
    event<&Self::onStopped>("OnStopped");
    property<&Self::time, &Self::setTime>("time");
    method<&Self::play>("Play");
    method<&Self::pause>("Pause");
    method<&Self::stop>("Stop");
    method<&Self::evaluate>("Evaluate");
    method<&Self::isPlaying>("IsPlaying");
}
