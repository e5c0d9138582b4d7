// Textures in arrays, chosen by constants and at run time, one of them with several samplers; in
// space 1 a texture and a sampler are the halves of one descriptor.
Texture2D layers[4] : register(t0);
Texture2DArray<float4> masks : register(t8);
SamplerState samplers[2] : register(s0);
Texture2D detail : register(t0, space1);
SamplerState detailSampler : register(s0, space1);
cbuffer Blend : register(b0) {
    float4 weights[4];
    int first;
    int filter;
};
static const float kShares[4] = {0.5, 0.25, 0.125, 0.125};

struct Varying {
    float4 clip : SV_Position;
    linear centroid float3 uv : TEXCOORD0;
};
Varying VSMain(float3 place : POSITION) {
    Varying result;
    result.clip = float4(place, 1);
    result.clip.y += layers[1].SampleLevel(samplers[0], place.xz, 0).r;
    result.uv = place.xzy;
    return result;
}
float4 blend(Texture2D a, Texture2D b, SamplerState how, float2 uv, float share) {
    return lerp(a.Sample(how, uv), b.Sample(how, uv), share);
}
float4 PSMain(Varying given) : SV_Target {
    float4 color = blend(layers[0], layers[3], samplers[1], given.uv.xy, given.uv.z);
    for (int i = 0; i < 4; ++i)
        color += layers[(first + i) & 3].Sample(samplers[0], given.uv.xy) * weights[i] * kShares[i];
    color *= masks.Sample(samplers[0], float3(given.uv.xy, first & 3));
    return color + detail.Sample(detailSampler, given.uv.xy * 8) + detail.Load(int3(1, 2, 0));
}
