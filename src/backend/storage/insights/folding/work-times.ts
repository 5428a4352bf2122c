/** When an agent worked: the one answer from which every measure of time is taken. Times are milliseconds. */

export type Interval = [from: number, to: number]

/** The times when the machine is known to have slept, or when no back end followed its agents. */
export interface Pauses {
  /** Pauses before this time are unknown. Null: they never were noted. */
  notedSince: number | null
  spans: readonly Interval[]
}

/**
 * The longest silence that surely counts as work. In a longer one the machine may have slept. Any sign that the agent
 * is alive ends a silence.
 */
const shortSilenceMs = 5 * 60_000
/**
 * The longest silence that counts as work where pauses weren't noted: a longer one is a night's sleep rather than a
 * command.
 */
const longestUnknownSilenceMs = 60 * 60_000

/** Gathers the silences between the signs of life that an agent gives. */
export interface Silences {
  note(at: number | null): void
  readonly found: Interval[]
  /** When the agent gave its last sign of life. */
  last: number | null
}

export function createSilences(begin: number | null): Silences {
  const silences: Silences = {
    found: [],
    last: begin,
    note(at) {
      const { found, last } = silences
      if (at === null || (last !== null && at <= last)) return
      if (last !== null && at - last > shortSilenceMs) found.push([last, at])
      silences.last = at
    },
  }
  return silences
}

/**
 * The parts of a time that were work, without waits for a person and without silences in which the machine may have
 * slept.
 */
export function findWork(
  whole: Interval,
  { silences, waits, pauses }: { silences: readonly Interval[]; waits: readonly Interval[]; pauses: Pauses },
): Interval[] {
  const slept = silences.flatMap(([from, to]): Interval[] => {
    const isUnknown = pauses.notedSince === null || from < pauses.notedSince
    if (isUnknown && to - from > longestUnknownSilenceMs) return [[from, to]]
    return pauses.spans
      .filter((span) => span[0] < to && span[1] > from)
      .map((span) => [Math.max(from, span[0]), Math.min(to, span[1])])
  })
  return [...waits, ...slept].reduce<Interval[]>(
    (work, [from, to]) =>
      work.flatMap(([begin, end]): Interval[] => {
        if (to <= from || to <= begin || from >= end) return [[begin, end]]
        const rest: Interval[] = [
          [begin, from],
          [to, end],
        ]
        return rest.filter((part) => part[0] < part[1])
      }),
    [whole],
  )
}

export const lengthOf = (intervals: readonly Interval[]): number =>
  intervals.reduce((sum, [from, to]) => sum + to - from, 0)

/** The intervals to store for a turn. Null when it ran without a pause, since its beginning and end then say it all. */
export function storedIntervals(
  intervals: readonly Interval[],
  whole: readonly [number | null, number | null],
): string | null {
  const [first] = intervals
  const isWhole = intervals.length === 1 && first![0] === whole[0] && first![1] === whole[1]
  return isWhole ? null : JSON.stringify(intervals)
}

export const readIntervals = (stored: string): Interval[] => JSON.parse(stored) as Interval[]
