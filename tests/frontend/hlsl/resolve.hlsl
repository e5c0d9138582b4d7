// A pass over the whole screen: a triangle without vertex data, textures read by texel and asked
// for their size, and several targets.
Texture2D<float4> scene : register(t0);
Texture2D<uint4> marks : register(t1);
Texture2DMS<float4, 4> samples : register(t2);
Texture2DArray history : register(t3);
SamplerState smooth : register(s0);
struct Settings {
    float2 jitter;
    float sharpness;
    int slice;
};
[[vk::push_constant]] ConstantBuffer<Settings> settings;

void VSMain(uint id : SV_VertexID, out float4 clip : SV_Position, out float2 uv : TEXCOORD) {
    uv = float2((id << 1) & 2, id & 2);
    clip = float4(uv * float2(2, -2) + float2(-1, 1), 0, 1);
}

struct Targets {
    float4 color : SV_Target0;
    uint4 mark : SV_Target1;
    float2 motion : SV_Target2;
    float depth : SV_Depth;
};
Targets PSMain(float2 at : SV_Position, float2 uv : TEXCOORD, bool isFront : SV_IsFrontFace) {
    uint width, height, levels;
    scene.GetDimensions(1, width, height, levels);
    const int3 texel = int3(at, 0);
    const float4 center = scene.Load(texel);
    const float4 beside = scene.Load(texel, int2(1, 0));
    const float4 reds = scene.GatherRed(smooth, uv);
    const float4 greens = scene.GatherGreen(smooth, uv, int2(1, 1));
    Targets targets;
    targets.color = lerp(center, beside, settings.sharpness) + samples.Load(texel.xy, 2);
    targets.color += history.SampleGrad(smooth, float3(uv + settings.jitter, settings.slice),
                                        ddx(uv), ddy(uv));
    targets.mark = marks.Load(texel) + uint4(width, height, levels, isFront ? 1 : 2);
    targets.motion = float2(dot(reds, 0.25), dot(greens, 0.25));
    targets.depth = saturate(center.a);
    if (center.r > 2) discard;
    return targets;
}
