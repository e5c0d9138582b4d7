#version 450
layout(location = 0) in vec3 position;
layout(location = 1) in vec3 normal;
layout(location = 0) out vec3 direction;
layout(push_constant) uniform Matrices { mat4 toClip; mat4 toWorld; };

void main() {
    direction = mat3(toWorld) * normal;
    gl_Position = toClip * vec4(position, 1.0);
}
