/** Selects the newest sessions, but so that an agent with many doesn't push out those of the others. */
export function selectRecentFairly<Session extends { adapterId: string; lastActiveAt: number }>(
  sessions: readonly Session[],
  cap: number,
): { selected: Session[]; truncated: boolean } {
  const sorted = sessions.toSorted((a, b) => b.lastActiveAt - a.lastActiveAt)
  if (sorted.length <= cap) return { selected: sorted, truncated: false }
  const byAdapter = Map.groupBy(sorted, ({ adapterId }) => adapterId)
  const share = Math.floor(cap / byAdapter.size)
  const chosen = new Set(byAdapter.values().flatMap((own) => own.slice(0, share)))
  for (const session of sorted) if (chosen.size < cap) chosen.add(session)
  return { selected: sorted.filter((session) => chosen.has(session)), truncated: true }
}
