#include "engine/animation/clip_player.h"

#include "engine/animation/animated_tree.h"
#include "engine/animation/players.h"

#include <algorithm>

namespace engine {

bool isSeen(SceneObject& object) {
    const Class* renderer = Class::find("engine.Renderer"); // by name, as this folder doesn't use engine/graphics
    auto all = renderer ? object.allInChildren(*renderer) : std::vector<Component*>();
    return all.empty() ||
           std::any_of(all.begin(), all.end(), [](Component* c) { return readMember(*c, "isVisible").flag(); });
}

ClipPlayer::ClipPlayer() = default;
ClipPlayer::~ClipPlayer() = default;
void ClipPlayer::onCreate() { world().part<Players<ClipPlayer>>(); }
void ClipPlayer::onStart() {
    if (playAutomatically && clip && playing.empty()) play();
}

void ClipPlayer::addClip(Clip& clip, const std::string& name) { named[name] = &clip; }
Clip* ClipPlayer::find(const std::string& name) const {
    if (name.empty()) return clip;
    if (auto found = named.find(name); found != named.end()) return found->second;
    for (auto& one : clips)
        if (one && one->name == name) return one;
    return clip && clip->name == name ? clip.get() : nullptr;
}

bool ClipPlayer::play(const std::string& name) { return crossFade(name, 0); }
bool ClipPlayer::crossFade(const std::string& name, float seconds) {
    Clip* next = find(name);
    if (!next) {
        logWarning("{0} has no clip {1}", object().name(), name);
        return false;
    }
    if (seconds <= 0) playing.clear();
    if (playing.size() >= 8) playing.erase(playing.begin());
    playing.push_back({next, speed < 0 ? next->length : 0, playing.empty() ? 0 : seconds, 0});
    return true;
}
void ClipPlayer::stop() { playing.clear(); }
bool ClipPlayer::isOver(const Playing& one) const {
    return !one.clip || (!one.clip->loops && (speed < 0 ? one.time <= 0 : one.time >= one.clip->length));
}
bool ClipPlayer::isPlaying(const std::string& name) const {
    const Clip* wanted = name.empty() ? nullptr : find(name);
    return std::any_of(playing.begin(), playing.end(),
                       [&](auto& one) { return !isOver(one) && (name.empty() || one.clip == wanted); });
}
float ClipPlayer::time() const { return playing.empty() ? 0 : float(playing.back().time); }

void ClipPlayer::onAnimate(bool inStep) {
    if (inStep || (cullingMode == CullingMode::BasedOnRenderers && !isSeen(object()))) return;
    advance(world().clock.frameTime);
}

void ClipPlayer::advance(float seconds) {
    if (playing.empty()) return;
    if (!tree) tree = std::make_unique<AnimatedTree>(object());
    struct Due {
        Keep<Clip> clip;
        double before, after;
    };
    std::vector<Due> due; // called at the end, because events may change the playing clips
    float left = 1;
    for (size_t i = playing.size(); i-- > 0;) {
        Playing& one = playing[i];
        if (!one.clip) continue;
        double before = one.time;
        one.time += double(seconds) * speed;
        one.faded += seconds;
        float share = i == 0 || one.fade <= 0 ? left : left * clamp01(one.faded / one.fade);
        left -= share;
        tree->add(*one.clip, one.clip->wrapped(one.time), share);
        double last = speed < 0 ? -1e-6 : one.clip->length + 1e-6;
        due.push_back({one.clip, before, isOver(one) ? last : one.time});
    }
    tree->finishLayer();
    tree->write();
    while (playing.size() > 1 && playing.back().faded >= playing.back().fade) playing.erase(playing.begin());
    // The last pose stays. A finished clip is only kept while another one fades in over it.
    if (playing.size() == 1 && isOver(playing[0])) playing.clear();
    for (auto& [clip, before, after] : due) callEvents(*clip, before, after, object());
}

}

DESCRIBE_ENUM(engine::ClipPlayer::CullingMode, AlwaysAnimate, BasedOnRenderers);
DESCRIBE(engine::ClipPlayer, engine::Component) {
    FIELDS(clip, clips, playAutomatically, speed, cullingMode);
    PROPERTIES(time);
    method<&Self::addClip>("AddClip");
    method<&Self::find>("GetClip");
    method<&Self::play>("Play").defaults("");
    method<&Self::crossFade>("CrossFade").defaults(0.3f);
    method<&Self::stop>("Stop");
    method<&Self::isPlaying>("IsPlaying").defaults("");
}
