import type { AgentGraph, AgentGraphNode } from './graph.ts'

/** The node to select when the selected one is gone: the nearest ancestor that is left. */
export function repairSelection(graph: AgentGraph, lost: AgentGraphNode, before: AgentGraph | null): string | null {
  let parentId = lost.parentId
  while (parentId !== undefined) {
    if (graph.byId.has(parentId)) return parentId
    parentId = before?.byId.get(parentId)?.parentId
  }
  return null
}

export type GraphDirection = 'parent' | 'child' | 'previous' | 'next'

/** The node to which an arrow key leads. After a parent's last child come the children of the next parent. */
export function neighbourOf(graph: AgentGraph, id: string, direction: GraphDirection): string | undefined {
  const { parentId } = graph.byId.get(id) ?? {}
  if (direction === 'parent') return parentId
  if (direction === 'child') return graph.childrenOf.get(id)?.[0]
  const level = graph.nodes.filter((node) => node.depth === graph.byId.get(id)?.depth)
  const index = level.findIndex((node) => node.id === id)
  return level[index + (direction === 'next' ? 1 : -1)]?.id
}
