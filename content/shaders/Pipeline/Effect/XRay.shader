// Visible only while the player looks through X-ray glasses, and then through all other objects.
@property _BaseColor color 0.75 0.95 1 1
@keyword USE_XRAY
@queue 3500
@pass Forward
@state _ZTest 8
@state _ZWrite 0
@state _SrcBlend 5
@state _DstBlend 10
@fragment
void main() {
#ifdef USE_XRAY
    float across = abs(dot(normalize(worldNormal), normalize(_CameraPosition.xyz - worldPosition)));
    result = vec4(_BaseColor.rgb, _BaseColor.a * mix(0.9, 0.35, across));
#else
    discard;
#endif
}
