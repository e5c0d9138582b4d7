// A filter for each channel, four channels to a vector. The layer's parameters are not fixed.
#version 450
layout(constant_id = 0) const int kernelW = 0;
layout(constant_id = 1) const int kernelH = 0;
layout(constant_id = 2) const int stride = 0;
layout(constant_id = 3) const int activation = 2;
layout(constant_id = 4) const float slope = 0.1;
layout(local_size_x = 8, local_size_y = 8) in;
layout(binding = 0) readonly buffer Bottom { vec4 bottom[]; };
layout(binding = 1) writeonly buffer Top { vec4 top[]; };
layout(binding = 2) readonly buffer Weights { vec4 weights[]; };
layout(binding = 3) readonly buffer Biases { vec4 biases[]; };
layout(push_constant) uniform Sizes { int w, h, cstep, outw, outh, outc, outcstep, kernelW, kernelH, stride; } p;

vec4 activate(vec4 v) {
    if (activation == 1) return max(v, 0.0);
    if (activation == 2) return max(v, 0.0) + min(v, 0.0) * slope;
    if (activation == 3) return 1.0 / (1.0 + exp(-v));
    return v;
}

void main() {
    ivec3 at = ivec3(gl_GlobalInvocationID);
    if (at.x >= p.outw || at.y >= p.outh || at.z >= p.outc) return;

    int columns = kernelW == 0 ? p.kernelW : kernelW;
    int rows = kernelH == 0 ? p.kernelH : kernelH;
    int step = stride == 0 ? p.stride : stride;
    vec4 sum = biases[at.z];
    int start = at.z * p.cstep + at.y * step * p.w + at.x * step;
    for (int y = 0; y < rows; y++) {
        for (int x = 0; x < columns; x++)
            sum += weights[at.z * rows * columns + y * columns + x] * bottom[start + y * p.w + x];
    }
    top[at.z * p.outcstep + at.y * p.outw + at.x] = activate(sum);
}
