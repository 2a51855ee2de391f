uniform mat4 _ScreenToWorld, _WorldToScreen;
vec3 placeAt(vec2 screen, float depth) {
    vec4 at = _ScreenToWorld * vec4(vec3(screen, depth) * 2.0 - 1.0, 1.0);
    return at.xyz / at.w;
}
// Returns how far this pixel's object is beyond the end of the world, from 0 to 1.
float gone() {
    ivec2 size = textureSize(_CameraDepthTexture, 0);
    float depth = texelFetch(_CameraDepthTexture, clamp(ivec2(uv * vec2(size)), ivec2(0), size - 1), 0).r;
    vec3 place = placeAt(uv, depth);
    float away = depth >= 1.0 ? 1e9 : distance(place, _DissolveCenter.xyz);
    vec2 ground = place.xz + place.y * vec2(0.37, 0.61);
    float noise = texture(_NoiseTex, ground * _NoiseTilling).r - 0.5;
    return clamp((away - _DissolveDistance + noise * _NoiseIntensity) / max(_DissolveLerp, 0.0001), 0.0, 1.0);
}
