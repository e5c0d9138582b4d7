#version 450
layout(location = 0) in vec4 a;
layout(location = 1) in vec4 b;
layout(location = 0) out vec4 color;

float shade(float x) {
    if (x < 0.0) return 0.0;
    if (x > 1.0) return 1.0;
    return x * x;
}
void main() {
    color = vec4(shade(a.x), shade(a.y), 0.0, 1.0);
}
