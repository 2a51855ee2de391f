// Clothes and skin of avatars. Details use the second UV coordinates, which an atlas doesn't change.
@property _BaseColor color 1 1 1 1
@property _BaseMap texture white optional
@property _EffectMaskMap texture white      // with _EFFECTMASKMAP: strength of _BaseColor, in the red channel
@property _DetailBaseMap texture clear      // with _DETAIL: a tattoo
@property _ClipPlane vector 0 0 0 0         // with _CLIP_PLANE_ON: hides everything behind this plane. x, y, z: its normal, w: its distance
@property _Metallic float 0
@property _Smoothness float 0.3
@property _BumpMap texture normal optional
@property _BumpScale float 1
@property _MetallicRoughnessMap texture data optional
@property _Skin float 0
@property _Cutoff float 0.5
@property _AlphaClip float 0
@property _Surface float 0
@property _Cull float 2
@include DissolveValues.glsl
@keyword _EFFECTMASKMAP
@keyword _DETAIL
@keyword _CLIP_PLANE_ON
@pass Forward
@state _SrcBlend 1
@fragment
@include Lighting.glsl
@include Dissolve.glsl
void main() {
    float edge = dissolve();
#ifdef _CLIP_PLANE_ON
    if (dot(vec4(worldPosition, 1.0), _ClipPlane) < 0.0) discard;
#endif
    vec4 tint = _BaseColor;
#ifdef _EFFECTMASKMAP
    tint.rgb = mix(vec3(1.0), tint.rgb, texture(_EffectMaskMap, uv).r);
#endif
    vec4 color = tint * vertexColor;
#ifdef HAS_BaseMap
    color *= texture(_BaseMap, uv * _BaseMap_ST.xy + _BaseMap_ST.zw, _BaseMap_Bias);
#endif
    if (_AlphaClip > 0.5 && color.a < _Cutoff) discard;
#ifdef _DETAIL
    vec2 at = uv1 * _DetailBaseMap_ST.xy + _DetailBaseMap_ST.zw;
    vec4 detail = texture(_DetailBaseMap, at);
    vec2 within = step(vec2(0.0), at) * step(at, vec2(1.0));
    color.rgb = mix(color.rgb, detail.rgb, detail.a * within.x * within.y);
#endif
    Surface s;
    s.color = color.rgb;
    s.alpha = _Surface > 0.5 ? color.a : 1.0;
    s.normal = normalize(worldNormal);
    s.metallic = _Metallic;
    s.smoothness = _Smoothness;
    s.occlusion = 1.0;
    s.emission = vec3(0.0);
    s.skin = _Skin;
#ifdef HAS_BumpMap
    vec3 bump = texture(_BumpMap, uv, _BumpMap_Bias).xyz * 2.0 - 1.0;
    s.normal = bentNormal(s.normal, vec3(bump.xy * _BumpScale, bump.z), uv);
#endif
#ifdef HAS_MetallicRoughnessMap
    vec4 made = texture(_MetallicRoughnessMap, uv, _MetallicRoughnessMap_Bias);
    s.metallic *= made.b;
    s.smoothness = 1.0 - (1.0 - _Smoothness) * made.g;
#endif
    if (!gl_FrontFacing) s.normal = -s.normal;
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
#ifdef _CLIP_PLANE_ON
    if (dot(vec4(worldPosition, 1.0), _ClipPlane) < 0.0) discard;
#endif
    float alpha = _BaseColor.a;
#ifdef HAS_BaseMap
    alpha *= texture(_BaseMap, uv * _BaseMap_ST.xy + _BaseMap_ST.zw).a;
#endif
    if (_AlphaClip > 0.5 && alpha < _Cutoff) discard;
}
