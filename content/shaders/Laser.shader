// A beam that fades out towards its end, from `_FadeStart` of its length on.
@property _Color color 1 0.1 0.1 1
@property _FadeStart float 0.5
@property _Surface float 1
@property _Cull float 0
@queue 3000
@pass Forward
@state _ZWrite 0
@fragment
void main() {
    float fade = 1.0 - smoothstep(_FadeStart, 1.0, uv.x);
    float beam = 1.0 - abs(uv.y * 2.0 - 1.0);
    result = vec4(inFog(_Color.rgb, 1.0), _Color.a * fade * beam);
}
