#version 450
layout(location = 0) in vec4 a;
layout(location = 1) in vec4 b;
layout(location = 0) out vec4 color;

void main() {
    color = vec4(normalize(a.xyz), length(b.xyz)) / sqrt(b.w);
}
