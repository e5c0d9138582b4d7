// A fully connected layer. Weights and results are stored as packed halves, sums are floats.
#version 450
layout(constant_id = 0) const int activation = 1;
layout(local_size_x = 64) in;
layout(binding = 0) readonly buffer Bottom { uvec2 bottom[]; };
layout(binding = 1) writeonly buffer Top { uint top[]; };
layout(binding = 2) readonly buffer Weights { uvec2 weights[]; };
layout(binding = 3) readonly buffer Biases { uint biases[]; };
layout(push_constant) uniform Sizes { int inputs, outputs; } p;

vec4 load(uvec2 v) { return vec4(unpackHalf2x16(v.x), unpackHalf2x16(v.y)); }

void main() {
    int gx = int(gl_GlobalInvocationID.x);
    if (gx >= p.outputs / 2) return;

    vec2 sum = unpackHalf2x16(biases[gx]);
    int first = gx * 2 * (p.inputs / 4);
    int second = first + p.inputs / 4;
    for (int i = 0; i < p.inputs / 4; i++) {
        vec4 v = load(bottom[i]);
        sum.x += dot(v, load(weights[first + i]));
        sum.y += dot(v, load(weights[second + i]));
    }
    if (activation == 1) sum = max(sum, vec2(0.0));
    top[gx] = packHalf2x16(sum);
}
