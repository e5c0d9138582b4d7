#version 450
layout(location = 0) in vec4 a;
layout(location = 0) out vec4 color;

void main() {
    float x = clamp(a.x + a.y, 0.0, 1.0);
    float y = min(max(a.z * a.w, 0.0), 1.0);
    float z = clamp(exp2(a.x), 0.0, 1.0);
    color = vec4(x, y, z, 1.0);
}
