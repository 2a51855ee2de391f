// Panels: images, letters from a distance field texture, and plain areas, in one mesh.
@property _MainTex texture white
@property _FontTex texture white
@property _Color color 1 1 1 1
@property _ClipRect vector -1000000 -1000000 1000000 1000000   // minimum x and y, maximum x and y of `onCanvas`
@property _ClipSoftness vector 0 0 0 0
@property _MaskTex texture white
@property _MaskX vector 0 0 0 0 // x, y, z: factors that convert a point on the canvas to the mask's x, 0 to 1; w: 1 if there is a mask
@property _MaskY vector 0 0 0 0
@property _MaskUv vector 0 0 1 1
@property _MaskBorder vector 0 0 0 0   // left, bottom, right, top, as fractions of the mask
@property _MaskUvBorder vector 0 0 0 0 // the same as fractions of the mask's texture
@property _HoleRect vector 0 0 0 0 // with UI_CLIP_HOLE: minimum x and y, maximum x and y of `onCanvas`
@property _HoleRadius float 0
@property _HoleSoftness float 0
@property _Lift float 0 // metres towards the camera by which the depth differs, to draw a mark on an item that surrounds it
@property _Rim color 0 0 0 0 // a rim around letters, which shows light ones on a light background
@keyword UI_CLIP_HOLE
@property _Surface float 1
@property _Cull float 0
@queue 3000
@pass Forward
@state _ZWrite 0
@vertex
out vec2 onCanvas; // position on the canvas, or on the graphic if that has its own material
void main() {
    place(vertexPosition, vertexNormal, vertexTangent);
    onCanvas = vertexPosition.xy;
    vec3 toCamera = _CameraPosition.xyz - worldPosition;
    vec4 lifted = _ViewProjection * vec4(worldPosition + toCamera * min(_Lift / max(length(toCamera), 1e-4), 0.5), 1.0);
    if (_Lift > 0.0) gl_Position.z = lifted.z / lifted.w * gl_Position.w;
    vertexColor.rgb = asLight(vertexTint.rgb);
}
@fragment
in vec2 onCanvas;
// Converts a position in the mask to one in its texture, whose borders keep their size.
float inPicture(float at, float low, float high, float lowUv, float highUv) {
    if (at < low) return at / low * lowUv;
    if (at > 1.0 - high) return 1.0 - (1.0 - at) / high * highUv;
    return mix(lowUv, 1.0 - highUv, (at - low) / max(1.0 - low - high, 1e-5));
}
float insideMask() {
    vec2 at = vec2(dot(_MaskX.xyz, vec3(onCanvas, 1.0)), dot(_MaskY.xyz, vec3(onCanvas, 1.0)));
    vec2 pixel = max(fwidth(at), vec2(1e-6)), within = clamp(min(at, 1.0 - at) / pixel + 0.5, 0.0, 1.0);
    at = clamp(at, 0.0, 1.0);
    vec2 uvAt = vec2(inPicture(at.x, _MaskBorder.x, _MaskBorder.z, _MaskUvBorder.x, _MaskUvBorder.z),
                     inPicture(at.y, _MaskBorder.y, _MaskBorder.w, _MaskUvBorder.y, _MaskUvBorder.w));
    float picture = textureLod(_MaskTex, _MaskUv.xy + uvAt * _MaskUv.zw, 0.0).a;
    return within.x * within.y * min(picture * 4.0, 1.0); // faint parts of the texture mask like opaque ones
}
void main() {
    vec4 color = vertexColor * _Color;
    float kind = uv1.x; // 0: image, 1: letter, 2: plain area
    vec4 picture = texture(_MainTex, uv, _MainTex_Bias);
    // Takes four samples per pixel, because the strokes of small letters are thinner than a pixel.
    vec2 x = dFdx(uv), y = dFdy(uv);
    float texels = max(length(x), length(y)) * float(textureSize(_FontTex, 0).x), edge = clamp(texels * 0.03, 0.01, 0.3);
    float inside = 0.0, withRim = 0.0;
    for (int i = 0; i < 4; ++i) {
        vec2 off = vec2(float(i) - 1.5, float((i * 2 + 1) % 5) - 1.5) * 0.25;
        float depth = texture(_FontTex, uv + x * off.x + y * off.y).r + uv1.y;
        inside += 0.25 * smoothstep(0.5 - edge, 0.5 + edge, depth);
        withRim += 0.25 * smoothstep(0.25 - edge, 0.25 + edge, depth);
    }
    if (kind < 0.5) color *= picture;
    else if (kind < 1.5) {
        // Colours are mixed as light, in which dark letters look thinner than light ones, so they cover more of their edges.
        float brightness = sqrt(clamp(dot(color.rgb, vec3(0.2126, 0.7152, 0.0722)), 0.0, 1.0));
        inside = 1.0 - pow(max(1.0 - inside, 0.0), mix(2.2, 1.0, brightness));
        float covered = mix(withRim * _Rim.a, 1.0, inside);
        color.rgb = mix(_Rim.rgb, color.rgb, inside / max(covered, 1e-4));
        color.a *= gl_FrontFacing ? covered : 0.0; // no mirrored writing on the back of a panel
    }
    vec2 within = min(onCanvas - _ClipRect.xy, _ClipRect.zw - onCanvas);
    vec2 shown = clamp(within / max(_ClipSoftness.xy, vec2(1e-4)), 0.0, 1.0);
    color.a *= shown.x * shown.y;
    if (_MaskX.w > 0.5) color.a *= insideMask();
#ifdef UI_CLIP_HOLE
    vec2 halfHole = max((_HoleRect.zw - _HoleRect.xy) * 0.5, vec2(0.0));
    float radius = min(_HoleRadius, min(halfHole.x, halfHole.y));
    vec2 beyond = abs(onCanvas - (_HoleRect.xy + _HoleRect.zw) * 0.5) - halfHole + radius;
    float away = length(max(beyond, vec2(0.0))) + min(max(beyond.x, beyond.y), 0.0) - radius;
    color.a *= smoothstep(0.0, max(_HoleSoftness, 0.001), away);
#endif
    if (color.a <= 0.001) discard;
    result = color;
}
