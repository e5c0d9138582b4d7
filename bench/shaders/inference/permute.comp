// Writes the axes in another order.
#version 450
layout(constant_id = 0) const int order = 0;
layout(local_size_x = 8, local_size_y = 8) in;
layout(binding = 0) readonly buffer Bottom { float bottom[]; };
layout(binding = 1) writeonly buffer Top { float top[]; };
layout(push_constant) uniform Sizes { int w, cstep, outw, outh, outc, outcstep, order; } p;

void main() {
    int gx = int(gl_GlobalInvocationID.x);
    int gy = int(gl_GlobalInvocationID.y);
    int gz = int(gl_GlobalInvocationID.z);
    if (gx >= p.outw || gy >= p.outh || gz >= p.outc) return;

    int type = order == 0 ? p.order : order;
    int x = 0, y = 0, z = 0;
    if (type == 0) { x = gx; y = gy; z = gz; }
    if (type == 1) { x = gy; y = gx; z = gz; }
    if (type == 2) { x = gx; y = gz; z = gy; }
    if (type == 3) { x = gy; y = gz; z = gx; }
    if (type == 4) { x = gz; y = gx; z = gy; }
    if (type == 5) { x = gz; y = gy; z = gx; }
    top[gz * p.outcstep + gy * p.outw + gx] = bottom[z * p.cstep + y * p.w + x];
}
