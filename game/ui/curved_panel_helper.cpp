/*
 * Describes a component whose methods do nothing, and a record of shader property names.
 */
#include "game/ui/curved_panel_helper.h"

DESCRIBE(CurvedPanelHelper, engine::Component) { METHODS(EnableAll, DisableAll, SetEffectActive); }

DESCRIBE(ShaderPropertyUtil::Name, engine::Record) { FIELDS(Wind, WindEdgeFlutter, WindEdgeFlutterFreqScale); }
