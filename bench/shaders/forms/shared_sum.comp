#version 450
layout(local_size_x = 64) in;
layout(binding = 0) buffer Values { float values[]; };
shared float sums[64];

void main() {
    uint i = gl_LocalInvocationIndex;
    sums[i] = values[i];
    barrier();
    if (i < 32u) values[i] = sums[i] + sums[i + 32u];
}
