#version 450
layout(location = 0) in vec4 a;
layout(location = 1) in vec4 b;
layout(location = 0) out vec4 color;

void main() {
    color = clamp(abs(a) - -b, 0.0, 1.0);
}
