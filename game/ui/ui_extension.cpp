/*
 * Makes the static functions of `UIExtension` known by name through its type description.
 */
#include "game/ui/ui_extension.h"

DESCRIBE(UIExtension, engine::Record) {
    METHODS(SetAnchoredPositionX, SetAnchoredPositionY, SetAnchoredPosition3DZ, SetColorAlpha, SetFlexibleSize,
            GetFlexibleSize, SetMinSize, GetMinSize, SetPreferredSize, GetPreferredSize);
}
