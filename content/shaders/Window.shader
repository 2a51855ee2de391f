// Copies the finished image to a window, and converts it to sRGB, because the window doesn't.
@property _MainTex texture white
@pass Forward
@state _ZTest 8
@state _ZWrite 0
@state _Cull 0
@fragment
void main() {
    vec3 light = texture(_MainTex, uv).rgb;
    result = vec4(mix(light * 12.92, 1.055 * pow(light, vec3(1.0 / 2.4)) - 0.055, step(0.0031308, light)), 1.0);
}
