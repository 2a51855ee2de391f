// A magnifying lens, which enlarges the opaque objects behind it. `MagnifierController` sets its centre.
@property _CenterL vector 0.5 0.5 0 0
@property _CenterR vector 0.5 0.5 0 0
@property _Magnification float 2
@property _EnableMagnifierOpaqueTexture float 0
@property _MagnifierOpaqueTexture texture clear
@property _Surface float 1
@queue 3000
@pass Forward
@fragment
void main() {
    if (_EnableMagnifierOpaqueTexture < 0.5) {
        result = vec4(1.0, 1.0, 1.0, 0.12);
        return;
    }
    vec2 center = _EyeSide.x < 0.0 ? _CenterL.xy : _EyeSide.x > 0.0 ? _CenterR.xy : (_CenterL.xy + _CenterR.xy) * 0.5;
    vec2 at = gl_FragCoord.xy * _ScreenSize.zw;
    result = vec4(texture(_MagnifierOpaqueTexture, center + (at - center) / _Magnification).rgb, 1.0);
}
