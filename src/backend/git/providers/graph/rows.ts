import type { GitDiffShortStat } from '#backend/git/parsers/diff-stats.ts'

/** The refs that point at a commit. Every id begins with the repository's path and a bar. */
export interface RowRefs {
  heads?: {
    id: string
    name: string
    current: boolean
    upstream?: { id: string; name: string; local: boolean }
    worktree?: { id: string; path: string }
  }[]
  remotes?: { id: string; owner: string; name: string }[]
  tags?: { id: string; name: string }[]
}

export interface GraphRow extends RowRefs {
  sha: string
  /** A stash has only the commit that it was made on. */
  parents: string[]
  type: 'commit' | 'merge' | 'stash'
  author: string
  email: string
  /** In milliseconds. */
  date: number
  subject: string
  /** The index, in the session's `reachability`, of the refs that contain the commit. */
  reachability?: number
  reachableFromHead?: boolean
  /** Between HEAD and the first merge, so that a plain rebase can rewrite it. */
  onHeadLine?: boolean
  onCurrentBranch?: boolean
  /** The tip of a local branch on which later commits build. */
  isContinued?: boolean
  /** For the row processor to fill. */
  contexts?: { refGroups?: unknown; row?: unknown }
}

export type RowStats = Map<string, GitDiffShortStat>

/** For rows that are to be shown under another worktree's path. Answers whether the row has refs. @uncalled */
export function rekeyRowRefs(
  row: Pick<GraphRow, keyof RowRefs | 'contexts'>,
  oldPrefix: string,
  newPrefix: string,
): boolean {
  const { heads, remotes, tags, contexts } = row
  if (!heads && !remotes && !tags && !contexts?.refGroups && !contexts?.row) return false
  const ofHeads = heads?.flatMap((head) => [head, head.upstream, head.worktree]) ?? []
  for (const ref of [...ofHeads, ...(remotes ?? []), ...(tags ?? [])])
    if (ref?.id.startsWith(`${oldPrefix}|`)) ref.id = newPrefix + ref.id.slice(oldPrefix.length)
  return true
}
