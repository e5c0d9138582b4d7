// Points that a geometry stage makes quads of.
cbuffer View : register(b0) {
    float4x4 viewProjection;
    float3 right, up;
};
Texture2D sprite : register(t0);
SamplerState smooth : register(s0);
struct Particle {
    float3 center : POSITION;
    float size : SIZE;
    float4 color : COLOR;
};
struct Corner {
    float4 clip : SV_Position;
    float2 uv : TEXCOORD;
    float4 color : COLOR;
};
Particle VSMain(Particle given) { return given; }
[maxvertexcount(4)]
void GSMain(point Particle given[1], uint id : SV_PrimitiveID, inout TriangleStream<Corner> quad) {
    const Particle particle = given[0];
    for (uint i = 0; i < 4; ++i) {
        Corner corner;
        corner.uv = float2(i & 1, i >> 1);
        const float2 way = (corner.uv - 0.5) * particle.size;
        corner.clip = mul(viewProjection, float4(particle.center + right * way.x + up * way.y, 1));
        corner.color = particle.color * (1 + (id & 1));
        quad.Append(corner);
    }
    quad.RestartStrip();
}
float4 PSMain(Corner given) : SV_Target {
    const float4 color = sprite.Sample(smooth, given.uv) * given.color;
    clip(color.a - 0.01);
    return color;
}
