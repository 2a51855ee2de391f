// Shows its colour without lighting.
@property _BaseColor color 1 1 1 1
@property _BaseMap texture white
@property _Cutoff float 0.5
@property _AlphaClip float 0
@property _Surface float 0
@property _Cull float 2
@pass Forward
@fragment
void main() {
    vec4 color = _BaseColor * vertexColor * texture(_BaseMap, uv * _BaseMap_ST.xy + _BaseMap_ST.zw, _BaseMap_Bias);
    if (_AlphaClip > 0.5 && color.a < _Cutoff) discard;
    result = vec4(inFog(color.rgb, 1.0), _Surface > 0.5 ? color.a : 1.0);
}
