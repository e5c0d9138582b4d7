#version 450
struct Wave { vec2 direction; float amplitude; float frequency; float speed; float steepness; };
layout(set = 0, binding = 0) uniform Water { mat4 viewProjection; Wave waves[4]; float time; };
layout(location = 0) in vec3 position;
layout(location = 0) out vec3 worldNormal;

void main() {
    vec3 place = position, normal = vec3(0.0, 1.0, 0.0);
    for (int i = 0; i < 4; i++) {
        Wave w = waves[i];
        float phase = dot(w.direction, position.xz) * w.frequency + time * w.speed;
        float s = sin(phase), c = cos(phase);
        place.xz += w.steepness * w.amplitude * w.direction * c;
        place.y += w.amplitude * s;
        normal.xz -= w.direction * w.frequency * w.amplitude * c;
        normal.y -= w.steepness * w.frequency * w.amplitude * s;
    }
    worldNormal = normal;
    gl_Position = viewProjection * vec4(place, 1.0);
}
