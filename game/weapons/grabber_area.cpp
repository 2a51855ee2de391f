/*
 * Keeps track of the hands inside a trigger and tells the magazine socket when one enters and when
 * the last one leaves. Every removal goes through `remove`, whether the hand left, was deactivated
 * or the area was disabled. So the socket hears of an emptied list once, and not at all if the
 * list was already empty.
 */
#include "game/weapons/grabber_area.h"

#include "game/weapons/magazine_slide.h"

using namespace engine;

namespace Hestan {

Grabber* GrabberArea::GetOpenGrabber() const {
    for (auto& hand : grabbersInArea)
        if (hand && !hand->HoldingItem()) return hand;
    return nullptr;
}

void GrabberArea::onFrame() {
    remove([](auto& hand) { return !hand || !hand->isActive(); }); // an inactive hand sends no exit event
    InArea = GetOpenGrabber();
}

void GrabberArea::onTriggerEnter(Collider& collider) {
    auto* hand = collider.object().get<Grabber>();
    // A hand that is already listed is ignored, so that one exit removes it completely.
    if (!hand || !isActive() || std::find(grabbersInArea.begin(), grabbersInArea.end(), hand) != grabbersInArea.end())
        return;
    grabbersInArea.push_back(hand);
    if (magazineSlide) magazineSlide->OnGrabberEnter();
}

void GrabberArea::onTriggerExit(Collider& collider) {
    if (auto* left = collider.object().get<Grabber>()) remove([left](auto& hand) { return hand == left; });
}
void GrabberArea::onDisable() {
    remove([](auto&) { return true; });
}
template <class Gone> void GrabberArea::remove(Gone&& isGone) {
    if (std::erase_if(grabbersInArea, isGone) > 0 && grabbersInArea.empty() && magazineSlide)
        magazineSlide->OnGrabberEmpty();
}

}

using namespace Hestan;
DESCRIBE(Hestan::GrabberArea, Component) {
    FIELDS(magazineSlide);
    field<&Self::InArea>("InArea").isStored = false;
    METHODS(GetOpenGrabber);
}
