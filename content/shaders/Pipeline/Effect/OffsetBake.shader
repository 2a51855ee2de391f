// Bakes the offset of each vertex into a texture, at the vertex's UV coordinates: 0.5 is no offset, 0 and 1 are `_MaxDef` metres.
// The drawn mesh has these offsets as its vertices.
@property _MaxDef float 0.1
@property _Cull float 0
@property _ZTest float 8
@pass Forward
@state _ZWrite 0
@vertex
void main() {
    place(vertexPosition, vertexNormal, vertexTangent);
    gl_Position = vec4(vertexUv0 * 2.0 - 1.0, 0.0, 1.0);
}
@fragment
void main() { result = vec4(worldPosition / max(_MaxDef, 0.000001) * 0.5 + 0.5, 1.0); }
