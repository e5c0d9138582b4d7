#version 450
layout(location = 0) in vec4 a;
layout(location = 1) in vec4 b;
layout(location = 0) out vec4 color;

void main() {
    float sum = 0.0;
    for (int i = 0; i < 4; ++i) sum += a[i] * float(i + 1);
    color = vec4(sum);
}
