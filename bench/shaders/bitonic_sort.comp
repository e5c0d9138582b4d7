#version 450
layout(local_size_x = 64) in;
layout(set = 0, binding = 0) buffer Keys { uint keys[]; };
shared uint sorted[128];

void main() {
    uint own = gl_LocalInvocationID.x, first = gl_WorkGroupID.x * 128u;
    sorted[own] = keys[first + own];
    sorted[own + 64u] = keys[first + own + 64u];
    for (uint size = 2u; size <= 128u; size *= 2u) {
        for (uint stride = size / 2u; stride > 0u; stride /= 2u) {
            barrier();
            uint low = own / stride * stride * 2u + own % stride, high = low + stride;
            bool rises = (low & size) == 0u;
            uint a = sorted[low], b = sorted[high];
            if ((a > b) == rises) {
                sorted[low] = b;
                sorted[high] = a;
            }
        }
    }
    barrier();
    keys[first + own] = sorted[own];
    keys[first + own + 64u] = sorted[own + 64u];
}
