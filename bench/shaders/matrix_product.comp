#version 450
const uint TILE = 8u;
layout(local_size_x = 8, local_size_y = 8) in;
layout(set = 0, binding = 0) readonly buffer Left { float left[]; };
layout(set = 0, binding = 1) readonly buffer Right { float right[]; };
layout(set = 0, binding = 2) buffer Product { float product[]; };
layout(set = 0, binding = 3) uniform Sizes { uint size; };
shared float leftTile[TILE][TILE];
shared float rightTile[TILE][TILE];

void main() {
    uint row = gl_GlobalInvocationID.y, column = gl_GlobalInvocationID.x;
    uint y = gl_LocalInvocationID.y, x = gl_LocalInvocationID.x;
    float sum = 0.0;
    for (uint tile = 0u; tile < size / TILE; ++tile) {
        leftTile[y][x] = left[row * size + tile * TILE + x];
        rightTile[y][x] = right[(tile * TILE + y) * size + column];
        barrier();
        for (uint i = 0u; i < TILE; ++i) sum += leftTile[y][i] * rightTile[i][x];
        barrier();
    }
    product[row * size + column] = sum;
}
