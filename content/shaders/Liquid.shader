// A liquid in a bottle. It ends at its level, and tilts when it sloshes. `engine.Liquid` draws its surface. Without that, the back
// faces, which are visible from above, stand for it.
@property _BaseColor color 0.35 0.6 0.85 1
@property _TopColor color 1 1 1 0.35       // blended with _BaseColor on the surface
@property _Smoothness float 0.8
@property transformPosition vector 0 0 0 0 // position of the container
@property _HeightFactor float 1000         // height of the level above the container's position, metres
@property _WobbleX float 0
@property _WobbleZ float 0
@property _AlphaClip float 1
@property _Cull float 0
@queue 2000
@pass Forward
@fragment
@include Lighting.glsl
void main() {
    vec2 lean = vec2(_WobbleX, _WobbleZ);
    lean /= 1.0 + length(lean);
    vec3 at = worldPosition - transformPosition.xyz;
    bool isSurface = uv1.x > 0.5;
    if (!isSurface && at.y > _HeightFactor + dot(at.xz, lean)) discard;
    bool isSide = gl_FrontFacing && !isSurface;
    Surface s;
    s.color = isSide ? _BaseColor.rgb : mix(_BaseColor.rgb, _TopColor.rgb, _TopColor.a);
    s.alpha = 1.0;
    s.normal = isSide ? normalize(worldNormal) : normalize(vec3(-lean.x, 1.0, -lean.y));
    s.metallic = 0.0;
    s.smoothness = _Smoothness;
    s.occlusion = 1.0;
    s.emission = vec3(0.0);
    s.skin = 0.0;
    shine(s);
}
@pass Shadow
@state _ColorMask 0
@fragment
void main() {
    if (worldPosition.y - transformPosition.y > _HeightFactor) discard;
}
