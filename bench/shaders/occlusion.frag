#version 450
layout(set = 0, binding = 0) uniform sampler2D depthMap;
layout(set = 0, binding = 1) uniform sampler2D normalMap;
layout(set = 0, binding = 2) uniform Occlusion { vec4 directions[16]; vec2 scale; float radius; float bias; int sampleCount; };
layout(location = 0) in vec2 uv;
layout(location = 0) out float visibility;

void main() {
    float depth = texture(depthMap, uv).r;
    vec3 normal = normalize(texture(normalMap, uv).xyz);
    float occluded = 0.0;
    for (int i = 0; i < sampleCount; ++i) {
        vec3 direction = directions[i].xyz;
        if (dot(direction, normal) < 0.0) direction = -direction;
        vec3 at = vec3(uv, depth) + direction * radius * vec3(scale, 1.0);
        float found = texture(depthMap, at.xy).r;
        float range = smoothstep(0.0, 1.0, radius / abs(depth - found));
        if (found < at.z - bias) occluded += range;
    }
    visibility = 1.0 - occluded / float(sampleCount);
}
