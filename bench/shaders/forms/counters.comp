#version 450
layout(local_size_x = 64) in;
layout(binding = 0) buffer Counters { uint counters[16]; };
layout(binding = 1) readonly buffer Values { uint values[]; };

void main() {
    atomicAdd(counters[values[gl_GlobalInvocationID.x] & 15u], 1u);
}
