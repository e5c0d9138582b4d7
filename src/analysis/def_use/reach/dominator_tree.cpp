#include "analysis/def_use/reach/dominator_tree.h"

#include "support/dominator_search.h"

namespace tzc {

TZC_ERR DominatorTree::build(const ShaderFlow& flow) {
    TZC_TRY(findDominators(flow));
    TZC_TRY(numberNodes(flow));
    return findFrontiers(flow);
}

TZC_ERR DominatorTree::findDominators(const ShaderFlow& flow) {
    const auto order = flow.order();
    TZC_TRY(nodes_.resize(flow.size(), {.dominator = NUR_NONE, .below = {0, 1}}));
    Vector<uint32_t> places(mm_);  // by stretch: its place in the order
    TZC_TRY(places.resize(flow.size()));
    for (uint32_t i = 0; i < order.size(); ++i) places[order[i]] = i;
    Vector<DominatorLink> links(mm_);
    TZC_TRY(links.resize(order.size()));
    links[0] = DominatorLink::root(0);
    tzc::findDominators(links, [&](uint32_t place, auto visit) {
        for (const uint32_t before : flow.predecessors(order[place])) visit(places[before]);
    });
    for (uint32_t i = 0; i < order.size(); ++i) nodes_[order[i]].dominator = order[links[i].above];
    return TZC_OK;
}

TZC_ERR DominatorTree::numberNodes(const ShaderFlow& flow) {
    const auto order = flow.order();
    // From the end, so that a subtree is counted before it counts for the one above.
    for (size_t i = order.size(); --i;)
        nodes_[nodes_[order[i]].dominator].below.count += nodes_[order[i]].below.count;
    Vector<uint32_t> nextFree(mm_);  // by stretch: the number for the next one right below it
    TZC_TRY(nextFree.resize(flow.size(), 1));
    for (const uint32_t stretch : order.subspan(1)) {
        Node& node = nodes_[stretch];
        node.below.first = nextFree[node.dominator];
        nextFree[node.dominator] += node.below.count;
        nextFree[stretch] = node.below.first + 1;
    }
    return TZC_OK;
}

// A stretch is in the frontier of all that dominate one of its predecessors, up to its own
// immediate dominator. The way up comes to that one, at the latest in kRoot: on this hang all
// stretches, also those that nothing leads to.
TZC_ERR DominatorTree::findFrontiers(const ShaderFlow& flow) {
    Vector<ShaderFlow::Edge> edges(mm_);
    Vector<uint32_t> lastMeeting(mm_);
    TZC_TRY(lastMeeting.resize(flow.size(), NUR_NONE));
    for (uint32_t meeting = 0; meeting < flow.size(); ++meeting) {
        for (uint32_t above : flow.predecessors(meeting)) {
            while (above != nodes_[meeting].dominator &&
                   std::exchange(lastMeeting[above], meeting) != meeting) {
                TZC_TRY(edges.push({above, meeting}));
                above = nodes_[above].dominator;
            }
        }
    }
    return frontiers_.build(flow.size(), edges);
}

}  // namespace tzc
