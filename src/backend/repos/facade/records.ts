/*
 * Reshapes what the git layer has parsed into the records that `#common` declares: the working
 * tree's status, its conflicts, branches and ref decorations. Nothing here runs git or keeps
 * state, so each result depends on the arguments alone. What is absent becomes null, 0, an empty
 * string or a left-out key, depending on the field.
 */
import type { BranchRecord, RefDecorations } from '#common/git/branch-record.ts'
import {
  conflictKinds,
  type ConflictedFile,
  type PausedOperationType,
  type StatusFileEntry,
  type StatusFileKind,
  type UntrackedFolder,
  type WorkingTreeStatus,
} from '#common/git/status.ts'
import { splitByRemoteNames, type _GitBranch } from '#backend/git/records/branch.ts'
import type { GitConflictStatus } from '#backend/git/records/file-change.ts'
import type { GitStatus } from '#backend/git/records/status.ts'

/**
 * Letters that are not listed, such as `M`, become 'modified' in `toStatusRecord`.
 */
const fileKinds: Readonly<Record<string, StatusFileKind>> = {
  A: 'added',
  D: 'deleted',
  R: 'renamed',
  C: 'copied',
  T: 'type-changed',
}

export const toConflictedFile = ({
  path,
  conflictStatus,
}: {
  path: string
  conflictStatus: GitConflictStatus
}): ConflictedFile => ({
  path,
  kind: conflictKinds[conflictStatus]!,
})

export function toStatusRecord(
  { files, branch, sha, upstream }: GitStatus,
  aheadOfBase: number | null,
  untracked: { files: readonly string[]; folders: readonly UntrackedFolder[] },
  operation: PausedOperationType | undefined,
): WorkingTreeStatus {
  // Called once per side, so a file that was staged and then edited again gets an entry in both
  // lists.
  const entriesOf = (side: 'indexStatus' | 'workingTreeStatus') =>
    files.flatMap(({ path, originalPath, hasOnlyUntracked, stagedId, [side]: letter }): StatusFileEntry[] => {
      // `?` and `!` mark untracked and ignored files; the untracked ones come from the `untracked`
      // argument instead.
      if (!letter || letter === '?' || letter === '!') return []
      // Drops the unstaged entry only; a staged change of the same path is still listed.
      if (hasOnlyUntracked && side === 'workingTreeStatus') return []
      return [
        {
          path,
          status: fileKinds[letter] ?? 'modified',
          ...((letter === 'R' || letter === 'C') && { oldPath: originalPath }),
          ...(side === 'indexStatus' && stagedId !== undefined && { staged: stagedId }),
        },
      ]
    })
  // Before the first commit git's status gives `(initial)` in place of a hash, which becomes a
  // null `head`. `(detached)` stays in `branch` and also sets `detached`.
  return {
    staged: entriesOf('indexStatus'),
    unstaged: entriesOf('workingTreeStatus'),
    untracked: [...untracked.files],
    untrackedFolders: untracked.folders.map((folder) => ({ ...folder })),
    conflicted: files.flatMap(({ path, conflictStatus }) =>
      conflictStatus ? [toConflictedFile({ path, conflictStatus })] : [],
    ),
    branch,
    head: sha && sha !== '(initial)' ? sha : null,
    detached: branch === '(detached)',
    upstream: upstream?.name ?? null,
    ...(upstream?.missing && { upstreamMissing: true }),
    ahead: upstream?.state.ahead ?? 0,
    behind: upstream?.state.behind ?? 0,
    aheadOfBase,
    ...(operation && { operation }),
  }
}

export function toBranchRecord(branch: _GitBranch, remotes: readonly string[]): BranchRecord {
  const { name, current, remote, upstream, sha, date } = branch
  // The split by the known remotes goes first; the branch's own `nameWithoutRemote` serves only
  // where that finds nothing.
  return {
    name,
    current,
    remote,
    ...(remote && { nameWithoutRemote: splitByRemoteNames(name, remotes)?.name ?? branch.nameWithoutRemote }),
    upstream: upstream?.name ?? null,
    ...(upstream?.remote && { upstreamRemote: upstream.remote, upstreamBranch: upstream.remoteBranch }),
    upstreamMissing: upstream?.missing ?? false,
    ahead: upstream?.state.ahead ?? 0,
    behind: upstream?.state.behind ?? 0,
    lastCommitHash: sha ?? '',
    committedAt: date?.toISOString() ?? '',
  }
}

/** Takes git's decorations as one text, split at blanks (a commit's `tips`), or one by one. @uncalled */
export function parseRefDecorations(tokens: readonly string[] = []): RefDecorations {
  // A comma at a token's end is git's separator too: `main, origin/main` has neither an arrow nor a tag.
  const isOneText =
    tokens.some((token) => token === '->' || token === 'tag:' || token.endsWith(',')) ||
    (tokens.length === 1 && tokens[0]!.includes(','))
  const types = new Map<string, 'tag' | 'unknown'>()
  // `HEAD`, `->`, `main,`, `tag:`, `v1` are joined to `HEAD -> main, tag: v1` and split at the
  // comma, which gives `main` as 'unknown' and `v1` as 'tag'. Tokens that come one by one are not
  // split, so a comma inside a name survives.
  for (const item of isOneText ? tokens.join(' ').split(',') : tokens) {
    const [, tag, name] = /^(?:HEAD -> )?(tag: )?(.*)$/.exec(item.trim()) ?? []
    // A tag wins over another ref of the same name, whichever comes first, and the name is listed
    // once. Empty items are dropped.
    if (name && (tag || !types.has(name))) types.set(name, tag ? 'tag' : 'unknown')
  }
  return { refs: [...types.keys()], refTypes: Array.from(types, ([name, type]) => ({ name, type })) }
}
