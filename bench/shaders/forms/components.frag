#version 450
layout(location = 0) in vec4 a;
layout(location = 0) out vec4 color;
layout(push_constant) uniform Weights { vec4 b; };

void main() {
    vec4 c = a;
    c.y += dot(a, b);
    c.z *= b.x;
    c.w = sqrt(b.x);
    color = c;
}
