/*
 * Translates filter options into arguments for `git log`. An option that is not set mostly adds
 * nothing, and the callers append revisions and paths themselves.
 */
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import type { AuthorFilter, CommitOrdering, Exclusions, LogFilters } from './types.ts'

export const orderingArguments = (ordering: CommitOrdering | undefined): string[] =>
  ordering ? [`--${ordering}-order`] : []

export const renameArgument = (threshold: number | undefined): string =>
  threshold === undefined ? '-M' : `-M${threshold}%`

/** Means the same as a basic, an extended and a Perl pattern, between which the person's settings choose. */
const asLiteralPattern = (text = ''): string => text.replace(/[\\^[]/g, '\\$&').replace(/[.*+?(){}|$]/g, '[$&]')

/**
 * The anchors make the whole identity match: name 'A.B' and email 'x' give '^A[.]B <x>$'.
 */
export const authorArguments = (authors: readonly AuthorFilter[] = []): string[] =>
  authors.map(({ name, email }) => `--author=^${asLiteralPattern(name)} <${asLiteralPattern(email)}>$`)

export function exclusionArguments(excluding: Exclusions | undefined): string[] {
  refuseOptionLike(...(excluding?.refs ?? []))
  // Sorted and without duplicates, ['b', 'a', 'b'] gives ['^a', '^b'], so equal sets also give
  // equal cache keys.
  return [...new Set(excluding?.refs)].sort().map((ref) => `^${ref}`)
}

/**
 * A limit of 0 means no limit. `merges` has three outcomes, and 'first-parent' must be tested
 * first because it is truthy too.
 */
export function filterArguments({ all, ordering, limit, since, merges = true, authors }: LogFilters): string[] {
  return [
    ...(all ? ['--all'] : []),
    ...orderingArguments(ordering),
    ...(limit ? [`-n${limit}`] : []),
    ...(since ? [`--since="${since}"`] : []),
    merges === 'first-parent' ? '--first-parent' : merges ? '--no-min-parents' : '--no-merges',
    ...(authors?.length ? ['--use-mailmap', ...authorArguments(authors)] : []),
  ]
}
