// Hair reflects light in two bands across its strands, whose direction comes from the mesh's normals.
float band(vec3 along, vec3 middle, float power) {
    float across = dot(along, middle);
    return smoothstep(-1.0, 0.0, across) * pow(sqrt(max(1.0 - across * across, 0.0)), max(power, 1.0));
}
vec4 hair() {
    vec2 at = uv * _BaseMap_ST.xy + _BaseMap_ST.zw;
    vec4 color = _BaseColor * texture(_BaseMap, at, _BaseMap_Bias);
#ifdef _VERTEX_COLOR_DEBUG
    return vec4(vertexColor.rgb, 1.0);
#endif
#ifndef _VERTEX_COLOR_OFF
    color *= vertexColor;
#endif
    vec3 mask = texture(_MaskMap, at).rgb;
    vec3 bump = texture(_BumpMap, at).xyz * 2.0 - 1.0;
    vec3 normal = bentNormal(normalize(worldNormal), vec3(bump.xy * _BumpScale, max(bump.z, 0.1)), at);
    if (!gl_FrontFacing) normal = -normal;
    vec3 light = ambientLight(normal), seen = color.rgb * light;
#ifndef _RECEIVE_LIGHT_OFF
    float lit = _MainLightColor.w * shadowAt(worldPosition, normal);
    vec3 strength = _MainLightColor.rgb * lit * _LightIntensity;
    seen += color.rgb * strength * clamp(dot(normal, _MainLightDirection.xyz) * 0.6 + 0.4, 0.0, 1.0);
#else
    vec3 strength = light;
#endif
#ifndef _SPECULAR_OFF
    vec3 view = normalize(_CameraPosition.xyz - worldPosition), middle = normalize(view + _MainLightDirection.xyz);
    vec3 strands = normalize(cross(normal, cross(vec3(0.0, 1.0, 0.0), normal)) + vec3(0.0, 0.0001, 0.0));
    float moved = mask.g - 1.0;
    vec3 bright = _SpecularColor.rgb * band(normalize(strands + normal * (_PrimaryShift + moved)), middle, _SpecularMultiplier);
    bright += _SpecularColor2.rgb * band(normalize(strands + normal * (_SecondaryShift + moved)), middle, _SpecularMultiplier2) * _SecondaryAmount;
    bright *= strength * mask.r * _SpecularAmount;
#ifdef _SPECULAR_DEBUG
    return vec4(bright, 1.0);
#endif
#ifdef _SPECULAR_MUL
    seen += bright * color.rgb;
#else
    seen += bright;
#endif
#endif
    return vec4(min(seen, vec3(16.0)), color.a);
}
