#version 450
layout(set = 0, binding = 2) uniform Sky { vec3 above; vec3 below; vec3 up; };
layout(location = 0) in vec3 worldNormal;
layout(location = 0) out vec4 color;

void main() {
    float share = dot(normalize(worldNormal), up) * 0.5 + 0.5;
    color = vec4(mix(below, above, share), 1.0);
}
