// Atomics for the chips on which those of a work group disturb each other. The invocations that run
// at the same time, four on each core, take turns.
// What //@ and $ mean is said in builtins/library/template.h.

// The link puts the index of the invocation in its place.
flat in int glLocalinvocationIndex;

int _kex_getLocalID() {
    return glLocalinvocationIndex;
}

//@table atomics  OPERATION    TYPE  OPERAND
//@               atomadd      int   int
//@               atomadd      uint  uint
//@               atomcmpxchg  int   ivec2
//@               atomcmpxchg  uint  uvec2
//@end

//@if $CORES == 1 2 4 8
//@for atomics
$TYPE _$OPERATION_$TYPE_uint_$OPERAND_core$CORES(uint address, $OPERAND operand) {
    const int turns = 4 * $CORES;
    int own = _kex_getLocalID() & turns - 1;
    $TYPE before = $TYPE(0);
    for (int turn = 0; turn < turns; ++turn) {
        if (turn == own) before = kex_asm_$OPERATION(address, operand);
    }
    return before;
}
//@end
//@end
