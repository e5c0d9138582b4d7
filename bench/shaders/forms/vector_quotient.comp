#version 450
layout(local_size_x = 8) in;
layout(binding = 0) buffer A { ivec4 a[]; };
layout(push_constant) uniform P { int w; } p;

void main() {
    int x = int(gl_GlobalInvocationID.x);
    a[x] = (x * 4 + ivec4(0, 1, 2, 3)) / p.w;
}
