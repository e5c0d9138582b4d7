// A displaced patch, with levels that follow the distance.
cbuffer View : register(b0) {
    float4x4 viewProjection;
    float3 eye;
    float height;
};
Texture2D heights : register(t0);
SamplerState smooth : register(s0);
struct Control {
    float3 place : POSITION;
    float2 uv : TEXCOORD;
};
struct Levels {
    float edges[3] : SV_TessFactor;
    float inside : SV_InsideTessFactor;
};
struct Varying {
    float4 clip : SV_Position;
    float2 uv : TEXCOORD;
};
Control VSMain(Control given) { return given; }

Levels levelsOf(InputPatch<Control, 3> patch) {
    Levels levels;
    for (int i = 0; i < 3; ++i) {
        const float3 middle = (patch[(i + 1) % 3].place + patch[(i + 2) % 3].place) / 2;
        levels.edges[i] = clamp(8 - length(middle - eye), 1, 8);
    }
    levels.inside = (levels.edges[0] + levels.edges[1] + levels.edges[2]) / 3;
    return levels;
}
[domain("tri")]
[partitioning("fractional_odd")]
[outputtopology("triangle_cw")]
[outputcontrolpoints(3)]
[patchconstantfunc("levelsOf")]
Control HSMain(InputPatch<Control, 3> patch, uint id : SV_OutputControlPointID) {
    return patch[id];
}
[domain("tri")]
Varying DSMain(Levels levels, float3 at : SV_DomainLocation, const OutputPatch<Control, 3> patch) {
    float3 place = 0;
    Varying result;
    result.uv = 0;
    for (int i = 0; i < 3; ++i) {
        place += patch[i].place * at[i];
        result.uv += patch[i].uv * at[i];
    }
    place.y += heights.SampleLevel(smooth, result.uv, 0).r * height;
    result.clip = mul(viewProjection, float4(place, 1));
    return result;
}
float4 PSMain(Varying given) : SV_Target { return heights.Sample(smooth, given.uv) + given.clip.w; }
