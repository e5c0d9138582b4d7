#version 450
layout(local_size_x = 64) in;
layout(binding = 0) buffer Values { float values[]; };

void main() {
    uint i = gl_GlobalInvocationID.x * 4u;
    float sum = 0.0;
    for (uint j = 0u; j < 4u; ++j) sum += values[i + j];
    values[i] = sum;
}
