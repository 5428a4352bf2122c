/**
 * Turns counts of changed files, and of commits ahead of and behind an upstream, into short signs
 * or words. Both formatters return `empty` alone when there is nothing to count, without prefix or
 * suffix. Otherwise they build a list of parts, join it with `separator` and wrap the result.
 */
interface CountFormat {
  /** The text in place of everything, when all counts are 0. */
  empty?: string
  prefix?: string
  separator?: string
  suffix?: string
  /** Writes the counts in words. */
  expand?: boolean
}

const counted = (count: number, noun: string) => `${count} ${noun}${count === 1 ? '' : 's'}`

/** `+2 ~0 -1`; `compact` leaves out what is 0. */
export function formatFileChangeCounts(
  counts: { added: number; changed: number; deleted: number },
  { empty = '', prefix = '', separator = ' ', suffix = '', expand, compact }: CountFormat & { compact?: boolean } = {},
): string {
  if (!counts.added && !counts.changed && !counts.deleted) return empty
  const signs = { added: '+', changed: '~', deleted: '-' }
  // Words leave out zeros just as `compact` does: 2, 0 and 1 give `2 files added` and `1 file
  // deleted`, but `+2 ~0 -1` in signs.
  const parts = (['added', 'changed', 'deleted'] as const)
    .filter((kind) => counts[kind] > 0 || !(expand || compact))
    .map((kind) => (expand ? `${counted(counts[kind], 'file')} ${kind}` : `${signs[kind]}${counts[kind]}`))
  return prefix + parts.join(separator) + suffix
}

interface AheadBehindFormat extends CountFormat {
  /** False shows only the arrows. */
  count?: boolean
  /** The words come with the arrows. */
  icons?: boolean
  upstream?: string
  upstreamSeparator?: string
  /** The name of the upstream's host. */
  provider?: string
}

/** `1↓ 2↑`: behind comes before ahead. */
export function formatAheadBehind(
  tracking: { state: { ahead: number; behind: number }; missing?: boolean } | undefined,
  options: AheadBehindFormat = {},
): string {
  const { empty = '', prefix = '', separator = ' ', suffix = '', upstreamSeparator = ' ' } = options
  const { count = true, expand, icons, upstream, provider } = options
  if (!tracking || (!tracking.state.ahead && !tracking.state.behind)) return empty
  const sides = [
    { commits: tracking.state.behind, arrow: '↓', word: 'behind' },
    { commits: tracking.state.ahead, arrow: '↑', word: 'ahead' },
  ]
  if (!expand) {
    // Without an upstream the numbers are not shown, only an arrow for each side that is not 0.
    const showsCounts = count && !tracking.missing
    return (
      prefix +
      sides.map(({ commits, arrow }) => (showsCounts ? commits + arrow : commits ? arrow : '')).join(separator) +
      suffix
    )
  }
  // The upstream is named only in the worded form, and `provider` has no effect without it.
  const place = upstream && (provider ? `${upstream} on ${provider}` : upstream)
  if (tracking.missing) return prefix + (place ? `missing upstream ${place}` : 'missing') + suffix
  const phrases = sides
    .filter(({ commits }) => commits > 0)
    .map(({ commits, arrow, word }) => `${counted(commits, 'commit')} ${icons ? arrow : ''}${word}`)
  // Ahead is the last phrase, so it decides the link: `2 commits ahead of origin/main`, but `1
  // commit behind origin/main`.
  const of = tracking.state.ahead > 0 ? 'of ' : ''
  return prefix + phrases.join(separator) + (place ? upstreamSeparator + of + place : '') + suffix
}
