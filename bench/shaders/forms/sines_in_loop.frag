#version 450
layout(location = 0) in vec4 a;
layout(location = 0) out vec4 color;
layout(set = 0, binding = 0) uniform samplerCube sky;
layout(push_constant) uniform Steps { float around, upwards; };

void main() {
    vec3 sum = vec3(0.0);
    for (float phi = 0.0; phi < 6.0; phi += around)
        for (float theta = 0.0; theta < 1.5; theta += upwards) {
            vec3 side = cos(phi) * a.yzx + sin(phi) * a.zxy;
            sum += texture(sky, cos(theta) * a.xyz + sin(theta) * side).rgb * cos(theta) * sin(theta);
        }
    color = vec4(sum, 1.0);
}
