#version 450
struct Particle { vec3 position; float age; vec3 velocity; float size; };
layout(local_size_x = 64) in;
layout(set = 0, binding = 0) buffer Particles { Particle particles[]; };
layout(set = 0, binding = 1) uniform Forces { vec4 attractors[4]; vec3 gravity; float step; vec3 emitter; float lifetime; uint count; float drag; };

void main() {
    uint i = gl_GlobalInvocationID.x;
    if (i >= count) return;
    Particle p = particles[i];
    p.age += step;
    if (p.age > lifetime) {
        p.position = emitter;
        p.velocity = vec3(float(i % 16u) / 16.0 - 0.5, 1.0, float(i / 16u % 16u) / 16.0 - 0.5);
        p.age = 0.0;
    }
    vec3 force = gravity;
    for (int k = 0; k < 4; ++k) {
        vec3 toward = attractors[k].xyz - p.position;
        force += attractors[k].w * toward / (dot(toward, toward) + 0.1);
    }
    p.velocity = (p.velocity + force * step) * (1.0 - drag * step);
    p.position += p.velocity * step;
    if (p.position.y < 0.0) {
        p.position.y = -p.position.y;
        p.velocity.y = -0.5 * p.velocity.y;
    }
    particles[i] = p;
}
