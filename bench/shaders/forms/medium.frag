#version 310 es
precision mediump float;
layout(location = 0) in vec4 a;
layout(location = 1) in vec4 b;
layout(location = 0) out vec4 color;

void main() {
    color = mix(a, b, 0.25) * (a.w > 0.5 ? 1.0 : 0.5);
}
