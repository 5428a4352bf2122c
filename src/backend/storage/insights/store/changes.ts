/** What a write has changed, for caches of answers that were computed from the rows. */
export type InsightsChange = RowsChange | { kind: 'task-role' }

export interface RowsChange {
  kind: 'rows'
  /** The earliest time (milliseconds) of changed rows; unbounded when absent. */
  from?: number
  /** The time before which all changed rows lie; unbounded when absent. */
  to?: number
  /** The metrics that the change touches; all when absent. */
  metrics?: string[]
}

export type InsightsChangeListener = (change: InsightsChange) => void

/** A change that covers all these times; none without any. */
export function changeAround(times: number[]): RowsChange[] {
  if (times.length === 0) return []
  let [from, to] = [Infinity, -Infinity]
  for (const time of times) {
    from = Math.min(from, time)
    to = Math.max(to, time)
  }
  return [{ kind: 'rows', from, to: to + 1 }]
}
