#version 450

layout(set = 0, binding = 0) uniform Camera {
    mat4 toClip;
} camera;

layout(location = 0) in vec3 position;
layout(location = 1) in vec3 normal;
layout(location = 2) in vec2 texel;

layout(location = 0) out Surface {
    vec3 position;
    vec3 normal;
    vec2 texel;
} surface;

void main() {
    surface.position = position;
    surface.normal = normal;
    surface.texel = texel;
    gl_Position = camera.toClip * vec4(position, 1.0);
}
