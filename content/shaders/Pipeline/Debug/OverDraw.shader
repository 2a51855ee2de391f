// Shows overdraw: each layer adds some brightness, so bright pixels are drawn many times.
@property _BaseColor color 0.35 0.12 0.05 1
@property _ZWrite float 0
@queue 3000
@pass Forward
@state _SrcBlend 1
@state _DstBlend 1
@fragment
void main() { result = vec4(_BaseColor.rgb, 1.0); }
