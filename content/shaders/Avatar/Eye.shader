// An eyeball. Its texture is projected from the front: the iris in the middle, the white around it.
@property _BaseMap texture white
@property _Color color 1 1 1 1          // colour of a contact lens on the iris
@property _EyeColor color 1 1 1 1       // colour of the iris
@property _IrisSize float 1
@property _PupilSize float 1
@property _ScleraPower float 1          // below 1, the white is darker
@property _IrisRadius float 0.43        // in the texture, whose half width is 1
@property _Smoothness float 0.92
@property _ClipPlane vector 0 0 0 0
@property _Surface float 0
@property _Cull float 2
@include DissolveValues.glsl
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
    vec2 out1 = uv * 2.0 - 1.0;
    float away = length(out1), iris = _IrisRadius * max(_IrisSize, 0.05);
    // Stretches or compresses the texture's rings to fit the sizes of iris and pupil.
    float inner = 0.53, ring = away / iris, pupil = clamp(inner * _PupilSize, 0.05, 0.95);
    float at = ring < pupil ? ring / pupil * inner : ring < 1.0 ? inner + (ring - pupil) / (1.0 - pupil) * (1.0 - inner) : 0.0;
    float source = ring < 1.0 ? at * _IrisRadius : _IrisRadius + (away - iris) * (1.0 - _IrisRadius) / max(1.0 - iris, 0.01);
    vec2 picked = away > 1e-4 ? out1 / away * source : vec2(0.0);
    vec3 color = texture(_BaseMap, picked * 0.5 + 0.5).rgb;
    float onIris = 1.0 - smoothstep(0.94, 1.04, ring);
    color *= mix(vec3(_ScleraPower), _EyeColor.rgb * _Color.rgb, onIris);
    Surface s;
    s.color = color;
    s.alpha = 1.0;
    s.normal = normalize(worldNormal);
    s.metallic = 0.0;
    s.smoothness = _Smoothness;
    s.occlusion = 1.0;
    s.emission = vec3(0.0);
    s.skin = 0.0;
    s.color = mix(s.color, vec3(0.0), edge * _DissolveColor.a);
    s.emission += edge * _DissolveColor.a * _DissolveColor.rgb;
    shine(s);
}
@pass Shadow
@state _ColorMask 0
@fragment
@include Dissolve.glsl
void main() { dissolve(); }
