// Sprites, lines and particles: two-sided, and tinted by their vertex colours.
@property _MainTex texture white
@property _Color color 1 1 1 1
@property _Surface float 1
@property _Cull float 0
@queue 3000
@pass Forward
@state _ZWrite 0
@fragment
void main() {
    vec4 tint = vec4(asLight(vertexColor.rgb), vertexColor.a); // vertex colours are given in sRGB
    vec4 color = tint * _Color * texture(_MainTex, uv * _MainTex_ST.xy + _MainTex_ST.zw, _MainTex_Bias);
    // Fades out in front of the eyes, where a single particle would fill the view until it vanishes at the near plane.
    float away = dot(worldPosition - _CameraPosition.xyz, _CameraForward.xyz);
    if (_CameraPosition.w < 0.5) color.a *= smoothstep(0.02, 0.12, away);
    result = vec4(inFog(color.rgb, 1.0), color.a);
}
