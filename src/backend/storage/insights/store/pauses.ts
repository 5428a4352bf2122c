/*
 * Stores pauses as pairs of start and end, and reads them back by start, together with the noted
 * time from `meta`.
 */
import type { InsightsDatabase } from '../database/insights-database.ts'
import type { Interval, Pauses } from '../folding/work-times.ts'

/** The times when the machine slept, or when no back end ran. */
export interface PauseStore {
  /** Pauses that ended after this time. */
  readPauses(since: number): Pauses
  addPause(span: Interval): void
}

export const createPauseStore = (database: InsightsDatabase): PauseStore => ({
  readPauses(since) {
    const noted = database.get<{ value: string }>("SELECT value FROM meta WHERE key = 'pauses_noted_since'")
    // Selected by end, so a pause running at `since` comes whole: with 150, 100–200 stays 100–200.
    const spans = database.all<{ from: number; to: number }>(
      'SELECT from_at AS "from", to_at AS "to" FROM pauses WHERE to_at > ? ORDER BY from_at',
      [since],
    )
    return { notedSince: noted ? Number(noted.value) : null, spans: spans.map(({ from, to }) => [from, to]) }
  },
  // On a conflict the stored row keeps the later end: 100–200 followed by 100–150 remains 100–200.
  addPause: ([from, to]) =>
    void database.run(
      'INSERT INTO pauses (from_at, to_at) VALUES (?, ?) ON CONFLICT DO UPDATE SET to_at = max(to_at, excluded.to_at)',
      [from, to],
    ),
})
