// Draws a layer's roughness and metallic values into an atlas.
@property _MainTex texture white
@property _ExtraTex texture white
@property _Color vector 1 1 1 1
@property _AdditiveColor vector 0 0 0 0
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
