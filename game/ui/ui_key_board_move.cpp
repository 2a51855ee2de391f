#include "game/ui/ui_key_board_move.h"

using namespace engine;

void UIKeyBoardMove::OnBeginDrag(PointerEvent&) {
    if (!showbg || !eventsystem) return;
    fade(hovered, held);
    bool isLeft = eventsystem->SelectedHand == Hestan::ControllerHand::Left;
    originTransform = isLeft ? eventsystem->LeftPointerTransform : eventsystem->RightPointerTransform;
    if (!originTransform) return;
    dotTransform = originTransform->child("UICursor(Clone)");
    indexDistance = distance(originTransform->position(), object().position());
    normal = dotTransform ? dotTransform->position() : originTransform->position() + originTransform->forward() * indexDistance;
}

void UIKeyBoardMove::OnDrag(PointerEvent&) {
    if (!showbg || !originTransform) return;
    Vector3 from = eye();
    float angle = pitchOf(object().position() - from);
    if ((angle > float(uprotate) || angle < float(downrotate)) && !leadsBack(angle)) return;
    object().lookAt(from);
    Vector3 turn = object().localEulerAngles();
    object().setLocalEulerAngles({-turn.x, turn.y + 180, 0}); // its face to the player, upright
    Vector3 target = originTransform->position() + originTransform->forward() * indexDistance;
    object().setPosition(object().position() + target - normal);
    normal = target;
}

// Outside the band it follows only a pointer that aims nearer to the horizon, inside the band.
bool UIKeyBoardMove::leadsBack(float angle) const {
    if (!dotTransform) return false;
    float aimed = pitchOf(dotTransform->position() - (mainCamera ? mainCamera->object().position() : Vector3(0)));
    return aimed > 0 ? aimed <= angle && aimed <= float(uprotate) : aimed < 0 && aimed >= angle && aimed >= float(downrotate);
}

DESCRIBE(UIKeyBoardMove, DragHandle) {}
