/*
 * Prints instructions under the source lines they come from, and notes where variables live
 * whenever that changes. The loop at the end finds the line of each instruction and asks a Listing
 * for changes at a new line or at the border of a location range. The Listing gathers the names
 * visible at that line from the tree of debug entries, looks up their places and compares them
 * with those it saw last. That memory outlasts a call, so the notes depend on instructions being
 * visited in order.
 */
#include "commands/debugger.h"

#include <cstdio>
#include <map>
#include <set>
#include <sstream>
#include <utility>
#include <vector>

namespace frontend {
namespace {

bool isVariable(const TZC_DIE& entry) {
    return entry.tag == TZC_DI_TAG_VARIABLE || entry.tag == TZC_DI_TAG_PARAMETER;
}

// The count of dimensions is in typeWord2 and their lengths follow, so a float with lengths 4 and
// 2 becomes "float[4][2]"; a count of 0 adds nothing.
std::string typeOf(const TZC_DIE& variable) {
    std::string text = NUR_Shader_GetBuiltInTypes(variable.typeWord1)->name;
    for (int32_t i = 0; i < variable.typeWord2; ++i)
        text += "[" + std::to_string(variable.typeWords3to6[i]) + "]";
    return text;
}

// The result starts with a space, so that several places can be strung together: registers 3 to 5
// with channels give " r3-5.xy", a constant with a range " c2.x[0,16)".
std::string describe(const TZC_DI_VARIABLE_LOCATION& place) {
    const std::string reg = (place.isConstant ? " c" : " r") + std::to_string(place.regFirst);
    const std::string channels =
        place.channelMask ? std::string(".") + NUR_Enable_GetName(place.channelMask, false) : "";
    if (!place.isRegister) {
        const std::string range =
            "[" + std::to_string(place.offsetStart) + "," + std::to_string(place.offsetEnd) + ")";
        return place.isConstant ? reg + channels + range : reg + range + channels;
    }
    const bool isOne = place.regLast == place.regFirst;
    return reg + (isOne ? "" : "-" + std::to_string(place.regLast)) + channels;
}

class Listing {
  public:
    explicit Listing(const TZC_DI_CONTEXT& info) : info_(info) {}

    // The variables that can be named at the line and whose places are others than before.
    std::string changes(uint32_t pc, uint32_t line) {
        // Names are gathered afresh for each call, while known_ is kept, since it is what the new
        // places are compared with.
        changes_.clear();
        names_.clear();
        collect(*tzcDIGetDIE(&info_, info_.cuDie), line);
        for (const auto& [name, entry] : names_) look(pc, name, *entry);
        return changes_;
    }

  private:
    template <class Visit>
    void forEachChild(const TZC_DIE& entry, Visit visit) const {
        for (const TZC_DIE* child = tzcDIGetDIE(&info_, entry.firstChild); child;
             child = tzcDIGetDIE(&info_, child->nextSibling))
            visit(*child);
    }
    const char* nameOf(const TZC_DIE& entry) const {
        return entry.name == TZC_DI_NO_NAME ? "" : info_.strings + entry.name;
    }

    // Inner scopes come last, and hide what has the same name.
    void collect(const TZC_DIE& scope, uint32_t line) {
        // The recursion waits until the children have been walked. Were it made inside the walk, a
        // later variable of the outer scope would overwrite an inner one of the same name.
        const TZC_DIE* inner = nullptr;
        forEachChild(scope, [&](const TZC_DIE& child) {
            if (isVariable(child)) names_[nameOf(child)] = &child;
            const bool isScope =
                child.tag == TZC_DI_TAG_SUBPROGRAM || child.tag == TZC_DI_TAG_LEXICAL_BLOCK;
            if (!inner && isScope && child.line <= line && line <= child.endLine) inner = &child;
        });
        if (inner) collect(*inner, line);
    }

    void look(uint32_t pc, const std::string& name, const TZC_DIE& entry) {
        // Asked twice: without an array for the count, then for the places themselves. Entries
        // that the second call leaves alone keep TZC_DI_NONE, and note() passes over them.
        uint32_t count = 0;
        (void)tzcDIGetVaribleLocByNameAndPC(&info_, pc, name.c_str(), nullptr, &count);
        std::vector<TZC_DI_VARIABLE_LOCATION> places(count, {.regFirst = TZC_DI_NONE});
        (void)tzcDIGetVaribleLocByNameAndPC(&info_, pc, name.c_str(), places.data(), &count);
        auto place = places.begin();
        // Without typeWord0 the children are noted in its stead. They share one iterator, so each
        // goes on where the one before it stopped.
        if (entry.typeWord0) return note(entry, name, place, places.end());
        forEachChild(entry, [&](const TZC_DIE& member) {
            const std::string part = nameOf(member);
            // An element is joined as "a[0]", a field as "a.b".
            note(member, name + (part.starts_with("[") ? "" : ".") + part, place, places.end());
        });
    }

    // One place for each of its software locations.
    template <class Iterator>
    void note(const TZC_DIE& variable, const std::string& name, Iterator& place, Iterator end) {
        std::string places;
        for (uint16_t i = variable.firstSWLoc; i != TZC_DI_NONE && place != end;
             i = info_.swLocs[i].next, ++place)
            if (place->regFirst != TZC_DI_NONE) places += describe(*place);
        // An entry seen for the first time compares with an empty string, so a variable without a
        // place stays unmentioned until it has had one.
        if (std::exchange(known_[&variable], places) != places)
            changes_ +=
                "  " + typeOf(variable) + " " + name + ":" + (places.empty() ? " gone" : places);
    }

    const TZC_DI_CONTEXT& info_;
    std::map<std::string, const TZC_DIE*> names_;
    // By entry rather than by name, so that a variable and another that hides it have separate
    // histories.
    std::map<const TZC_DIE*, std::string> known_;
    std::string changes_;
};

}  // namespace

void printWithSource(const TZC_DI_CONTEXT& info, std::span<const TZC_MC_INST> code,
                     const std::string& source) {
    // The empty string at index 0 lets line numbers, which count from 1, serve as indices.
    std::vector<std::string> text = {""};
    std::istringstream lines(source);
    while (std::getline(lines, text.emplace_back())) continue;

    char buffer[1024];
    TZC_MC_CODEC codec;
    tzcMC_BeginCodec(&codec, ztGetHWCaps(), false, 1);
    // No line has this number, so the first instruction prints its line even if that is 0.
    uint32_t shown = UINT32_MAX;
    Listing listing(info);
    // The last instruction of a range belongs to it, so a range from 4 to 7 puts in 4 and 8.
    std::set<uint32_t> borders;
    for (const TZC_DI_HW_LOCATION& place : std::span(info.hwLocs, info.hwLocCount))
        borders.insert({place.startPc, place.endPc + 1u});
    const size_t count = code.empty() ? info.lineCount : code.size();
    for (uint32_t pc = 0; pc < count; ++pc) {
        uint32_t line = 0;
        (void)tzcDIGetSrcLineByPC(&info, pc, &line);
        const bool isNewLine = std::exchange(shown, line) != line;
        if (isNewLine) std::printf("%4u: %s\n", line, line < text.size() ? text[line].c_str() : "");
        const std::string changes =
            isNewLine || borders.contains(pc) ? listing.changes(pc, line) : "";
        if (!changes.empty()) std::printf("        %s\n", changes.c_str());
        if (code.empty()) {
            std::printf("          %04u\n", pc);
            continue;
        }
        TZC_DUMPER dumper;
        // Set up anew for each instruction, so that the text starts at the front of the buffer and
        // position is its length.
        tzcDumper_Initialize(&dumper, nullptr, nullptr, buffer, sizeof buffer);
        (void)tzcMC_DisassembleInst(&codec, &code[pc], pc, &dumper);
        std::printf("          %.*s\n", static_cast<int>(dumper.position), buffer);
    }
    tzcMC_EndCodec(&codec);
}

}  // namespace frontend
