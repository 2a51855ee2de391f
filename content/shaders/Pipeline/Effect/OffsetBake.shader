// How far each vertex was moved, at its place in the texture: half grey is nowhere, `_MaxDef` metres reach black and white.
// The mesh that is drawn has these offsets for its vertices.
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
