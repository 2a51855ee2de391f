// Discards the dissolved parts. For the others it returns how near they are to the edge, from 0 to 1.
float dissolve() {
#ifdef _USEDISSOLVE_ON
    float noise = texture(_DissolveTexture, uv * _DissolveTexture_ST.xy + _DissolveTexture_ST.zw).r;
#ifdef _DISSOLVETYPE_VERTEX
    float left = (vertexColor.r - _DissolveVertexColorIncrement) * _DissolveVertexPower;
#else
    float left = (_DissolveHeight - worldPosition.y) / max(_DissolveLerpDistance, 0.0001);
#endif
#ifdef _DISSOLVEREVERCE_ON
    left = -left;
#endif
    left -= noise;
    if (left <= 0.0) discard;
    return 1.0 - min(left, 1.0);
#else
    return 0.0;
#endif
}
