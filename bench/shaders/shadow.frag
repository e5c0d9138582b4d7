#version 450
layout(set = 0, binding = 1) uniform Shadow { mat4 toLight; vec4 lightColor; vec2 texelSize; float bias; };
layout(set = 0, binding = 2) uniform sampler2DShadow shadowMap;
layout(set = 0, binding = 3) uniform sampler2D albedoMap;
layout(location = 0) in vec3 worldPosition;
layout(location = 1) in vec3 worldNormal;
layout(location = 2) in vec2 uv;
layout(location = 0) out vec4 color;

float visibility(vec4 place) {
    vec3 at = place.xyz / place.w;
    at.xy = at.xy * 0.5 + 0.5;
    if (at.z > 1.0) return 1.0;
    float sum = 0.0;
    for (int x = -1; x <= 1; x++)
        for (int y = -1; y <= 1; y++)
            sum += texture(shadowMap, vec3(at.xy + vec2(x, y) * texelSize, at.z - bias));
    return sum / 9.0;
}

void main() {
    vec4 albedo = texture(albedoMap, uv);
    float lit = visibility(toLight * vec4(worldPosition, 1.0));
    color = vec4(albedo.rgb * lightColor.rgb * (0.2 + 0.8 * lit), albedo.a);
}
