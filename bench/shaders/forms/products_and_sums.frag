#version 450
layout(location = 0) in vec4 a;
layout(location = 1) in vec4 b;
layout(location = 0) out vec4 color;

void main() {
    color = a * b + vec4(a.x * b.x - a.y, 2.0 * a.yzw * b.yzw + b.xyz);
}
