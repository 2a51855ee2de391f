// Draws the colours of clothes, skin or make-up into an atlas.
@property _MainTex texture white
@property _ExtraTex texture white
@property _Color color 1 1 1 1
@property _AdditiveColor color 0 0 0 0
@property _Surface float 0
@property _Cull float 0
@pass Draw
@state _ZTest 8
@state _ZWrite 0
@fragment
@include Atlas/Atlas.glsl
void main() {
    vec4 picture = texture(_MainTex, uv, _MainTex_Bias);
    result = vec4(clamp(picture.rgb * _Color.rgb + _AdditiveColor.rgb, 0.0, 1.0), layerAlpha(picture.a));
}
