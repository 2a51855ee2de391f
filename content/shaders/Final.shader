// Converts the rendered light to colours that a screen can show.
@property _MainTex texture white
@property _Grade vector 1 1 1 1      // saturation, contrast, exposure, and 0 to leave all colours unchanged
@property _Filter color 1 1 1 1
@property _Vignette vector 0 0.2 0 0 // intensity, smoothness, and offset of the centre
@property _VignetteColor color 0 0 0 1
@property _SrcBlend float 1
@property _DstBlend float 0
@pass Forward
@state _ZTest 8
@state _ZWrite 0
@state _Cull 0
@fragment
// Keeps colours up to 0.8, and compresses brighter ones without changing their hue.
vec3 withinRange(vec3 color) {
    float least = min(color.r, min(color.g, color.b));
    color -= least < 0.08 ? least - 6.25 * least * least : 0.04;
    float most = max(color.r, max(color.g, color.b)), start = 0.76;
    if (most < start) return color;
    float room = 1.0 - start, shown = 1.0 - room * room / (most + room - start);
    return mix(color * (shown / most), vec3(shown), 1.0 - 1.0 / (0.15 * (most - shown) + 1.0));
}
void main() {
    vec4 color = texture(_MainTex, uv);
    if (_Grade.w > 0.5) {
        vec3 seen = color.rgb * _Grade.z * _Filter.rgb;
        seen = max((seen - 0.18) * _Grade.y + 0.18, 0.0);
        seen = max(mix(vec3(dot(seen, vec3(0.2126, 0.7152, 0.0722))), seen, _Grade.x), 0.0);
        color.rgb = withinRange(seen);
        if (_Vignette.x > 0.0) {
            vec2 corner = abs(uv - 0.5 - _Vignette.zw) * _Vignette.x * 3.0;
            float open = pow(clamp(1.0 - dot(corner, corner), 0.0, 1.0), _Vignette.y * 5.0);
            color.rgb *= mix(_VignetteColor.rgb, vec3(1.0), open);
        }
    }
    result = vec4(max(color.rgb, 0.0), clamp(color.a, 0.0, 1.0));
}
