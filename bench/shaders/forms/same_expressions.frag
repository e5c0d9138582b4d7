#version 450
layout(location = 0) in vec4 a;
layout(location = 1) in vec4 b;
layout(location = 0) out vec4 color;

void main() {
    vec3 x = (a.xyz + b.xyz) * 0.5;
    vec3 y = (b.xyz + a.xyz) * 0.5;
    color = vec4(x * y, sin(a.w) * sin(a.w));
}
