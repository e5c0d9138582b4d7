// Scales and moves each channel, in place. Four channels lie together, as packed halves.
#version 450
layout(constant_id = 0) const int hasBias = 1;
layout(constant_id = 1) const int W = 0;
layout(constant_id = 2) const int H = 0;
layout(constant_id = 3) const int C = 0;
layout(constant_id = 4) const int CSTEP = 0;
layout(local_size_x = 8, local_size_y = 8) in;
layout(binding = 0) buffer Blob { uvec2 blob[]; };
layout(binding = 1) readonly buffer Scales { uvec2 scales[]; };
layout(binding = 2) readonly buffer Biases { uvec2 biases[]; };
layout(push_constant) uniform Sizes { int w, h, c, cstep; } p;

vec4 unpack(uvec2 v) { return vec4(unpackHalf2x16(v.x), unpackHalf2x16(v.y)); }
uvec2 pack(vec4 v) { return uvec2(packHalf2x16(v.xy), packHalf2x16(v.zw)); }

void main() {
    int gx = int(gl_GlobalInvocationID.x);
    int gy = int(gl_GlobalInvocationID.y);
    int gz = int(gl_GlobalInvocationID.z);
    if (gx >= (W == 0 ? p.w : W) || gy >= (H == 0 ? p.h : H) || gz >= (C == 0 ? p.c : C)) return;

    int at = gz * (CSTEP == 0 ? p.cstep : CSTEP) + gy * (W == 0 ? p.w : W) + gx;
    vec4 v = unpack(blob[at]) * unpack(scales[gz]);
    if (hasBias == 1) v += unpack(biases[gz]);
    blob[at] = pack(v);
}
