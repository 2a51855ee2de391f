// How much of a layer counts: a base picture takes its place over, with its own see-through parts.
float layerAlpha(float own) { return (_Surface > 0.5 ? texture(_ExtraTex, uv).a : own) * _Color.a; }
