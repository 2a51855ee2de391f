#include "game/ui/ui_key_board_move.h"

using namespace engine;

void UIKeyBoardMove::OnPointerDown(PointerEvent&) {
    isdown = true;
    if (showbg) fade(hovered, held);
}

void UIKeyBoardMove::OnBeginDrag(PointerEvent& data) {
    if (!showbg || !eventsystem) return;
    fade(hovered, held);
    if (data.isOnScreen) {
        lastTarget = data.pointerPressRaycast.worldPosition;
        indexDistance = distance(rayOf(data).origin, lastTarget);
        return;
    }
    bool isLeft = eventsystem->SelectedHand == Hestan::ControllerHand::Left;
    originTransform = isLeft ? eventsystem->LeftPointerTransform : eventsystem->RightPointerTransform;
    if (!originTransform) return;
    dotTransform = originTransform->child("UICursor(Clone)");
    indexDistance = distance(originTransform->position(), object().position());
    lastTarget = dotTransform ? dotTransform->position() : targetOf(data);
}

// Returns the target on the ray of the dragging mouse, finger or hand.
Vector3 UIKeyBoardMove::targetOf(const PointerEvent& data) {
    Ray ray = data.isOnScreen ? rayOf(data) : Ray{originTransform->position(), originTransform->forward()};
    return ray.origin + ray.direction * indexDistance;
}

void UIKeyBoardMove::OnDrag(PointerEvent& data) {
    if (!showbg || !(data.isOnScreen || originTransform)) return;
    Vector3 from = eye(), target = targetOf(data);
    float angle = pitchOf(object().position() - from);
    if ((angle > float(uprotate) || angle < float(downrotate)) &&
        !leadsBack(angle, data.isOnScreen ? &target : nullptr))
        return;
    object().lookAt(from);
    Vector3 turn = object().localEulerAngles();
    object().setLocalEulerAngles({-turn.x, turn.y + 180, 0}); // upright, and facing the player
    object().setPosition(object().position() + target - lastTarget);
    lastTarget = target;
}

// A keyboard outside the limits follows only a pointer that moves it back: one that aims within the limits and closer
// to the horizon.
bool UIKeyBoardMove::leadsBack(float angle, const Vector3* onScreen) {
    if (!onScreen && !dotTransform) return false;
    float aimed = pitchOf((onScreen ? *onScreen : dotTransform->position()) - eye());
    return aimed > 0 ? aimed <= angle && aimed <= float(uprotate)
                     : aimed < 0 && aimed >= angle && aimed >= float(downrotate);
}

DESCRIBE(UIKeyBoardMove, DragHandle) {}
