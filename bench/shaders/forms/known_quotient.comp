#version 450
layout(local_size_x = 8) in;
layout(binding = 0) buffer A { float a[]; };

void main() {
    int x = int(gl_GlobalInvocationID.x);
    int w = 64;
    a[x + w / 4] = 1.0;
}
