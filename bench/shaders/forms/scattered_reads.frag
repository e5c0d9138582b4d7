#version 450
layout(location = 0) in vec4 a;
layout(location = 1) in vec4 b;
layout(location = 0) out vec4 color;

uniform layout(binding = 0) sampler2D map;
void main() {
    vec4 sum = vec4(0.0);
    for (int i = -1; i <= 1; ++i) sum += texture(map, a.xy + vec2(float(i), 0.0) * b.xy);
    color = sum / 3.0;
}
