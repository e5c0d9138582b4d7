/* Prints debug information to the console, one line a call. Scripts may read the lines, so every
 * blank and line break stays. */
#include <iterator>

#include "hep.h"
#include "profile/debuginfo/debuginfo.h"

using namespace tzc;

// Turns the debug entries and the line table of a context into console text. A tree dump walks the
// entries and hands each one to tzcDIDumpDIE, which prints the entry, then its software locations
// one level deeper, each followed by its hardware locations. The lines of entries and locations
// are put together piece by piece in the context's one text buffer, so a line has to be printed
// before the next one is begun. The line table is printed straight from its entries.
static const char* tagName(uint32_t tag) {
    static constexpr const char* kNames[] = {"invalid",   "cu",        "variable", "subProgram",
                                             "lex block", "parameter", "const",    "type"};
    // The names stand in the order of the tag values. A tag of 8 or more would read past the
    // array, so it takes the name of the invalid tag.
    return kNames[tag < std::size(kNames) ? tag : uint32_t{TZC_DI_TAG_INVALID}];
}

DebugTextLine::DebugTextLine(TZC_DI_CONTEXT* context, uint32_t depth) : text_(context->textBuffer) {
    bool fits = add("|");
    // Stops at the first indent that fails, so a huge depth costs no more than a full buffer.
    for (uint32_t i = 0; i < depth && fits; ++i) fits = add("    ");
}

// Appends at end_, which the print call moves on, so successive calls continue one text. False
// means that the piece did not go in as a whole.
bool DebugTextLine::add(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const ztSTATUS status = ztoOS_PrintStrVSafe(text_, kDebugTextSize, &end_, format, arguments);
    va_end(arguments);
    return status >= 0;
}

void DebugTextLine::print() const {
    // The text goes in as an argument, as a percent sign in a shader's name would otherwise be
    // read as a format.
    ztoOS_Print("%s", text_);
}

static void dumpRule(TZC_DI_CONTEXT* context, uint32_t depth) {
    DebugTextLine line(context, depth);
    line.add("---------------------------");
    line.print();
}

static void dumpHardwareLocation(TZC_DI_CONTEXT* context, const TZC_DI_HW_LOCATION& location,
                                 uint32_t depth) {
    const TZC_DI_VARIABLE_LOCATION& place = location.place;
    DebugTextLine line(context, depth);
    // Registers 2 to 3 from pc 4 to 9 give "|[pc4, pc9]  |  r(2,3)  |"; in memory, the number and
    // the offsets in hex follow the letter.
    line.add("|[pc%d, pc%d]  |  %s", location.startPc, location.endPc,
             place.isConstant == 1 ? "c" : "r");
    if (place.isRegister)
        line.add("(%d,%d)  |", place.regFirst, place.regLast);
    else
        line.add("%d(0x%x,0x%x)  |", place.regFirst, place.offsetStart, place.offsetEnd);
    line.print();
}

static void dumpSoftwareLocation(TZC_DI_CONTEXT* context, const TZC_DI_SW_LOCATION& location,
                                 uint32_t depth) {
    dumpRule(context, depth);
    DebugTextLine line(context, depth);
    if (location.isRegister)
        line.add("|SWLoc[%d] %s[%d,%d]        |", location.id,
                 location.isUniform ? "uniform" : "reg", location.regFirst, location.regLast);
    else
        line.add("|SWLoc[%d] %d[0x%x,0x%x]        |", location.id, location.regFirst,
                 location.memStart, location.memEnd);
    line.print();
    for (const TZC_DI_HW_LOCATION& place : hardwareLocations(context, location))
        dumpHardwareLocation(context, place, depth);
    dumpRule(context, depth);
}

void tzcDIDumpDIE(TZC_DI_CONTEXT* context, uint16_t id, uint32_t depth, uint32_t tagMask) {
    const TZC_DIE* entry = tzcDIGetDIE(context, id);
    // Bit n of the mask lets tag n through: 0x8 shows only tag 3. Tags from 32 on are refused
    // first, since shifting 32 bits that far is undefined.
    if (!entry || entry->tag >= 32 || !(tagMask >> entry->tag & 1)) return;

    const char* name = tzcDIGetString(context, entry->name);
    if (!name) name = "(null)";
    const bool isSubprogram = entry->tag == TZC_DI_TAG_SUBPROGRAM;
    DebugTextLine line(context, depth);
    line.add("id = %d tag = %s parent = %d line%s(%d,%d,%d) name = ", entry->id,
             tagName(entry->tag), entry->parent, isSubprogram ? "" : " ", entry->sourceId,
             entry->line, entry->column);
    line.add(isVariable(*entry) ? "\"%s\"" : "%s", name);

    const uint32_t* const words = entry->typeWords3to6;
    if (isVariable(*entry)) {
        line.add(", type(%d, %d, %d, %d, %d)\n", entry->typeWord0, entry->typeWord1,
                 entry->typeWord2, words[0], words[1]);
    } else if (isSubprogram) {
        line.add(", pc(%d,%d)", entry->startPc, entry->endPc);
    } else if (entry->tag == TZC_DI_TAG_TYPE && entry->primitiveTypeId == 0) {
        line.add(", defined type id = %d", entry->definedTypeId);
    } else if (entry->tag == TZC_DI_TAG_TYPE) {
        line.add(", NUR primitive type ID = %d", entry->primitiveTypeId);
        if (entry->typeWord2 >= 1)
            line.add(", %d {%d, %d, %d, %d}", entry->typeWord2, words[0], words[1], words[2],
                     words[3]);
    }
    // Has to come before the locations, whose lines overwrite the same buffer.
    line.print();

    for (const TZC_DI_SW_LOCATION& location : softwareLocations(context, *entry))
        dumpSoftwareLocation(context, location, depth + 1);
}

void tzcDIDumpDIETree(TZC_DI_CONTEXT* context, uint16_t id, uint32_t tagMask) {
    if (!context) return;
    ztoOS_Print(
        "------------------------------------------DIE TREE id = %d"
        "---------------------------------------",
        id);
    // The walk enters an entry even if the mask hides it, so what lies below still appears, at its
    // own depth.
    for (DebugTreeWalk walk(context, id); walk.entry(); walk.enter())
        tzcDIDumpDIE(context, walk.entry()->id, walk.depth(), tagMask);
    ztoOS_Print(
        "-------------------------------------------------------------------------------------"
        "------------");
}

void tzcDIDumpLineTable(const TZC_DI_CONTEXT* context) {
    if (!context || !context->lines) return;
    ztoOS_Print("--------------line table----------------");
    for (const TZC_DI_LINE_ENTRY& entry : lineTable(context))
        ztoOS_Print("|   source(%d,%d,%d)         pc(%d,%d)      |", sourceNumberOf(entry),
                    lineOf(entry), columnOf(entry), entry.startPc, entry.endPc);
    ztoOS_Print("---------------------------------------------");
}
