/*!
// No item meets the array of another, however wide the grid is, and also where a thread does the
// work of several items.
[config]
name: private arrays

dimensions: 2

[test]
name: a wide grid
kernel_name: small
global_size: 512 16 0
local_size: 16 16 0
arg_out: 0 buffer uint[1] 0
arg_in: 0 buffer uint[1] 0

[test]
name: groups of one column
kernel_name: small
global_size: 4096 2 0
local_size: 1 2 0
arg_out: 0 buffer uint[1] 0
arg_in: 0 buffer uint[1] 0

[test]
name: large groups
kernel_name: large
global_size: 64 64 0
local_size: 32 32 0
arg_out: 0 buffer uint[1] 0
arg_in: 0 buffer uint[1] 0
!*/
void work(global uint* wrong) {
    const uint x = get_global_id(0), id = get_global_id(1) * get_global_size(0) + x;
    uint own[4];
    for (uint i = 0; i < 4; ++i) own[(x + i) & 3] = 4 * id + i;
    barrier(CLK_LOCAL_MEM_FENCE);
    for (uint i = 0; i < 4; ++i)
        if (own[(x + i) & 3] != 4 * id + i) atomic_inc(wrong);
}

kernel void small(global uint* wrong) {
    work(wrong);
}

kernel __attribute__((reqd_work_group_size(32, 32, 1))) void large(global uint* wrong) {
    work(wrong);
}
