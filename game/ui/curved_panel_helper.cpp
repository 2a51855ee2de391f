#include "game/ui/curved_panel_helper.h"

DESCRIBE(CurvedPanelHelper, engine::Component) {
    method<&Self::EnableAll>("EnableAll");
    method<&Self::DisableAll>("DisableAll");
    method<&Self::SetEffectActive>("SetEffectActive");
}

DESCRIBE(ShaderPropertyUtil::Name, engine::Record) {
    field<&Self::Wind>("Wind");
    field<&Self::WindEdgeFlutter>("WindEdgeFlutter");
    field<&Self::WindEdgeFlutterFreqScale>("WindEdgeFlutterFreqScale");
}
