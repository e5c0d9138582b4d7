#version 450
layout(location = 0) in vec4 a;
layout(location = 0) out vec4 color;
layout(set = 0, binding = 0) uniform sampler2D image;

float luma(vec2 place) { return dot(texture(image, place).rgb, vec3(0.3, 0.6, 0.1)); }

void main() {
    color = texture(image, a.xy) * luma(a.xy);
}
