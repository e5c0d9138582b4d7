#version 450
layout(local_size_x = 64) in;
layout(set = 0, binding = 0) buffer Counts { uint counts[]; };
shared uint sums[2][64];

void main() {
    uint own = gl_LocalInvocationID.x, from = 0u;
    sums[0][own] = counts[gl_GlobalInvocationID.x];
    barrier();
    for (uint distance = 1u; distance < 64u; distance *= 2u) {
        uint sum = sums[from][own];
        if (own >= distance) sum += sums[from][own - distance];
        from = 1u - from;
        sums[from][own] = sum;
        barrier();
    }
    counts[gl_GlobalInvocationID.x] = sums[from][own];
}
