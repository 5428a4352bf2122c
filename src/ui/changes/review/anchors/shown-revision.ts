import type { DiffSource } from '#common/git/diffs.ts'
import type { DiffScope } from '#ui/foundation/helpers/diff-scope.ts'
import type { ShownRevision } from './place-comment.ts'

interface BranchCommit {
  hash: string
  parents: readonly string[]
}

/** Finds the text that the lines of a scope are of. `commits`: the branch's own, newest first. */
export function revisionOfScope(scope: DiffScope, commits: readonly BranchCommit[]): ShownRevision {
  if (scope.kind !== 'commits') return { scope: 'working', pinned: false }
  const commit = scope.pick?.newest ?? commits[0]?.hash
  return { scope: commit === undefined ? null : { commit }, pinned: scope.pick !== null }
}

/** What removed lines are of; null where that isn't known. */
export function baseRevisionOf(
  source: DiffSource,
  { head, commits }: { head: string | null | undefined; commits: readonly BranchCommit[] },
): string | null {
  switch (source.kind) {
    case 'working':
      return head ?? null
    case 'base':
      return source.baseSha ?? null
    case 'commit':
      return commits.find(({ hash }) => hash === source.hash)?.parents[0] ?? null
    case 'range':
      return source.from
  }
}
