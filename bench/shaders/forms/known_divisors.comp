#version 450
layout(local_size_x = 8) in;
layout(binding = 0) buffer A { ivec4 a[]; };

void main() {
    int x = int(gl_GlobalInvocationID.x);
    a[x] = ivec4(x % 4, x / 4, x % 3, x / 3);
}
