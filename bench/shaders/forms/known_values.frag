#version 450
layout(location = 0) in vec4 a;
layout(location = 1) in vec4 b;
layout(location = 0) out vec4 color;

const int quality = 1;
float shade(float x, int steps) {
    if (steps == 0) return 0.0;
    return steps < 3 ? x * 2.0 : sqrt(x);
}
void main() {
    color = vec4(shade(a.x, quality), shade(a.y, quality - 1), exp2(3.0), 0.0 * 5.0 + a.z);
}
