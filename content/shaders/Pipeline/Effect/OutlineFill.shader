// Draws an outline: the object enlarged by a few pixels, except where its mask is. The mesh's tangents contain the direction in
// which each vertex moves.
@property _OutlineColor color 1 1 1 1
@property _OutlineWidth float 2 // pixels on the screen, independent of the distance and the render scale
@property _ZTest float 8
@property _Stencil float 1
@property _StencilComp float 6
@property _StencilOp float 2    // draws each pixel once
@property _Cull float 0
@queue 3001
@pass Forward
@state _ZWrite 0
@state _SrcBlend 5
@state _DstBlend 10
@vertex
void main() {
    place(vertexPosition, vertexNormal, vertexTangent);
    vec3 seen = (_View * vec4(worldPosition, 1.0)).xyz;
    vec3 away = _CameraPosition.w > 0.5 ? vec3(0.0, 0.0, 1.0) : normalize(seen);
    vec3 outward = mat3(_View) * normalize(worldTangent.xyz) * abs(worldTangent.w);
    vec3 across = outward - away * dot(outward, away);
    vec2 onScreen = across.xy - away.xy / max(away.z, 0.001) * across.z;
    float size = length(onScreen);
    if (size > 0.0001) gl_Position.xy += onScreen / size * length(across) * _OutlineWidth * 1.03 * 2.0 / _EyeSide.yz * gl_Position.w;
    // Slightly nearer than the object, otherwise the table on which it stands would cover the outline's lower edge.
    vec4 near = _Projection * vec4(seen * 0.99, 1.0);
    gl_Position.z = near.z / near.w * gl_Position.w;
}
@fragment
void main() { result = _OutlineColor; }
