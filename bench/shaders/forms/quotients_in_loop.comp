#version 450
layout(local_size_x = 8) in;
layout(binding = 0) readonly buffer A { uint a[]; };
layout(binding = 1) writeonly buffer B { uint b[]; };
layout(push_constant) uniform P { uint w, n; } p;

void main() {
    uint x = gl_GlobalInvocationID.x, sum = 0;
    for (uint i = 0; i < p.n; i++) sum += a[i] / p.w;
    b[x] = sum;
}
