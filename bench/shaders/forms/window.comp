#version 450
layout(local_size_x = 8) in;
layout(binding = 0) buffer A { float a[]; };

void main() {
    int at = int(gl_GlobalInvocationID.x);
    float largest = 0.0;
    for (int y = 0; y < 3; y++)
        for (int x = 0; x < 3; x++) largest = max(largest, a[at + y * 10 + x]);
    a[at] = largest;
}
