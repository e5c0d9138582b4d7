#version 450
layout(set = 0, binding = 0) uniform Camera { mat4 viewProjection; };
layout(set = 0, binding = 1) uniform Skeleton { mat4 bones[64]; };
layout(location = 0) in vec3 position;
layout(location = 1) in vec3 normal;
layout(location = 2) in uvec4 joints;
layout(location = 3) in vec4 weights;
layout(location = 0) out vec3 worldNormal;

void main() {
    vec4 place = vec4(0.0);
    vec3 direction = vec3(0.0);
    for (int i = 0; i < 4; i++) {
        mat4 bone = bones[joints[i]];
        place += weights[i] * (bone * vec4(position, 1.0));
        direction += weights[i] * (mat3(bone) * normal);
    }
    worldNormal = normalize(direction);
    gl_Position = viewProjection * vec4(place.xyz, 1.0);
}
