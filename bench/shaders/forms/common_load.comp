#version 450
layout(local_size_x = 8) in;
layout(binding = 0) buffer A { uint a[]; };
layout(push_constant) uniform P { uint w, h; } p;

void main() {
    uint x = gl_GlobalInvocationID.x, y = gl_GlobalInvocationID.y;
    if (x >= p.w) return;
    if (y < p.h) a[x] = p.w;
    else a[y] = p.w;
}
