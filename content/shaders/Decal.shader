// Decals: projects a texture onto everything in the projector's box, such as bruises, stickers and pen marks.
@property _BaseColor color 1 1 1 1
@property _BaseMap texture white
@property _Smoothness float 0.3
@property _Metallic float 0
@property _DrawOrder float 0
@property _DecalTiling vector 1 1 0 0
@property _DecalFade float 1
@property _DecalAngles vector -1 -1 0 0 // cosines of the angles at which it starts to fade, and is gone
@property _DecalOnSkin float 0          // 1: projected onto the skin in its rest pose, so that it moves with the body
@property _Surface float 1
@queue 2000
@pass Decal
@state _SrcBlend 1
@state _ZWrite 0
@state _OffsetFactor -1
@state _OffsetUnits -2
@fragment
@include Lighting.glsl
uniform mat4 _DecalMatrix; // from the world to a cube of one metre
void main() {
    vec3 at = (_DecalMatrix * vec4(worldPosition, 1.0)).xyz;
    vec3 normal = normalize(worldNormal);
    vec3 along = normalize(vec3(_DecalMatrix[0].z, _DecalMatrix[1].z, _DecalMatrix[2].z));
    float facing = dot(-along, normal);
    if (_DecalOnSkin > 0.5) at = vec3(uv, uv1.x), facing = uv1.y; // position on the skin in the rest pose
    if (any(greaterThan(abs(at), vec3(0.5))) || facing <= _DecalAngles.y) discard;
    vec2 rim = 0.5 * min(max(_BaseMap_TexelSize.xy, fwidth(at.xy)), vec2(1.0)); // keeps off the border, where the opposite edge would be mixed in
    vec4 color = _BaseColor * texture(_BaseMap, clamp(at.xy + 0.5, rim, 1.0 - rim) * _DecalTiling.xy + _DecalTiling.zw);
    color.a *= _DecalFade * clamp((facing - _DecalAngles.y) / max(_DecalAngles.x - _DecalAngles.y, 0.001), 0.0, 1.0);
    if (color.a < 0.004) discard;
    Surface s;
    s.color = color.rgb;
    s.alpha = 1.0;
    s.normal = normal;
    s.metallic = _Metallic;
    s.smoothness = _Smoothness;
    s.occlusion = 1.0;
    s.emission = vec3(0.0);
    s.skin = 0.0;
    shine(s);
    result *= color.a; // also the reflections, because the surface below already has its own
}
