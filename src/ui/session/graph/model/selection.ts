import type { AgentGraph, AgentGraphNode } from './graph.ts'

/** What takes the place of a selected node that is gone: the nearest one above it. */
export function repairSelection(graph: AgentGraph, lost: AgentGraphNode, before: AgentGraph | null): string | null {
  let parentId = lost.parentId
  while (parentId !== undefined) {
    if (graph.byId.has(parentId)) return parentId
    parentId = before?.byId.get(parentId)?.parentId
  }
  return null
}

export type GraphDirection = 'parent' | 'child' | 'previous' | 'next'

/** Where an arrow key leads from a node. Beyond the last sibling stands the next one's own. */
export function neighbourOf(graph: AgentGraph, id: string, direction: GraphDirection): string | undefined {
  const { parentId } = graph.byId.get(id) ?? {}
  if (direction === 'parent') return parentId
  if (direction === 'child') return graph.childrenOf.get(id)?.[0]
  const level = graph.nodes.filter((node) => node.depth === graph.byId.get(id)?.depth)
  const index = level.findIndex((node) => node.id === id)
  return level[index + (direction === 'next' ? 1 : -1)]?.id
}
