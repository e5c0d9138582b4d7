#version 450
layout(local_size_x = 8) in;
layout(binding = 0) buffer A { uint a[]; };

void main() {
    uint x = gl_GlobalInvocationID.x;
    a[x] = packHalf2x16(unpackHalf2x16(a[x]) * 2.0);
}
