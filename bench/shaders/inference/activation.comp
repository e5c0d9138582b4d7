// In place, four values for each thread. The layer says which function.
#version 450
layout(local_size_x = 64) in;
layout(binding = 0) buffer Blob { vec4 blob[]; };
layout(push_constant) uniform Layer { int count, type; float alpha, beta; } p;

void main() {
    const uint gx = gl_GlobalInvocationID.x;
    if (gx >= p.count) return;

    vec4 v = blob[gx];
    switch (p.type) {
        case 1: v = max(v, 0.0); break;
        case 2: v = mix(v, v * p.alpha, lessThan(v, vec4(0.0))); break;
        case 3: v = clamp(v, p.alpha, p.beta); break;
        case 4: v = 1.0 / (1.0 + exp(-v)); break;
        case 5: v = v * tanh(log(exp(v) + 1.0)); break;
        case 6: v = v * clamp(v * p.alpha + p.beta, 0.0, 1.0); break;
    }
    blob[gx] = v;
}
