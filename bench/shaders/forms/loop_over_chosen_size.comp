#version 450
layout(local_size_x = 8, local_size_y = 8) in;
layout(std430, binding = 0) readonly buffer A { vec4 a[]; };
layout(std430, binding = 1) readonly buffer B { vec4 b[]; };
layout(std430, binding = 2) writeonly buffer C { vec4 c[]; };
layout(constant_id = 0) const int K = 0;
layout(push_constant) uniform P { int m, n, k; } p;

void main() {
    int x = int(gl_GlobalInvocationID.x), y = int(gl_GlobalInvocationID.y), z = int(gl_GlobalInvocationID.z);
    vec4 sum = vec4(0.0);
    for (int i = 0; i < (K == 0 ? p.k : K); i++) {
        int at = (z * p.m * p.k + i * p.m + y) * 2;
        vec4 right = b[z * p.n * p.k + i * p.n + x];
        sum.x += dot(a[at], right);
        sum.y += dot(a[at + 1], right);
    }
    c[z * p.m * p.n + y * p.n + x] = sum;
}
