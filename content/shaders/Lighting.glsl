// Lighting. Fill a Surface and pass it to `shine`, which sets `result`.
struct Surface {
    vec3 color;
    float alpha;
    vec3 normal;
    float metallic, smoothness, occlusion;
    vec3 emission;
    float skin; // strength of the subsurface scattering, 0 to 1
};
uniform samplerCube _Reflections;
// A mirror is a window to a mirrored copy of the room. The copy is everything at least 10 cm behind this plane. It has the light
// and the shadows of the original. xyz: normal; w: distance. Without a mirror, all are 0.
uniform vec4 _MirrorPlane;

// Samples around a position in the shadow map. Compares each with the depth that the surface itself has there, if that is nearer to
// the light. On the other side the surface may end, for example at the floor. `across`: the normal in the map's coordinates.
float softlyLit(vec3 at, vec3 across) {
    vec3 x = vec3(_ShadowMatrix[0].x, _ShadowMatrix[1].x, _ShadowMatrix[2].x), z = vec3(_ShadowMatrix[0].z, _ShadowMatrix[1].z, _ShadowMatrix[2].z);
    float wide = dot(x, x), deep = dot(z, z);
    vec2 slope = across.xy / (wide * max(-across.z / deep, 0.05 * inversesqrt(deep)));
    float lit = 0.0, apart = _ShadowRange.y * 1.8;
    for (int y = -1; y <= 1; ++y)
        for (int x = -1; x <= 1; ++x) {
            vec2 off = vec2(float(x), float(y)) * apart;
            lit += texture(_ShadowMap, at + vec3(off, min(dot(slope, off), 0.0)));
        }
    return lit / 9.0;
}
float fadedOut(float lit, vec2 at) { // no shadows at the edges of a map and outside
    vec2 edge = abs(at * 2.0 - 1.0);
    return mix(lit, 1.0, smoothstep(0.85, 1.0, max(edge.x, edge.y)));
}
float shadowAt(vec3 position, vec3 normal) { // 1: fully lit by the main light
    if (_ShadowRange.x <= 0.0 || (objectInfo.z & 1u) == 0u) return 1.0;
    // Moves the position away from the surface, farther where that is at an angle to the light, so that it doesn't shade itself.
    vec3 place = (_ShadowMatrix * vec4(position, 1.0)).xyz, across = mat3(_ShadowMatrix) * normal;
    float away = 2.0 - clamp(dot(normal, _MainLightDirection.xyz), 0.0, 1.0);
    vec3 at = place + across * (_ShadowRange.z * away);
    float lit = fadedOut(_ShadowRange.w > 0.5 ? softlyLit(at, across) : texture(_ShadowMap, at), at.xy);
    if (_CloseShadowRange.x > 0.0) {
        vec3 close = (place + across * (_CloseShadowRange.y * away)) * vec3(_CloseShadowRange.xx, 1.0) + _CloseShadowPlace.xyz;
        lit = min(lit, fadedOut(texture(_CloseShadowMap, close), close.xy)); // its texels are so small that one sample is enough
    }
    return mix(1.0, lit, _ShadowRange.x);
}

// Ambient light from all directions, for rough surfaces.
vec3 ambientLight(vec3 normal) {
    vec3 sides = mix(_HorizonColor.rgb, normal.y > 0.0 ? _SkyColor.rgb : _GroundColor.rgb, abs(normal.y));
    return mix(sides, (_SkyColor.rgb + _HorizonColor.rgb + _GroundColor.rgb) / 3.0, 0.25);
}
// Reflections on smooth surfaces: of a cube map of the surroundings, or of a room with lamps in its ceiling.
vec3 mirrored(vec3 direction, float roughness) {
    if (_HorizonColor.w > 0.5) return textureLod(_Reflections, direction, roughness * 7.0).rgb;
    float blur = mix(0.12, 1.0, roughness);
    vec3 room = mix(_HorizonColor.rgb * 0.75, direction.y > 0.0 ? _SkyColor.rgb : _GroundColor.rgb * 0.8, smoothstep(0.0, blur, abs(direction.y)));
    vec2 ceiling = direction.xz / max(direction.y, 0.05) * 0.55;
    vec2 lamp = abs(fract(ceiling + 0.5) - 0.5);
    float soft = mix(0.03, 0.5, roughness);
    float shape = (1.0 - smoothstep(0.16 - soft * 0.4, 0.16 + soft, lamp.x)) * (1.0 - smoothstep(0.28 - soft * 0.4, 0.28 + soft, lamp.y));
    return room + _SkyColor.rgb * (shape * smoothstep(0.08, 0.5, direction.y) * mix(2.6, 0.3, roughness));
}

void shine(Surface s) {
    vec3 view = _CameraPosition.w > 0.5 ? -_CameraForward.xyz : normalize(_CameraPosition.xyz - worldPosition);
    // Normals that change within a pixel count as roughness, so that highlights don't flicker.
    vec3 dx = dFdx(s.normal), dy = dFdy(s.normal);
    float bend = min(dot(dx, dx) + dot(dy, dy), 0.18);
    float roughness = clamp(1.0 - s.smoothness, 0.05, 1.0);
    roughness = sqrt(sqrt(clamp(pow(roughness, 4.0) + bend, 0.0, 1.0)));
    float a = roughness * roughness, a2 = a * a;
    vec3 place = worldPosition;
    float before = dot(_MirrorPlane.xyz, place) + _MirrorPlane.w;
    if (before < -0.1) {
        place -= 2.0 * before * _MirrorPlane.xyz;
        s.normal = reflect(s.normal, _MirrorPlane.xyz);
        view = reflect(view, _MirrorPlane.xyz);
    }
    vec3 reflectance = mix(vec3(0.04), s.color, s.metallic), diffuse = s.color * (1.0 - s.metallic);
    float across = clamp(dot(s.normal, view), 0.001, 1.0);

    vec4 r = roughness * vec4(-1.0, -0.0275, -0.572, 0.022) + vec4(1.0, 0.0425, 1.04, -0.04);
    float grazing = min(r.x * r.x, exp2(-9.28 * across)) * r.x + r.y;
    vec2 share = vec2(-1.04, 1.04) * grazing + r.zw;
    vec3 ambient = ambientLight(s.normal);
    ambient += ambient * vec3(0.12, 0.01, 0.0) * s.skin;
    vec3 light = diffuse * ambient * s.occlusion + s.emission;
    vec3 glossy = mirrored(reflect(-view, s.normal), roughness) * (reflectance * share.x + share.y) * (_SkyColor.w * s.occlusion);

    int remaining = _LightCount.y;
    uint left = objectInfo.x;
    bool isMain = _MainLightColor.w > 0.5;
    while (isMain || (left != 0u && remaining > 0)) {
        vec3 to, strength;
        if (isMain) {
            to = _MainLightDirection.xyz;
            strength = _MainLightColor.rgb * shadowAt(place, s.normal);
            isMain = false;
        } else {
            int next = findLSB(left);
            left &= left - 1u;
            LightSource source = _Lights[next];
            to = source.place.xyz;
            strength = source.color.rgb;
            if (source.place.w > 0.0) {
                to -= place;
                float square = max(dot(to, to), 0.0004), part = square * source.place.w;
                if (part >= 1.0) continue;
                to *= inversesqrt(square);
                float end = 1.0 - part * part;
                strength *= end * end / max(square, 0.01);
                float cone = clamp((dot(-to, source.direction.xyz) - source.direction.w) * source.cone.x, 0.0, 1.0);
                if (source.direction.w > -1.5) strength *= cone * cone;
            }
            if (strength.r + strength.g + strength.b < 0.001) continue;
            --remaining;
        }
        float toward = dot(s.normal, to);
        vec3 wrap = vec3(0.34, 0.13, 0.07) * s.skin;
        vec3 reached = clamp((vec3(toward) + wrap) / (1.0 + wrap), 0.0, 1.0);
        light += diffuse * reached * strength;
        if (toward <= 0.0) continue;
        vec3 middle = normalize(to + view);
        float nh = clamp(dot(s.normal, middle), 0.0, 1.0), lh = clamp(dot(to, middle), 0.0, 1.0);
        float d = nh * nh * (a2 - 1.0) + 1.0;
        float peak = a2 / (d * d * max(0.1, lh * lh) * (a * 4.0 + 2.0));
        glossy += reflectance * (min(peak, 60.0) * toward) * strength;
    }
    // Transparent surfaces such as glass reflect as much as opaque ones. Layers on skin, such as a rash, are an exception,
    // because the skin below them already reflects.
    glossy *= mix(1.0, s.alpha, s.skin);
    // Stronger highlights would look hardly brighter, but a steel edge thinner than a pixel would become a row of white dots,
    // because each pixel shows the mean of its samples.
    glossy /= max(1.0, max(glossy.r, max(glossy.g, glossy.b)));
    float covered = clamp(s.alpha + dot(glossy, vec3(0.3333)) * (1.0 - s.alpha), 0.0, 1.0);
    vec3 seen = light * s.alpha + glossy;
    result = vec4(min(inFog(seen, covered), vec3(16.0)), covered);
}

vec3 bentNormal(vec3 normal, vec3 bump, vec2 at) { // applies a normal map without tangents
    vec3 px = dFdx(worldPosition), py = dFdy(worldPosition);
    vec2 ux = dFdx(at), uy = dFdy(at);
    vec3 x = cross(py, normal), y = cross(normal, px);
    vec3 t = x * ux.x + y * uy.x, b = x * ux.y + y * uy.y;
    // The rotation of the screen's axes around the normal depends on the handedness of the world, and on the render target.
    float size = sign(dot(cross(px, py), normal)) * inversesqrt(max(max(dot(t, t), dot(b, b)), 1e-20));
    return normalize(mat3(t * size, b * size, normal) * bump);
}
