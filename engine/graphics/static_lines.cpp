/*
 * Draws lines that stay unchanged together, as a few combined meshes. LineMesh stores a line's
 * settings in remember and compares them with the current ones in isValidFor. StaticLines::take
 * counts the calls for a ribbon and, after enough of them, puts it in a group of lines that look
 * alike. On each draw, a group first drops the members that no longer belong, then rebuilds its
 * mesh if needed and adds one item to the list. The flag isJoined connects the two classes: once
 * remember clears it, the next draw drops that ribbon.
 */
#include "engine/graphics/static_lines.h"

#include "engine/scene/world.h"

namespace engine {

bool LineMesh::isValidFor(const LineRenderer& line) const {
    return isKnown && line.alignment == LineAlignment::LocalZ &&
           form.transformVersion == line.object().transformVersion() && form.useWorldSpace == line.useWorldSpace &&
           form.loop == line.loop && form.capVertices == line.capVertices && form.startWidth == line.startWidth &&
           form.endWidth == line.endWidth && form.widthMultiplier == line.widthMultiplier &&
           form.startColor == line.startColor && form.endColor == line.endColor && form.widthCurve == line.widthCurve &&
           form.gradient == line.gradient && form.positions == line.positions;
}

void LineMesh::remember(const LineRenderer& line) {
    unchangedDraws = 0;
    // Cleared before the early return, so that a line with another alignment stays invalid and its
    // old group drops it.
    isJoined = isKnown = false;
    if (line.alignment != LineAlignment::LocalZ) return;
    lineBounds = const_cast<LineRenderer&>(line).bounds(); // computed from the line, because this mesh isn't valid yet
    // The values must follow the order of Form's fields. Swapping two of the same type, such as
    // the widths, would still compile.
    form = {
        line.positions,     line.widthCurve, line.gradient,        line.startColor,  line.endColor,
        line.startWidth,    line.endWidth,   line.widthMultiplier, line.capVertices, line.object().transformVersion(),
        line.useWorldSpace, line.loop};
    isKnown = true;
}

StaticLines::StaticLines(World& world) : world(world) { world.part<DrawSources>().add(*this); }
StaticLines::~StaticLines() {
    if (auto* sources = world.findPart<DrawSources>()) sources->remove(*this);
}

StaticLines::Look StaticLines::Look::of(const LineRenderer& line) {
    return {line.sharedMaterial(), line.renderingLayers, line.object().layer(), line.sortingOrder, line.receiveShadows};
}

bool StaticLines::take(LineRenderer& line, LineMesh& mesh) {
    constexpr int longEnough = 30;  // draws
    constexpr size_t maxLines = 64; // per group, because a group is rebuilt when one of its lines changes
    if (mesh.isJoined) return true;
    // The counter rises before the other conditions are tested: the first 29 calls return false,
    // and the 30th is the first that can join.
    if (++mesh.unchangedDraws < longEnough || line.hiddenInView || line.findBlock(-1) || line.findBlock(0) ||
        line.sharedMaterials().size() > 1)
        return false;
    Look look = Look::of(line);
    // A full group is passed over, so the 65th line with the same look starts another group.
    auto group = std::find_if(groups.begin(), groups.end(),
                              [&](Group& g) { return g.look == look && g.members.size() < maxLines; });
    if (group == groups.end()) group = groups.insert(groups.end(), {look, {}, make<Mesh>(), true});
    group->members.push_back({line, Keep<LineMesh>(&mesh)});
    group->isStale = mesh.isJoined = true;
    return true;
}

bool StaticLines::belongs(const Member& member, const Group& group) {
    // The reference to the line is tested first, because the later conditions dereference it.
    return member.line && member.mesh->isJoined && member.line->isActive() && Look::of(*member.line) == group.look &&
           member.mesh->isValidFor(*member.line);
}

void StaticLines::draw(Camera&, DrawList& list) {
    for (Group& group : groups) {
        size_t gone = std::erase_if(group.members, [&](Member& member) {
            if (belongs(member, group)) return false;
            // Resetting both values makes the line wait through the full count again before it can
            // rejoin.
            member.mesh->isJoined = false;
            member.mesh->unchangedDraws = 0;
            return true;
        });
        // An empty group has no first member to ask for a material below. It is erased only after
        // the loop, which still iterates over the groups.
        if (group.members.empty()) continue;
        if (gone || std::exchange(group.isStale, false)) {
            std::vector<Mesh::Part> parts;
            for (Member& member : group.members) parts.push_back({Keep<Mesh>(member.mesh.get()), 0, Matrix(1)});
            group.mesh->combine(parts);
            group.mesh->recalculateBounds();
        }
        DrawItem item;
        item.mesh = group.mesh;
        item.material = group.look.material ? group.look.material : &group.members[0].line->defaultMaterial();
        item.layer = uint8_t(group.look.layer);
        item.renderingLayers = group.look.renderingLayers;
        item.sortingOrder = group.look.sortingOrder;
        item.receiveShadows = group.look.receiveShadows;
        list.add(item);
    }
    std::erase_if(groups, [](Group& group) { return group.members.empty(); });
}

}
