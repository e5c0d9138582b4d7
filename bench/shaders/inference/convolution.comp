// One value for each thread, from planes of single floats. Engines fix what a layer is known to
// have, and leave the rest 0 for the push constants.
#version 450
layout(constant_id = 0) const int kernelW = 3;
layout(constant_id = 1) const int kernelH = 3;
layout(constant_id = 2) const int dilationW = 1;
layout(constant_id = 3) const int dilationH = 1;
layout(constant_id = 4) const int strideW = 1;
layout(constant_id = 5) const int strideH = 1;
layout(constant_id = 6) const int hasBias = 1;
layout(constant_id = 7) const int activation = 1;
layout(constant_id = 8) const int W = 0;
layout(constant_id = 9) const int C = 0;
layout(constant_id = 10) const int CSTEP = 0;
layout(constant_id = 11) const int OUTW = 0;
layout(constant_id = 12) const int OUTH = 0;
layout(constant_id = 13) const int OUTC = 0;
layout(constant_id = 14) const int OUTCSTEP = 0;
layout(local_size_x = 8, local_size_y = 8) in;
layout(binding = 0) readonly buffer Bottom { float bottom[]; };
layout(binding = 1) writeonly buffer Top { float top[]; };
layout(binding = 2) readonly buffer Weights { float weights[]; };
layout(binding = 3) readonly buffer Biases { float biases[]; };
layout(push_constant) uniform Sizes { int w, c, cstep, outw, outh, outc, outcstep; } p;

void main() {
    int gx = int(gl_GlobalInvocationID.x);
    int gy = int(gl_GlobalInvocationID.y);
    int gz = int(gl_GlobalInvocationID.z);
    if (gx >= (OUTW == 0 ? p.outw : OUTW) || gy >= (OUTH == 0 ? p.outh : OUTH) || gz >= (OUTC == 0 ? p.outc : OUTC)) return;

    float sum = hasBias == 1 ? biases[gz] : 0.0;
    int w = gz * (C == 0 ? p.c : C) * kernelW * kernelH;
    for (int z = 0; z < (C == 0 ? p.c : C); z++) {
        int v = z * (CSTEP == 0 ? p.cstep : CSTEP) + gy * strideH * (W == 0 ? p.w : W) + gx * strideW;
        for (int y = 0; y < kernelH; y++) {
            for (int x = 0; x < kernelW; x++) sum += bottom[v + x * dilationW] * weights[w + x];
            v += dilationH * (W == 0 ? p.w : W);
            w += kernelW;
        }
    }
    if (activation == 1) sum = max(sum, 0.0);
    top[gz * (OUTCSTEP == 0 ? p.outcstep : OUTCSTEP) + gy * (OUTW == 0 ? p.outw : OUTW) + gx] = sum;
}
