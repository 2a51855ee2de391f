// Lets the world end at a distance from a point, with a glowing, ragged edge. Beyond it there is only one colour.
@property _MainTex texture white
@property _DissolveCenter vector 0 0 0 0
@property _DissolveDistance float 100
@property _DissolveLerp float 10
@property _BackgroundColor color 0 0 0 1
@property _DissolveColor color 0 1 1 1
@property _NoiseTex texture grey
@property _NoiseTilling float 0.05
@property _NoiseIntensity float 20
@pass Forward
@state _ZTest 8
@state _ZWrite 0
@state _Cull 0
@fragment
@include WorldEnd.glsl
void main() {
    vec4 color = texture(_MainTex, uv);
    float part = gone();
    float edge = part * (1.0 - part) * 4.0;
    vec3 seen = mix(color.rgb, _BackgroundColor.rgb, part);
    result = vec4(mix(seen, _DissolveColor.rgb, edge * _DissolveColor.a), color.a);
}
// Writes the depth of the world's end, so that transparent objects beyond it, which are drawn later, stay hidden.
@pass Wall
@state _ColorMask 0
@state _ZTest 4
@state _ZWrite 1
@state _Cull 0
@fragment
@include WorldEnd.glsl
void main() {
    if (gone() < 1.0) discard;
    vec3 from = placeAt(uv, 0.0), along = normalize(placeAt(uv, 0.5) - from), away = from - _DissolveCenter.xyz;
    float radius = _DissolveDistance + _DissolveLerp, nearest = dot(away, along);
    float inside = nearest * nearest - dot(away, away) + radius * radius;
    float reach = inside > 0.0 ? sqrt(inside) - nearest : 0.0;
    vec4 wall = _WorldToScreen * vec4(from + along * max(reach, 0.0), 1.0);
    gl_FragDepth = clamp(wall.z / wall.w * 0.5 + 0.5, 0.0, 1.0);
}
