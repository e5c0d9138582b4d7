#version 450
layout(set = 0, binding = 0) uniform Surface { vec4 tint; vec3 light; } surface;
layout(location = 0) in vec3 normal;
layout(location = 0) out vec4 color;

float lit(vec3 n, vec3 l) { return dot(n, l); }

void main() {
    float strength = lit(normal, surface.light);
    if (strength < 0.25) strength = 0.25;
    color = surface.tint * strength;
}
