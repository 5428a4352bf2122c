import type { AgentGraph } from './graph.ts'

/** Marks the longest and shortest node of each level, and the path that follows the longest ones. */
export function markSpeedAndSlowPath({
  nodes,
  childrenOf,
  byId,
}: Pick<AgentGraph, 'nodes' | 'childrenOf' | 'byId'>): void {
  const durationOf = (id: string) => byId.get(id)?.detail.durationMs ?? 0
  const timedChildren = (id: string) => (childrenOf.get(id) ?? []).filter((child) => durationOf(child) > 0)
  /** The node with the extreme value; of several equal ones, the first. */
  const extreme = (ids: readonly string[], isMore: (a: number, b: number) => boolean) =>
    ids.reduce((best, id) => (isMore(durationOf(id), durationOf(best)) ? id : best))
  const slowestOf = (ids: readonly string[]) => extreme(ids, (a, b) => a > b)

  for (const parent of childrenOf.keys()) {
    const timed = timedChildren(parent)
    if (timed.length < 2) continue
    const slowest = slowestOf(timed)
    const fastest = extreme(timed, (a, b) => a < b)
    if (slowest === fastest) continue
    byId.get(slowest)!.speed = 'slowest'
    byId.get(fastest)!.speed = 'fastest'
  }
  for (const root of nodes.filter(({ parentId }) => parentId === undefined)) {
    let id: string | undefined = root.id
    while (id !== undefined) {
      byId.get(id)!.onSlowPath = true
      const timed = timedChildren(id)
      id = timed.length > 0 ? slowestOf(timed) : undefined
    }
  }
}
