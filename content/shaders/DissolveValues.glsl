// The properties of materials that can dissolve, see Dissolve.glsl. Include this file before the first pass.
@property _UseDissolve float 0      // 1 with _USEDISSOLVE_ON, otherwise the shadow doesn't dissolve
@property _DissolveReverce float 0  // 1 with _DISSOLVEREVERCE_ON
@property _DissolveType float 0     // 0: from the top down; 1, with _DISSOLVETYPE_VERTEX: by the red channel of the vertex colours
@property _DissolveTexture texture data
@property _DissolveColor color 0 0 0 0  // colour of the edge
@property _DissolveHeight float 1000
@property _DissolveLerpDistance float 0.1
@property _DissolveVertexColorIncrement float -10
@property _DissolveVertexPower float 10
@keyword _USEDISSOLVE_ON
@keyword _DISSOLVEREVERCE_ON
@keyword _DISSOLVETYPE_VERTEX
