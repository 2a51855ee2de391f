// Ambient occlusion: makes corners and the ground below objects darker. Drawn at half the resolution.
@property _Radius float 0.35 // metres
@property _Amount float 1
@pass Forward
@state _ZTest 8
@state _ZWrite 0
@state _Cull 0
@fragment
uniform mat4 _SceneProjection;
vec3 seenAt(vec2 at) { // position in camera space; `at` is rounded to a pixel
    ivec2 size = textureSize(_CameraDepthTexture, 0), pixel = clamp(ivec2(at * vec2(size)), ivec2(0), size - 1);
    at = (vec2(pixel) + 0.5) / vec2(size);
    float depth = texelFetch(_CameraDepthTexture, pixel, 0).r * 2.0 - 1.0;
    float away = _CameraPosition.w > 0.5 ? (depth - _SceneProjection[3][2]) / _SceneProjection[2][2] : _SceneProjection[3][2] / (depth - _SceneProjection[2][2]);
    vec2 side = (at * 2.0 - 1.0 - _SceneProjection[2].xy) / vec2(_SceneProjection[0][0], _SceneProjection[1][1]);
    return vec3(_CameraPosition.w > 0.5 ? side : side * away, away);
}
void main() {
    vec2 texel = 1.0 / vec2(textureSize(_CameraDepthTexture, 0));
    vec2 own = uv + 0.5 * texel; // the centre of one of the four pixels that meet here
    vec3 here = seenAt(own);
    // The normal comes from the neighbours on the same surface, which are those with the smaller difference.
    vec3 left = here - seenAt(own - vec2(texel.x, 0.0)), right = seenAt(own + vec2(texel.x, 0.0)) - here;
    vec3 below = here - seenAt(own - vec2(0.0, texel.y)), above = seenAt(own + vec2(0.0, texel.y)) - here;
    vec3 normal = normalize(cross(abs(below.z) < abs(above.z) ? below : above, abs(left.z) < abs(right.z) ? left : right));
    float wide = min(_Radius * _SceneProjection[1][1] / here.z * 0.5, 0.15);
    // Sixteen adjacent pixels sample in different directions. The next pass averages them.
    ivec2 cell = ivec2(gl_FragCoord.xy) & 3;
    int mixed = cell.x ^ cell.y;
    float turn = float((mixed & 1) * 8 + (cell.y & 1) * 4 + (mixed >> 1) * 2 + (cell.y >> 1)) / 16.0;
    vec2 shape = vec2(_ScreenSize.y * _ScreenSize.z, 1.0);
    float hidden = 0.0;
    for (int i = 0; i < 8; ++i) {
        float part = (float(i) + 0.2 + turn * 0.8) / 8.0, angle = (float(i) + turn) * 2.39996;
        vec3 to = seenAt(own + vec2(cos(angle), sin(angle)) * shape * (wide * part)) - here;
        float size = length(to) + 0.0001;
        hidden += max(dot(to, normal) / size - 0.15, 0.0) * (1.0 - smoothstep(_Radius * 0.5, _Radius * 1.2, size));
    }
    float open = clamp(1.0 - hidden / 8.0 * 2.2 * _Amount, 0.0, 1.0);
    // On a plane, the inverse of the distance changes evenly across the picture. It takes two channels of 16 bits.
    float inverse = 1.0 / here.z, rounded = unpackHalf2x16(packHalf2x16(vec2(inverse, 0.0))).x;
    result = vec4(open, rounded, inverse - rounded, 1.0);
}
@pass Gather
@state _ZTest 8
@state _ZWrite 0
@state _Cull 0
@fragment
uniform sampler2D _Occlusion;
vec2 occlusionAt(ivec2 at) { // x: openness, y: inverse of the distance
    vec3 found = texelFetch(_Occlusion, clamp(at, ivec2(0), textureSize(_Occlusion, 0) - 1), 0).rgb;
    return vec2(found.r, found.g + found.b);
}
float slope(float before, float here, float after) { return abs(here - before) < abs(after - here) ? here - before : after - here; }
void main() {
    ivec2 at = ivec2(gl_FragCoord.xy), x1 = ivec2(1, 0), y1 = ivec2(0, 1);
    float away = occlusionAt(at).y, sum = 0.0, weight = 0.0;
    vec2 leans = vec2(slope(occlusionAt(at - x1).y, away, occlusionAt(at + x1).y), slope(occlusionAt(at - y1).y, away, occlusionAt(at + y1).y));
    for (int y = -2; y < 2; ++y)
        for (int x = -2; x < 2; ++x) {
            vec2 near = occlusionAt(at + ivec2(x, y));
            float off = abs(near.y - away - dot(leans, vec2(float(x), float(y))));
            float same = clamp(1.5 - off / (0.002 * away), 0.001, 1.0);
            sum += near.r * same, weight += same;
        }
    result = vec4(sum / weight, 1.0 / away, 0.0, 1.0);
}
@pass Apply
@state _ZTest 8
@state _ZWrite 0
@state _Cull 0
@state _SrcBlend 0
@state _DstBlend 3
@state _ColorMask 14
@fragment
uniform sampler2D _Occlusion;
uniform mat4 _SceneProjection;
void main() {
    float depth = texture(_CameraDepthTexture, uv).r * 2.0 - 1.0;
    float away = _CameraPosition.w > 0.5 ? (depth - _SceneProjection[3][2]) / _SceneProjection[2][2] : _SceneProjection[3][2] / (depth - _SceneProjection[2][2]);
    // Only those of the four nearest pixels that are on the same surface count, otherwise edges would have a bright rim.
    ivec2 last = textureSize(_Occlusion, 0) - 1;
    vec2 at = uv * vec2(last + 1) - 0.5, part = fract(at);
    float open = 0.0, weight = 0.0;
    for (int i = 0; i < 4; ++i) {
        ivec2 corner = ivec2(i & 1, i >> 1);
        vec2 near = texelFetch(_Occlusion, clamp(ivec2(floor(at)) + corner, ivec2(0), last), 0).rg;
        vec2 share = mix(1.0 - part, part, vec2(corner));
        float same = share.x * share.y * clamp(1.5 - abs(near.g - away) / (0.03 * away), 0.0, 1.0) + 0.0001;
        open += near.r * same, weight += same;
    }
    open /= weight;
    open += 0.35 * (1.0 - open) * (1.0 - open); // indirect light between surfaces reaches every gap
    result = vec4(mix(vec3(open), vec3(1.0), vec3(0.12, 0.05, 0.03) * (1.0 - open)), 1.0);
}
