#version 450
layout(local_size_x = 8) in;
layout(binding = 0) buffer A { float a[]; };

void main() {
    int i = int(gl_GlobalInvocationID.x);
    float x = a[i];
    if (x != 1.0) a[i] = 2.0;
}
