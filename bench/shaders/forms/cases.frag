#version 450
layout(location = 0) in vec4 a;
layout(location = 1) in vec4 b;
layout(location = 0) out vec4 color;

void main() {
    vec4 x;
    switch (int(a.x)) {
        case 0: x = a; break;
        case 1: x = b; break;
        case 2: x = a * b; break;
        default: x = vec4(0.5);
    }
    color = x;
}
