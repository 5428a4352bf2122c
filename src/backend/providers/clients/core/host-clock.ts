/**
 * Differences below this don't count. A `Date` header has whole seconds only, and the answer was on its way for a
 * moment.
 */
const toleranceMs = 3_000

/** How far the clock of a host is ahead of ours, by the `Date` header of an answer that has just arrived. */
export function readClockLead(date: string | null | undefined, now: number = Date.now()): number | undefined {
  const ahead = Date.parse(date ?? '') - now
  return Number.isNaN(ahead) ? undefined : Math.abs(ahead) < toleranceMs ? 0 : ahead
}
