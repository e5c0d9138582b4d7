#version 450
const int MAX_LIGHTS = 8;
struct Light { vec4 position; vec4 color; float radius; float spotAngle; };

layout(set = 0, binding = 1) uniform Lights { Light lights[MAX_LIGHTS]; vec3 eye; int lightCount; vec3 ambient; };
layout(set = 0, binding = 2) uniform sampler2D albedoMap;
layout(set = 0, binding = 3) uniform sampler2D specularMap;
layout(location = 0) in vec3 worldPosition;
layout(location = 1) in vec3 worldNormal;
layout(location = 2) in vec2 uv;
layout(location = 0) out vec4 color;

vec3 shade(Light light, vec3 n, vec3 v, vec3 albedo, float gloss) {
    vec3 toLight = light.position.xyz - worldPosition;
    float distance = length(toLight);
    vec3 l = toLight / distance;
    float falloff = clamp(1.0 - distance / light.radius, 0.0, 1.0);
    float diffuse = max(dot(n, l), 0.0);
    float specular = 0.0;
    if (diffuse > 0.0) {
        vec3 h = normalize(l + v);
        specular = pow(max(dot(n, h), 0.0), gloss);
    }
    return light.color.rgb * (albedo * diffuse + specular) * falloff * falloff;
}

void main() {
    vec3 n = normalize(worldNormal);
    vec3 v = normalize(eye - worldPosition);
    vec4 albedo = texture(albedoMap, uv);
    float gloss = 1.0 + 15.0 * texture(specularMap, uv).r;
    vec3 sum = ambient * albedo.rgb;
    for (int i = 0; i < lightCount; ++i) sum += shade(lights[i], n, v, albedo.rgb, gloss);
    color = vec4(sum, albedo.a);
}
