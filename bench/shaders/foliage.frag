#version 450
layout(set = 0, binding = 1) uniform Leaves { vec3 sun; float cutoff; vec3 sunColor; float translucency; float fogDensity; vec3 fogColor; vec3 eye; };
layout(set = 0, binding = 2) uniform sampler2D leafMap;
layout(location = 0) in vec3 worldPosition;
layout(location = 1) in vec3 worldNormal;
layout(location = 2) in vec2 uv;
layout(location = 0) out vec4 color;

void main() {
    vec4 leaf = texture(leafMap, uv);
    if (leaf.a < cutoff) discard;
    vec3 n = normalize(gl_FrontFacing ? worldNormal : -worldNormal);
    float front = dot(n, sun);
    float light = front > 0.0 ? front : -front * translucency;
    float fog = exp(-fogDensity * distance(eye, worldPosition));
    color = vec4(mix(fogColor, leaf.rgb * sunColor * light, clamp(fog, 0.0, 1.0)), leaf.a);
}
