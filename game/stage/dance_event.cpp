/*
 * Watches the dancer's animation and tells the scripts by numbered messages when the dance has
 * ended. `DanceEvent` and `MapChange` are linked in two ways: the event `showscore` makes the
 * screen look up its score panel, and clearing the shared `ischange` stops the screen from
 * alternating.
 */
#include "game/stage/dance_event.h"

#include "game/scripts/observer.h"

using namespace engine;

static constexpr const char* dancer = "b0001_1";

void DanceEvent::onCreate() {
    if (!anim) anim = object().get<Animator>();
}

void DanceEvent::ShowActionEvent() {
    if (object().name() == dancer) showscore.raise(this, {});
}

void DanceEvent::onFrame() {
    if (anim && !isruntime) {
        StateInfo state = anim->currentState();
        // `normalizedTime` counts in lengths of the state, so a value above 1 means that one full
        // pass is over.
        if (state.normalizedTime > 1 && state.isName("Dance")) {
            isruntime = true;
            isover = true;
            MapChange::ischange = false;
            Observer::Instance().Dispatch(1006);
            Observer::Instance().Dispatch(1007);
        }
    }
    if (!isreturnscene) return;
    timer += world().clock.frameTime;
    if (timer < 15) return;
    timer = 0;
    isreturnscene = false;
    Observer::Instance().Dispatch(3002);
}

void MapChange::onStart() {
    SceneObject* found = world().find(dancer);
    if (auto* dance = found ? found->get<DanceEvent>() : nullptr) dance->showscore.add(*this, &MapChange::OnShowScore);
    materials = {screen_sec};
    newmaterials = {pingmu};
}

void MapChange::OnShowScore(Object*, Value) { // the panel may be inactive, so `World::find` wouldn't find it
    constexpr const char* name = "UIMainStage(Clone)";
    // The search goes on after a match, so if several roots have such a panel, the last one is
    // used.
    for (SceneObject* root : world().roots())
        if (SceneObject* panel = root->name() == name ? root : root->descendant(name)) silderpanel = panel;
}

void MapChange::onFrame() {
    if (!*ischange || !silderpanel) return;
    timer += world().clock.frameTime;
    if (timer < 10) return;
    // The count starts at 0, so the first change, after 10 s, shows the score and the next one the
    // picture again.
    bool showsScore = currentIndex++ % 2 == 0;
    if (auto* screen = object().get<Renderer>())
        screen->setSharedMaterial((showsScore ? newmaterials : materials).at(0));
    silderpanel->setActive(showsScore);
    timer = 0;
}

DESCRIBE(DanceEvent, Component) {
    FIELDS(isover, anim, timer, isreturnscene, isruntime);
    EVENTS(showscore);
    METHODS(ShowActionEvent);
}
DESCRIBE(MapChange, Component) {
    FIELDS(ischange, screen_sec, pingmu, materials, newmaterials, silderpanel, timer, currentIndex);
    METHODS(OnShowScore);
}
