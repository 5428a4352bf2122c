/*
 * Labels revisions with times no longer than needed to tell them apart by minute or second. All
 * short labels are made first, because only then is it known which ones collide and need the long
 * form.
 */
import type { NoteRevision } from '#common/tasks/notes.ts'

interface LabelOptions {
  timeZone?: string
  /** Names the day of what wasn't written today. */
  withDay?: boolean
}

/** When each revision was written, by its version. Those that would read alike also tell their seconds. */
export function revisionTimeLabels(
  revisions: readonly Pick<NoteRevision, 'version' | 'writtenAt'>[],
  now: number,
  locale: string,
  { timeZone, withDay = true }: LabelOptions = {},
): ReadonlyMap<number, string> {
  const format = (options: Intl.DateTimeFormatOptions) => {
    const formatter = new Intl.DateTimeFormat(locale, { ...options, timeZone })
    return (at: string | number) => formatter.format(new Date(at))
  }
  // Has the year, so the same date of another year isn't taken for today.
  const dayOf = format({ year: 'numeric', month: 'numeric', day: 'numeric' })
  const today = dayOf(now)
  const day = { month: 'short', day: 'numeric' } as const
  const minutes = { hour: 'numeric', minute: '2-digit' } as const
  const seconds = { ...minutes, second: '2-digit' } as const
  const shapes = {
    today: { short: format(minutes), long: format(seconds) },
    earlier: { short: format({ ...day, ...minutes }), long: format({ ...day, ...seconds }) },
  }
  const labelled = revisions.map(({ version, writtenAt }) => {
    const { short, long } = shapes[withDay && dayOf(writtenAt) !== today ? 'earlier' : 'today']
    // `long` is a function, so the longer text is formatted only where it's used.
    return { version, short: short(writtenAt), long: () => long(writtenAt) }
  })
  // Groups by the text shown, not by the moment: 10:04:05 and 10:04:01 both read `10:04`, so both
  // get seconds.
  const alike = Map.groupBy(labelled, ({ short }) => short)
  return new Map(labelled.map(({ version, short, long }) => [version, alike.get(short)!.length > 1 ? long() : short]))
}
