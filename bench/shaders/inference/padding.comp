// Surrounds each plane with a constant, with its edge, or with its mirror image.
#version 450
layout(constant_id = 0) const int W = 0;
layout(constant_id = 1) const int H = 0;
layout(constant_id = 2) const int OUTW = 0;
layout(constant_id = 3) const int OUTH = 0;
layout(local_size_x = 8, local_size_y = 8) in;
layout(binding = 0) readonly buffer Bottom { vec4 bottom[]; };
layout(binding = 1) writeonly buffer Top { vec4 top[]; };
layout(push_constant) uniform Sizes { int w, h, cstep, outw, outh, outc, outcstep, left, above, mode; float value; } p;

void main() {
    int gx = int(gl_GlobalInvocationID.x);
    int gy = int(gl_GlobalInvocationID.y);
    int gz = int(gl_GlobalInvocationID.z);
    if (gx >= (OUTW == 0 ? p.outw : OUTW) || gy >= (OUTH == 0 ? p.outh : OUTH) || gz >= p.outc) return;

    int w = W == 0 ? p.w : W;
    int h = H == 0 ? p.h : H;
    int x = gx - p.left;
    int y = gy - p.above;
    vec4 v;
    if (p.mode == 0) {
        if (x >= 0 && x < w && y >= 0 && y < h) {
            v = bottom[gz * p.cstep + y * w + x];
        } else {
            v = vec4(p.value);
        }
    }
    if (p.mode == 1) {
        x = clamp(x, 0, w - 1);
        y = clamp(y, 0, h - 1);
        v = bottom[gz * p.cstep + y * w + x];
    }
    if (p.mode == 2) {
        x = abs(x);
        y = abs(y);
        x = (w - 1) - abs(x - (w - 1));
        y = (h - 1) - abs(y - (h - 1));
        v = bottom[gz * p.cstep + y * w + x];
    }
    top[gz * p.outcstep + gy * (OUTW == 0 ? p.outw : OUTW) + gx] = v;
}
