// A lit surface: structs go through functions whole, lights come from an array, and a shadow map is
// compared with and looked at.
struct Light {
    float3 position;
    float radius;
    float3 color;
    uint kind;
};
cbuffer Frame : register(b0) {
    float4x4 viewProjection;
    float3 eye;
    float exposure;
    Light lights[3];
    uint lightCount;
};
cbuffer Object : register(b1) {
    row_major float4x3 world;
    float2 uvScale, uvOffset;
};
Texture2D<float4> albedoMap : register(t0);
Texture2D<float3> normalMap : register(t1);
TextureCube environment : register(t2);
Texture2D<float> shadowMap : register(t3);
SamplerState linearWrap : register(s0);
SamplerState pointClamp : register(s1);
SamplerComparisonState shadowCompare : register(s2);

struct VertexIn {
    float3 position : POSITION;
    float3 normal : NORMAL;
    float2 uv : TEXCOORD0;
};
struct Varying {
    float4 clip : SV_Position;
    float3 place : PLACE;
    float3 normal : NORMAL;
    float2 uv : TEXCOORD0;
    nointerpolation uint material : MATERIAL;
};
struct Surface {
    float3 albedo;
    float3 normal;
    float gloss;
};

Varying VSMain(VertexIn given, uint id : SV_VertexID) {
    Varying result = (Varying)0;
    result.place = mul(float4(given.position, 1), world);
    result.clip = mul(viewProjection, float4(result.place, 1));
    result.normal = mul(given.normal, (float3x3)world);
    result.uv = given.uv * uvScale + uvOffset;
    result.material = id & 3;
    return result;
}

Surface surfaceAt(Varying at) {
    Surface surface;
    const float4 albedo = albedoMap.Sample(linearWrap, at.uv);
    surface.albedo = albedo.rgb;
    surface.gloss = albedo.a;
    const float3 bump = normalMap.SampleBias(linearWrap, at.uv, -0.5) * 2 - 1;
    surface.normal = at.normal + bump * 0.25;
    return surface;
}
void addLight(Light light, Surface surface, float3 place, inout float3 sum) {
    const float3 way = light.position - place;
    const float fall = saturate(1 - dot(way, way) / (light.radius * light.radius + 1));
    float3 part = surface.albedo * light.color * fall;
    if (light.kind == 1) part *= max(dot(surface.normal, way), 0);
    sum += part;
}
float4 PSMain(Varying given) : SV_Target {
    const Surface surface = surfaceAt(given);
    float3 sum = 0;
    for (uint i = 0; i < min(lightCount, 3); ++i) addLight(lights[i], surface, given.place, sum);
    float shadow = 0;
    [unroll] for (int x = -1; x <= 1; ++x)
        shadow += shadowMap.SampleCmpLevelZero(shadowCompare, given.uv, 0.5 + 0.1 * x, int2(x, 0));
    const float depth = shadowMap.SampleLevel(pointClamp, given.uv, 0);
    const float3 mirrored = environment.SampleLevel(linearWrap, surface.normal, surface.gloss).rgb;
    return float4((sum * shadow / 3 + mirrored) * exposure, depth + given.material);
}
