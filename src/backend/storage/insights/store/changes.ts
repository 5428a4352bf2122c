/** What a write changed, for whoever keeps answers that were made from the rows. */
export type InsightsChange = RowsChange | { kind: 'task-role' }

export interface RowsChange {
  kind: 'rows'
  /** Rows of times from here (milliseconds) changed; unbounded when absent. */
  from?: number
  /** And before here. */
  to?: number
  /** The only metrics that the change touches. */
  metrics?: string[]
}

export type InsightsChangeListener = (change: InsightsChange) => void

/** The shortest span that holds all the times, or nothing without any. */
export function changeAround(times: number[]): RowsChange[] {
  if (times.length === 0) return []
  let [from, to] = [Infinity, -Infinity]
  for (const time of times) {
    from = Math.min(from, time)
    to = Math.max(to, time)
  }
  return [{ kind: 'rows', from, to: to + 1 }]
}
