#version 450
// A textured surface under a number of point lights.

struct Light {
    vec3 position;
    float range;
    vec3 color;
};

layout(set = 0, binding = 1) uniform Scene {
    Light lights[8];
    int lightCount;
} scene;
layout(set = 0, binding = 2) uniform sampler2D picture;

layout(location = 0) in Surface {
    vec3 position;
    vec3 normal;
    vec2 texel;
} surface;

layout(location = 0) out vec4 color;

vec3 shine(Light light, vec3 normal) {
    vec3 toLight = light.position - surface.position;
    float fade = clamp(1.0 - length(toLight) / light.range, 0.0, 1.0);
    return light.color * fade * max(dot(normal, normalize(toLight)), 0.0);
}

void main() {
    vec4 paint = texture(picture, surface.texel);
    if (paint.a < 0.5) discard;

    vec3 normal = normalize(surface.normal);
    vec3 sum = vec3(0.125);
    for (int i = 0; i < scene.lightCount; i++) sum += shine(scene.lights[i], normal);
    color = vec4(paint.rgb * sum, 1.0);
}
