// Cuts a hole into an atlas. The colours are kept, so that the hole's edge doesn't get darker.
@property _MainTex texture white
@property _ExtraTex texture white
@property _Surface float 1
@property _Cull float 0
@pass Draw
@state _ZTest 8
@state _ZWrite 0
@state _SrcBlend 0
@state _DstBlend 1
@state _BlendOp 2
@fragment
void main() { result = vec4(0.0, 0.0, 0.0, texture(_ExtraTex, uv).a * 0.5); } // half, because the blending subtracts it twice
