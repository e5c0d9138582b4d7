#version 450
layout(location = 0) in vec4 a;
layout(location = 1) in vec4 b;
layout(location = 0) out vec4 color;

void main() {
    vec4 x = b;
    if (a.x > 0.5) x = a;
    color = a.y < b.y ? x : x.wzyx;
}
