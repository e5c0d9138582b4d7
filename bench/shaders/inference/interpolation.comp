// Resizes planes, to the nearest value or between the four around.
#version 450
layout(constant_id = 0) const int mode = 0;
layout(constant_id = 1) const int alignCorners = 0;
layout(local_size_x = 8, local_size_y = 8) in;
layout(binding = 0) readonly buffer Bottom { float bottom[]; };
layout(binding = 1) writeonly buffer Top { float top[]; };
layout(push_constant) uniform Sizes { int w, h, c, cstep, outw, outh, outcstep, mode; float scaleX, scaleY; } p;

void main() {
    int gx = int(gl_GlobalInvocationID.x);
    int gy = int(gl_GlobalInvocationID.y);
    int gz = int(gl_GlobalInvocationID.z);
    if (gx >= p.outw || gy >= p.outh || gz >= p.c) return;

    int how = mode == 0 ? p.mode : mode;
    float result;
    if (how == 1) {
        int sx = min(int(floor(float(gx) * p.scaleX)), p.w - 1);
        int sy = min(int(floor(float(gy) * p.scaleY)), p.h - 1);
        result = bottom[gz * p.cstep + sy * p.w + sx];
    } else {
        vec2 at = alignCorners == 1 ? vec2(gx, gy) * vec2(p.scaleX, p.scaleY)
                                    : (vec2(gx, gy) + 0.5) * vec2(p.scaleX, p.scaleY) - 0.5;
        at = clamp(at, vec2(0.0), vec2(p.w - 1, p.h - 1));
        ivec2 low = ivec2(floor(at));
        ivec2 high = min(low + 1, ivec2(p.w - 1, p.h - 1));
        vec2 part = at - vec2(low);
        float a = bottom[gz * p.cstep + low.y * p.w + low.x];
        float b = bottom[gz * p.cstep + low.y * p.w + high.x];
        float c = bottom[gz * p.cstep + high.y * p.w + low.x];
        float d = bottom[gz * p.cstep + high.y * p.w + high.x];
        result = mix(mix(a, b, part.x), mix(c, d, part.x), part.y);
    }
    top[gz * p.outcstep + gy * p.outw + gx] = result;
}
