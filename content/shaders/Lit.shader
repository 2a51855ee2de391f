// The material of most objects.
@property _BaseColor color 1 1 1 1
@property _BaseMap texture white optional
@property _Metallic float 0
@property _Smoothness float 0.5
@property _MetallicRoughnessMap texture data optional   // green: roughness, blue: metallic
@property _BumpMap texture normal optional
@property _BumpScale float 1
@property _OcclusionMap texture data optional
@property _OcclusionStrength float 1
@property _EmissionColor color 0 0 0 1
@property _EmissionMap texture white optional
@property _EmissionIntensity float 1
@property _BaseMapUv float 0        // 1: this texture uses the second UV coordinates
@property _MetallicRoughnessMapUv float 0
@property _BumpMapUv float 0
@property _OcclusionMapUv float 0
@property _EmissionMapUv float 0
@property _Skin float 0             // 1: skin, or a thin layer on it
@property _Eye float 0              // 1: an eye, whose white takes on the base colour more than its iris
@property _HairColor color 0.29 0.18 0.12 1 // colour of the eyebrows, which are where the texture's alpha is below 1
@property _Cutoff float 0.5
@property _AlphaClip float 0        // 1: holes where alpha is below the cutoff
@property _Surface float 0          // 1: transparent
@property _Cull float 2
@property _ReceiveShadows float 1
@include DissolveValues.glsl
@keyword _EMISSION
@pass Forward
@state _SrcBlend 1
@fragment
@include Lighting.glsl
@include Dissolve.glsl
void main() {
    float edge = dissolve();
    vec2 at = uv * _BaseMap_ST.xy + _BaseMap_ST.zw;
    vec4 color = _BaseColor * vertexColor;
#ifdef HAS_BaseMap
    vec4 picture = texture(_BaseMap, mix(at, uv1, _BaseMapUv), _BaseMap_Bias);
    // An irritated eye is reddened. If its iris were, too, it would look like a dark hole.
    float white = smoothstep(0.3, 0.6, min(picture.r, min(picture.g, picture.b)));
    color.rgb = mix(color.rgb, vec3(1.0), mix(0.85, 0.08, white) * _Eye);
    color *= picture;
    color.rgb = mix(color.rgb, _HairColor.rgb, clamp((1.0 - picture.a) * 2.5, 0.0, 1.0) * _Skin * (1.0 - _Surface));
#endif
    if (_AlphaClip > 0.5) {
        if (color.a < _Cutoff) discard;
        color.a = 1.0;
    }
    Surface s;
    s.color = color.rgb;
    s.alpha = _Surface > 0.5 ? color.a : 1.0;
    s.normal = normalize(worldNormal);
    s.metallic = _Metallic;
    s.smoothness = _Smoothness;
    s.occlusion = 1.0;
    s.emission = _EmissionColor.rgb * asLight(vec3(_EmissionIntensity));
    s.skin = _Skin;
#ifdef HAS_BumpMap
    vec2 bumpAt = mix(at, uv1, _BumpMapUv);
    vec3 bump = texture(_BumpMap, bumpAt, _BumpMap_Bias).xyz * 2.0 - 1.0;
    s.normal = bentNormal(s.normal, vec3(bump.xy * _BumpScale, bump.z), bumpAt);
#endif
    if (!gl_FrontFacing) s.normal = -s.normal;
#ifdef HAS_MetallicRoughnessMap
    vec4 made = texture(_MetallicRoughnessMap, mix(at, uv1, _MetallicRoughnessMapUv), _MetallicRoughnessMap_Bias);
    s.metallic *= made.b;
    s.smoothness = 1.0 - (1.0 - _Smoothness) * made.g;
#endif
#ifdef HAS_OcclusionMap
    s.occlusion = mix(1.0, texture(_OcclusionMap, mix(at, uv1, _OcclusionMapUv), _OcclusionMap_Bias).r, _OcclusionStrength);
#endif
#ifdef HAS_EmissionMap
    s.emission *= texture(_EmissionMap, mix(at, uv1, _EmissionMapUv), _EmissionMap_Bias).rgb;
#endif
    s.color = mix(s.color, vec3(0.0), edge * _DissolveColor.a);
    s.emission += edge * _DissolveColor.a * _DissolveColor.rgb;
    shine(s);
}
@pass Shadow
@state _ColorMask 0
@fragment
@include Dissolve.glsl
void main() {
    dissolve();
    float alpha = _BaseColor.a;
#ifdef HAS_BaseMap
    alpha *= texture(_BaseMap, mix(uv * _BaseMap_ST.xy + _BaseMap_ST.zw, uv1, _BaseMapUv)).a;
#endif
    if (_AlphaClip > 0.5 && alpha < _Cutoff) discard;
}
