#version 450
layout(local_size_x = 64) in;
layout(set = 0, binding = 0) readonly buffer Values { float values[]; };
layout(set = 0, binding = 1) buffer Sums { float sums[]; };
layout(set = 0, binding = 2) uniform Range { uint count; };
shared float partial[gl_WorkGroupSize.x];

void main() {
    uint own = gl_LocalInvocationID.x;
    float sum = 0.0;
    for (uint i = gl_GlobalInvocationID.x; i < count; i += gl_NumWorkGroups.x * gl_WorkGroupSize.x) sum += values[i];
    partial[own] = sum;
    barrier();
    for (uint stride = gl_WorkGroupSize.x / 2u; stride > 0u; stride >>= 1) {
        if (own < stride) partial[own] += partial[own + stride];
        barrier();
    }
    if (own == 0u) sums[gl_WorkGroupID.x] = partial[0];
}
