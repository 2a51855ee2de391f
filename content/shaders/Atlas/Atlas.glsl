// Returns the opacity of a layer. Blended layers have a mask; the base layer replaces its area, including its transparent parts.
float layerAlpha(float own) { return (_Surface > 0.5 ? texture(_ExtraTex, uv).a : own) * _Color.a; }
