// Gives each row the mean 0 and the variance 1, and then the scale and the offset of its column.
#version 450
layout(constant_id = 0) const float epsilon = 0.001;
layout(constant_id = 1) const int affine = 1;
layout(constant_id = 2) const int W = 0;
layout(local_size_x = 64) in;
layout(binding = 0) buffer Blob { float blob[]; };
layout(binding = 1) readonly buffer Gamma { float gamma[]; };
layout(binding = 2) readonly buffer Beta { float beta[]; };
layout(push_constant) uniform Sizes { int w, h; } p;

void main() {
    uint row = gl_GlobalInvocationID.x;
    if (row >= p.h) return;

    float sum = 0.0;
    for (int i = 0; i < (W == 0 ? p.w : W); i++) sum += blob[row * (W == 0 ? p.w : W) + i];
    float mean = sum / float(W == 0 ? p.w : W);
    float squares = 0.0;
    for (int i = 0; i < (W == 0 ? p.w : W); i++) {
        float v = blob[row * (W == 0 ? p.w : W) + i] - mean;
        squares += v * v;
    }
    float variance = squares / float(W == 0 ? p.w : W);
    float a = 1.0 / sqrt(variance + epsilon);
    float b = -mean * a;
    for (int i = 0; i < (W == 0 ? p.w : W); i++) {
        uint at = row * (W == 0 ? p.w : W) + i;
        float v = blob[at] * a + b;
        if (affine == 1) v = v * gamma[i] + beta[i];
        blob[at] = v;
    }
}
