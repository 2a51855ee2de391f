// Marks the pixels of an outlined object, so that only the pixels around it get the outline's colour.
@property _ZTest float 8
@property _Stencil float 1
@property _StencilComp float 8
@property _StencilOp float 2
@property _Cull float 0
@queue 3000
@pass Forward
@state _ColorMask 0
@state _ZWrite 0
