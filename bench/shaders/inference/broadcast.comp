// Joins two blobs value by value. Where one of them has a single column, row or channel, it counts
// for all.
#version 450
layout(constant_id = 0) const int operation = 0;
layout(local_size_x = 8, local_size_y = 8) in;
layout(binding = 0) readonly buffer A { float a[]; };
layout(binding = 1) readonly buffer B { float b[]; };
layout(binding = 2) writeonly buffer Top { float top[]; };
layout(push_constant) uniform Sizes { ivec4 a, b, result; int operation; } p;

int place(ivec4 size, ivec3 at) {
    ivec3 inside = min(at, size.xyz - 1);
    return inside.z * size.w + inside.y * size.x + inside.x;
}

void main() {
    ivec3 at = ivec3(gl_GlobalInvocationID);
    if (any(greaterThanEqual(at, p.result.xyz))) return;

    float x = a[place(p.a, at)];
    float y = b[place(p.b, at)];
    int type = operation == 0 ? p.operation : operation;
    float result;
    if (type == 1) result = x + y;
    if (type == 2) result = x - y;
    if (type == 3) result = x * y;
    if (type == 4) result = x / y;
    if (type == 5) result = max(x, y);
    if (type == 6) result = min(x, y);
    top[at.z * p.result.w + at.y * p.result.x + at.x] = result;
}
