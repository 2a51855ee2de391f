// The background of the scene.
@property _Cull float 0
@queue 2500
@pass Forward
@state _ZWrite 0
@vertex
void main() {
    place(vertexPosition, vertexNormal, vertexTangent);
    gl_Position.z = gl_Position.w * 0.999999;
}
@fragment
void main() {
    float up = normalize(worldPosition - _CameraPosition.xyz).y;
    result = vec4(mix(_HorizonColor.rgb, up > 0.0 ? _SkyColor.rgb : _GroundColor.rgb, smoothstep(0.0, 0.5, abs(up))), 1.0);
}
