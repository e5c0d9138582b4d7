// Over the rows or the columns of a matrix, one of them for each thread.
#version 450
layout(constant_id = 0) const int axis = 1;
layout(constant_id = 1) const int W = 0;
layout(constant_id = 2) const int H = 0;
layout(local_size_x = 64) in;
layout(binding = 0) buffer Blob { float blob[]; };
layout(push_constant) uniform Sizes { int w, h; } p;

void main() {
    int gx = int(gl_GlobalInvocationID.x);
    int w = W == 0 ? p.w : W;
    int h = H == 0 ? p.h : H;
    if (axis == 0 && gx >= w) return;
    if (axis == 1 && gx >= h) return;

    int count = axis == 0 ? h : w;
    float largest = axis == 0 ? blob[gx] : blob[gx * w];
    for (int i = 1; i < count; i++) {
        int v = axis == 0 ? i * w + gx : gx * w + i;
        largest = max(largest, blob[v]);
    }
    float sum = 0.0;
    for (int i = 0; i < count; i++) {
        int v = axis == 0 ? i * w + gx : gx * w + i;
        float e = exp(blob[v] - largest);
        blob[v] = e;
        sum += e;
    }
    for (int i = 0; i < count; i++) {
        int v = axis == 0 ? i * w + gx : gx * w + i;
        blob[v] /= sum;
    }
}
