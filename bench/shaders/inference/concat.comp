// Copies a blob behind the others of a result. Its channels come in vectors of four, those of the
// result one by one.
#version 450
layout(constant_id = 0) const int axis = 0;
layout(constant_id = 1) const int W = 0;
layout(constant_id = 2) const int H = 0;
layout(constant_id = 3) const int C = 0;
layout(local_size_x = 8, local_size_y = 8) in;
layout(binding = 0) readonly buffer Bottom { vec4 bottom[]; };
layout(binding = 1) writeonly buffer Top { float top[]; };
layout(push_constant) uniform Sizes { int w, h, c, cstep, outw, outh, outcstep, offset, axis; } p;

void main() {
    int gx = int(gl_GlobalInvocationID.x);
    int gy = int(gl_GlobalInvocationID.y);
    int gz = int(gl_GlobalInvocationID.z);
    if (gx >= (W == 0 ? p.w : W) || gy >= (H == 0 ? p.h : H) || gz >= (C == 0 ? p.c : C)) return;

    ivec3 to = ivec3(gx, gy, gz * 4);
    int along = axis == 0 ? p.axis : axis;
    if (along == 1) to.z += p.offset;
    if (along == 2) to.y += p.offset;
    if (along == 3) to.x += p.offset;
    vec4 v = bottom[gz * p.cstep + gy * (W == 0 ? p.w : W) + gx];
    int at = to.z * p.outcstep + to.y * p.outw + to.x;
    top[at] = v.r;
    top[at + p.outcstep] = v.g;
    top[at + p.outcstep * 2] = v.b;
    top[at + p.outcstep * 3] = v.a;
}
