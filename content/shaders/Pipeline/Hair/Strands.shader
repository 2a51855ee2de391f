// Hair in two passes: first the opaque parts, which hide what is behind them, then the fine ends.
@property _BaseColor color 0.35 0.22 0.14 1
@property _BaseMap texture white
@property _BumpMap texture normal
@property _BumpScale float 1
@property _MaskMap texture white // red: strength of the highlights, green: their position
@property _Cutoff float 0.5
@property _ReceiveLights float 1
@property _LightIntensity float 1
@property _SpecularColor color 0.9 0.85 0.75 1
@property _SpecularMultiplier float 60
@property _PrimaryShift float 0.1
@property _SpecularColor2 color 0.6 0.42 0.3 1
@property _SpecularMultiplier2 float 30
@property _SecondaryShift float -0.1
@property _SecondaryAmount float 0.5
@property _SpecularAmount float 0.5
// The keywords switch these modes. The properties have to match, because `HairMaterial` restores the keywords from them.
@property _SpecularMode float 0    // highlights: 0 added, 1 multiplied by the colour, 2 none, 3 only the highlights
@property _VertexColorMode float 0 // vertex colours: 0 multiplied, 1 ignored, 2 only the vertex colours
@property _AlphaClip float 1
@property _Cull float 0
@keyword _RECEIVE_LIGHT_OFF
@keyword _SPECULAR_MUL
@keyword _SPECULAR_OFF
@keyword _SPECULAR_DEBUG
@keyword _VERTEX_COLOR_OFF
@keyword _VERTEX_COLOR_DEBUG
@queue 2450
@pass HairRendererBase
@fragment
@include Lighting.glsl
@include Hair.glsl
void main() {
    vec4 color = hair();
    if (color.a < _Cutoff) discard;
    result = vec4(color.rgb, 1.0);
}
@pass HairRenderer
@state _ZWrite 0
@state _SrcBlend 5
@state _DstBlend 10
@fragment
@include Lighting.glsl
@include Hair.glsl
void main() {
    vec4 color = hair();
    if (color.a >= _Cutoff || color.a < 0.02) discard;
    result = color;
}
@pass Shadow
@state _ColorMask 0
@fragment
void main() {
    if (texture(_BaseMap, uv * _BaseMap_ST.xy + _BaseMap_ST.zw).a * _BaseColor.a < _Cutoff) discard;
}
