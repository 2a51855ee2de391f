// The world ends at a distance from a place, in a glowing, ragged edge; beyond it is only one colour.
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
uniform mat4 _ScreenToWorld;
void main() {
    vec4 color = texture(_MainTex, uv);
    ivec2 size = textureSize(_CameraDepthTexture, 0);
    float depth = texelFetch(_CameraDepthTexture, clamp(ivec2(uv * vec2(size)), ivec2(0), size - 1), 0).r;
    vec4 at = _ScreenToWorld * vec4(vec3(uv, depth) * 2.0 - 1.0, 1.0);
    vec3 place = at.xyz / at.w;
    float away = depth >= 1.0 ? 1e9 : distance(place, _DissolveCenter.xyz);
    vec2 ground = place.xz + place.y * vec2(0.37, 0.61);
    float noise = texture(_NoiseTex, ground * _NoiseTilling).r - 0.5;
    float gone = clamp((away - _DissolveDistance + noise * _NoiseIntensity) / max(_DissolveLerp, 0.0001), 0.0, 1.0);
    float edge = gone * (1.0 - gone) * 4.0;
    vec3 seen = mix(color.rgb, _BackgroundColor.rgb, gone);
    result = vec4(mix(seen, _DissolveColor.rgb, edge * _DissolveColor.a), color.a);
}
