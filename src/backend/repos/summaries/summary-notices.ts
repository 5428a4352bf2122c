/*
 * Compares a change event with the branch, upstream and base dependencies of the current summary,
 * to name the fields that its next read must refresh; an empty answer means that nothing relevant
 * changed.
 */
import type { WorktreeSummary } from '#common/git/worktree-summary.ts'
import { refChangeKind } from '#backend/git/cache/changes.ts'
import { branchRefsOf } from '#backend/git/providers/refs/ref-list.ts'
import { headsPrefix, replacePrefix } from '#backend/git/records/ref-names.ts'
import type { RepositoryChangeEvent } from '../watch/watch-events.ts'
import type { SummaryField } from './summary-reader.ts'

/**
 * `verify` is left out because `readSummary` makes its probe whatever the fields are.
 */
export const everything: readonly SummaryField[] = ['dirty', 'base']

/** What a change in the git directory can have done to a summary. Mostly nothing: it was another worktree's branch. */
export function fieldsChangedBy(
  { changes, refs, unnamedRefKinds }: RepositoryChangeEvent,
  summary: WorktreeSummary | undefined,
): readonly SummaryField[] {
  if (!summary || changes.has('unknown') || changes.has('head')) return everything
  const fields: SummaryField[] = changes.has('index') || changes.has('ignores') ? ['dirty'] : []
  const relevantRefs = [
    ...(summary.branch === undefined ? [] : [headsPrefix + summary.branch]),
    ...(summary.upstream ? branchRefsOf(summary.upstream.name) : []),
    ...summary.baseDependsOn,
  ]
  // When an event gives just a kind of ref and no names, any relevant ref of that kind may have
  // moved.
  const mayHaveMoved = (ref: string) => refs.has(ref) || unnamedRefKinds.has(refChangeKind(ref) ?? 'heads')
  // A replace ref can alter the ahead count although no branch moved.
  const isHistoryReplaced = refs.values().some((ref) => ref.startsWith(replacePrefix))
  if (changes.has('config') || changes.has('qmConfig') || isHistoryReplaced || relevantRefs.some(mayHaveMoved))
    fields.push('verify')
  return fields
}
