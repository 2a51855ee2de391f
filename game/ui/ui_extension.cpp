#include "game/ui/ui_extension.h"

DESCRIBE(UIExtension, engine::Record) {
    method<&Self::SetAnchoredPositionX>("SetAnchoredPositionX");
    method<&Self::SetAnchoredPositionY>("SetAnchoredPositionY");
    method<&Self::SetAnchoredPosition3DZ>("SetAnchoredPosition3DZ");
    method<&Self::SetColorAlpha>("SetColorAlpha");
    method<&Self::SetFlexibleSize>("SetFlexibleSize");
    method<&Self::GetFlexibleSize>("GetFlexibleSize");
    method<&Self::SetMinSize>("SetMinSize");
    method<&Self::GetMinSize>("GetMinSize");
    method<&Self::SetPreferredSize>("SetPreferredSize");
    method<&Self::GetPreferredSize>("GetPreferredSize");
}
