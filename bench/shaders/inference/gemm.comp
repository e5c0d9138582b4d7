// alpha * A * B + beta * C. Each thread has four rows and one column; either matrix may be stored
// by columns.
#version 450
layout(constant_id = 0) const int transA = 0;
layout(constant_id = 1) const int transB = 1;
layout(constant_id = 2) const int M = 0;
layout(constant_id = 3) const int N = 0;
layout(constant_id = 4) const int K = 0;
layout(local_size_x = 8, local_size_y = 8) in;
layout(binding = 0) readonly buffer A { float a[]; };
layout(binding = 1) readonly buffer B { float b[]; };
layout(binding = 2) readonly buffer C { float c[]; };
layout(binding = 3) writeonly buffer Top { float top[]; };
layout(push_constant) uniform Sizes { int m, n, k, broadcast; float alpha, beta; } p;

void main() {
    int gx = int(gl_GlobalInvocationID.x);
    int gy = int(gl_GlobalInvocationID.y) * 4;
    const int m = M == 0 ? p.m : M;
    const int n = N == 0 ? p.n : N;
    const int k = K == 0 ? p.k : K;
    if (gx >= n || gy >= m) return;

    vec4 sum = vec4(0.0);
    if (p.broadcast == 0) sum = vec4(c[0]);
    if (p.broadcast == 1) sum = vec4(c[gx]);
    if (p.broadcast == 2) sum = vec4(c[gy * n + gx], c[(gy + 1) * n + gx], c[(gy + 2) * n + gx], c[(gy + 3) * n + gx]);
    sum *= p.beta;
    for (int i = 0; i < k; i++) {
        vec4 left;
        if (transA == 0) {
            left = vec4(a[gy * k + i], a[(gy + 1) * k + i], a[(gy + 2) * k + i], a[(gy + 3) * k + i]);
        } else {
            left = vec4(a[i * m + gy], a[i * m + gy + 1], a[i * m + gy + 2], a[i * m + gy + 3]);
        }
        float right = transB == 0 ? b[i * n + gx] : b[gx * k + i];
        sum += left * right * p.alpha;
    }
    top[gy * n + gx] = sum.x;
    if (gy + 1 < m) top[(gy + 1) * n + gx] = sum.y;
    if (gy + 2 < m) top[(gy + 2) * n + gx] = sum.z;
    if (gy + 3 < m) top[(gy + 3) * n + gx] = sum.w;
}
