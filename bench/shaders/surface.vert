#version 450
layout(set = 0, binding = 0) uniform Object { mat4 model; mat4 viewProjection; mat3 normalMatrix; };
layout(location = 0) in vec3 position;
layout(location = 1) in vec3 normal;
layout(location = 2) in vec2 texCoord;
layout(location = 0) out vec3 worldPosition;
layout(location = 1) out vec3 worldNormal;
layout(location = 2) out vec2 uv;

void main() {
    vec4 place = model * vec4(position, 1.0);
    worldPosition = place.xyz;
    worldNormal = normalMatrix * normal;
    uv = texCoord;
    gl_Position = viewProjection * place;
}
