#version 450
layout(location = 0) in vec4 a;
layout(location = 1) in vec4 b;
layout(location = 0) out vec4 color;

void main() {
    float length2 = a.x * a.x + a.y * a.y + a.z * a.z;
    color = vec4(length2, dot(a, b), dot(a.xy, b.zw), a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w);
}
