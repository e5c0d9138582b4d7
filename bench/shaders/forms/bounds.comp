#version 450
layout(local_size_x = 8) in;
layout(binding = 0) buffer A { float a[]; };
layout(push_constant) uniform P { int w, h, c; } p;

void main() {
    int x = int(gl_GlobalInvocationID.x), y = int(gl_GlobalInvocationID.y), z = int(gl_GlobalInvocationID.z);
    if (x >= p.w || y >= p.h || z >= p.c) return;
    a[x] = 1.0;
}
