// What a material needs to dissolve: to be included ahead of the first pass.
@property _UseDissolve float 0      // 1: parts of it are gone, see Dissolve.glsl
@property _DissolveReverce float 0
@property _DissolveType float 0     // 0: from above down, 1: by the red of the vertices
@property _DissolveTexture texture data
@property _DissolveColor color 0 0 0 0  // of the edge
@property _DissolveHeight float 1000
@property _DissolveLerpDistance float 0.1
@property _DissolveVertexColorIncrement float -10
@property _DissolveVertexPower float 10
@keyword _USEDISSOLVE_ON
@keyword _DISSOLVEREVERCE_ON
@keyword _DISSOLVETYPE_VERTEX
