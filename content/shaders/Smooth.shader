// Antialiasing: smooths edges of the finished image, where the brightness changes abruptly.
@property _MainTex texture white
@property _Strength float 0.75
@pass Forward
@state _ZTest 8
@state _ZWrite 0
@state _Cull 0
@fragment
float brightness(vec3 color) { return sqrt(dot(color, vec3(0.299, 0.587, 0.114))); }
vec3 at(vec2 offset) { return texture(_MainTex, uv + offset * _MainTex_TexelSize.xy).rgb; }
void main() {
    vec4 own = texture(_MainTex, uv);
    float middle = brightness(own.rgb);
    float nw = brightness(at(vec2(-0.5, 0.5))), ne = brightness(at(vec2(0.5, 0.5)));
    float sw = brightness(at(vec2(-0.5, -0.5))), se = brightness(at(vec2(0.5, -0.5)));
    float least = min(middle, min(min(nw, ne), min(sw, se))), most = max(middle, max(max(nw, ne), max(sw, se)));
    result = own;
    if (most - least < max(0.04, most * 0.1)) return;
    vec2 along = vec2((sw + se) - (nw + ne), (nw + sw) - (ne + se));
    along.x = -along.x;
    float small = max((nw + ne + sw + se) * 0.03, 0.008);
    along = clamp(along / (min(abs(along.x), abs(along.y)) + small), -6.0, 6.0);
    vec3 near = 0.5 * (at(along * -0.1667) + at(along * 0.1667));
    vec3 far = near * 0.5 + 0.25 * (at(along * -0.5) + at(along * 0.5));
    float seen = brightness(far);
    result.rgb = mix(own.rgb, seen < least || seen > most ? near : far, _Strength);
}
