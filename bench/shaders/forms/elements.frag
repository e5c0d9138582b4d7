#version 450
layout(location = 0) in vec4 a;
layout(location = 1) in vec4 b;
layout(location = 0) out vec4 color;

void main() {
    vec4 parts[3];
    parts[0] = a;
    parts[1] = b;
    parts[2] = a + b;
    vec4 sum = vec4(0.0);
    for (int i = 0; i < 3; ++i) sum += parts[i];
    color = sum;
}
