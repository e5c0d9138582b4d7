// Bones from a structured buffer, morph targets from a typed one, and a vertex that comes as loose
// arguments.
struct Bone {
    float4x4 pose;
    float scale;
};
StructuredBuffer<Bone> bones : register(t0);
Buffer<float4> morphs : register(t1);
ByteAddressBuffer packed : register(t2);
cbuffer Camera : register(b0) { float4x4 viewProjection; };

float4 VSMain(float3 position : POSITION, uint4 indices : BLENDINDICES, float4 weights : BLENDWEIGHT,
              uint vertex : SV_VertexID, uint instance : SV_InstanceID,
              out float4 color : COLOR) : SV_Position {
    float4 place = 0;
    for (uint i = 0; i < 4; ++i) {
        const Bone bone = bones[indices[i] & 3];
        place += mul(bone.pose, float4(position * bone.scale, 1)) * weights[i];
    }
    place.xyz += morphs.Load(vertex & 7).xyz;
    const uint word = packed.Load((instance & 3) * 4);
    color = float4(word & 255, word >> 8 & 255, asfloat(packed.Load2(8).y), 1);
    return mul(viewProjection, place);
}
float4 PSMain(float4 clip : SV_Position, float4 color : COLOR) : SV_Target { return color; }
