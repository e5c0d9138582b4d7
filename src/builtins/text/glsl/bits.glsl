// Functions of integers. Where the chip has no instruction for them, they are shifts and masks.
// What //@ and $ mean is said in builtins/library/template.h.

//@if $ROAD == nur
//@table fieldNames  EXTRACT          INSERT
//@                  bitextract       bitinsert
//@end
//@else
//@table fieldNames  EXTRACT          INSERT
//@                  bitfieldExtract  bitfieldInsert
//@end
//@end

//@for widths

// ---- $I and $U: bit fields

//@for fieldNames
//@for N in $I $U
$N _kex_$EXTRACT_$N($N value, int offset, int bits) {
//@if $BITINSTS
    return bitfieldExtract(value, offset, bits);
//@else
    // A shift by 32 would be none.
    return bits == 0 ? $N(0) : value << 32 - offset - bits >> 32 - bits;
//@end
}

$N _kex_$INSERT_$N($N base, $N insert, int offset, int bits) {
//@if $BITINSTS
    return bitfieldInsert(base, insert, offset, bits);
//@else
    $N field = $N(bits == 0 ? 0u : ~0u >> 32 - bits << offset);
    return base & ~field | insert << offset & field;
//@end
}
//@end
//@end

// ---- $I and $U: what does not fit into a word

//@if $ROAD == nur
// The two members of the result, the low word first.
void _kex_uaddCarry_$U($U x, $U y, out $U sum, out $U carry) {
    sum = uaddCarry(x, y, carry);
}

void _kex_usubBorrow_$U($U x, $U y, out $U difference, out $U borrow) {
    difference = usubBorrow(x, y, borrow);
}

void _kex_umulExtended_$U($U x, $U y, out $U low, out $U high) {
    umulExtended(x, y, high, low);
}

void _kex_imulExtended_$I($I x, $I y, out $I low, out $I high) {
    imulExtended(x, y, high, low);
}
//@else
$U _kex_uaddCarry_$U($U x, $U y, out $U carry) {
//@if $BITINSTS
    return uaddCarry(x, y, carry);
//@else
    $U sum = x + y;
    carry = (x & y | (x | y) & ~sum) >> 31;
    return sum;
//@end
}

$U _kex_usubBorrow_$U($U x, $U y, out $U borrow) {
    return usubBorrow(x, y, borrow);
}

void _kex_umulExtended_$U($U x, $U y, out $U high, out $U low) {
    umulExtended(x, y, high, low);
}

void _kex_imulExtended_$I($I x, $I y, out $I high, out $I low) {
    imulExtended(x, y, high, low);
}

// ---- $I and $U: finding and turning bits; NUR lowers these itself

//@if $BITINSTS
//@for N in $I $U
$I _kex_findMSB_$N($N value) {
    return findMSB(value);
}

$I _kex_findLSB_$N($N value) {
    return findLSB(value);
}
//@end
//@else
// The exponent as a float. With the bit behind the highest cleared, that cannot be rounded up.
$I _kex_findMSB_$U($U value) {
    $U halved = value >> 1;
    $I exponent = floatBitsToInt($T($I(halved & ~(halved >> 1)))) >> 23;
    return max(exponent - 126, $I(min(value, 1u)) - 1);
}

$I _kex_findMSB_$I($I value) {
    return _kex_findMSB_$U($U(value ^ value >> 31));
}

//@for N in $I $U
$I _kex_findLSB_$N($N value) {
    return _kex_findMSB_$U($U(value) & 0u - $U(value));
}
//@end
//@end

//@for N in $I $U
$N _kex_bitfieldReverse_$N($N value) {
//@if $BITINSTS$REVERSALS == 11
    return bitfieldReverse(value);
//@else
    $U bits = $U(value);
    bits = bits >> 1 & 0x55555555u | (bits & 0x55555555u) << 1;
    bits = bits >> 2 & 0x33333333u | (bits & 0x33333333u) << 2;
    bits = bits >> 4 & 0x0f0f0f0fu | (bits & 0x0f0f0f0fu) << 4;
    bits = bits >> 8 & 0x00ff00ffu | (bits & 0x00ff00ffu) << 8;
    return $N(bits >> 16 | bits << 16);
//@end
}
//@end
//@end

//@end
