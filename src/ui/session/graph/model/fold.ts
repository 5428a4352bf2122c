/*
 * Cuts the subtrees below folded nodes out of a graph and leaves the given graph as it was. A walk
 * down from the roots stops at the first folded node on each path, gathers the ids below it in
 * `hidden` and keeps a copy of the node with their count in `folded`. Both collections then filter
 * the nodes, edges and child lists.
 */
import type { AgentGraph, AgentGraphNode } from './graph.ts'

/** Hides everything below the folded nodes. Answers the same graph when none is folded. */
export function foldGraph(graph: AgentGraph, isFolded: (node: AgentGraphNode) => boolean): AgentGraph {
  const folded = new Map<string, AgentGraphNode>()
  const hidden = new Set<string>()
  // `found` is both the result and the guard: an id that is reached twice counts once, and a loop
  // can't recurse forever.
  const descendantsOf = (id: string, found = new Set<string>()): Set<string> => {
    for (const child of graph.childrenOf.get(id) ?? []) {
      if (found.has(child)) continue
      found.add(child)
      descendantsOf(child, found)
    }
    return found
  }
  const visit = (id: string) => {
    const node = graph.byId.get(id)
    if (!node || hidden.has(id) || folded.has(id)) return
    if (!isFolded(node)) {
      for (const child of graph.childrenOf.get(id) ?? []) visit(child)
      return
    }
    const descendants = descendantsOf(id)
    for (const descendant of descendants) hidden.add(descendant)
    folded.set(id, { ...node, collapsed: true, hiddenCount: descendants.size })
  }
  for (const { id, parentId } of graph.nodes) if (parentId === undefined) visit(id)
  if (folded.size === 0) return graph

  const nodes = graph.nodes.filter(({ id }) => !hidden.has(id)).map((node) => folded.get(node.id) ?? node)
  return {
    nodes,
    edges: graph.edges.filter(({ toId }) => !hidden.has(toId)),
    byId: new Map(nodes.map((node) => [node.id, node])),
    childrenOf: new Map([...graph.childrenOf].filter(([id]) => !hidden.has(id) && !folded.has(id))),
    sampledAt: graph.sampledAt,
  }
}
