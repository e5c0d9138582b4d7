// The greatest value or the average of a window, which may reach over the edges.
#version 450
layout(constant_id = 0) const int average = 0;
layout(constant_id = 1) const int countPadding = 0;
layout(local_size_x = 8, local_size_y = 8) in;
layout(binding = 0) readonly buffer Bottom { float bottom[]; };
layout(binding = 1) writeonly buffer Top { float top[]; };
layout(push_constant) uniform Sizes { int w, h, c, outw, outh, kernel, stride, pad; } p;

void main() {
    int x = int(gl_GlobalInvocationID.x);
    int y = int(gl_GlobalInvocationID.y);
    int z = int(gl_GlobalInvocationID.z);
    if (x >= p.outw || y >= p.outh || z >= p.c) return;

    float best = -3.4e38;
    float sum = 0.0;
    int area = 0;
    for (int ky = 0; ky < p.kernel; ky++) {
        int sy = y * p.stride + ky - p.pad;
        if (sy < 0) continue;
        if (sy >= p.h) break;
        for (int kx = 0; kx < p.kernel; kx++) {
            int sx = x * p.stride + kx - p.pad;
            if (sx < 0) continue;
            if (sx >= p.w) break;
            float v = bottom[(z * p.h + sy) * p.w + sx];
            best = max(best, v);
            sum += v;
            area++;
        }
    }
    if (countPadding == 1) area = p.kernel * p.kernel;
    top[(z * p.outh + y) * p.outw + x] = average == 1 ? sum / float(area) : best;
}
