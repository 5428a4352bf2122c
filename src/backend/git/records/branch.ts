import { getBranchId, headsPrefix, isDetachedHeadName, remotesPrefix, shortRefName } from './ref-names.ts'
import type { RefRecord } from './ref-record.ts'
import type { GitTrackingState } from './status.ts'
import { branchFields } from './qm-keys.ts'

export interface GitBranchUpstream {
  /** The short name of the tracked branch. */
  name: string
  /** The tracked branch is gone. */
  missing: boolean
  state: GitTrackingState
  /** A local branch is tracked. */
  local?: boolean
  remote?: string
  /** The branch's name on the remote. */
  remoteBranch?: string
}

/** Times are ISO texts. */
export interface GitBranchMetadata {
  lastAccessedAt?: string
  lastModifiedAt?: string
  agentLastActivityAt?: string
  disposition?: 'starred' | 'archived'
}

export interface GitBranchWorktree {
  path: string
  isDefault: boolean
}

export interface GitBranchInit {
  repoPath: string
  /** The full ref. For a detached HEAD, `refs/heads/` and its stand-in name. */
  refName: string
  current?: boolean
  rebasing?: boolean
  date?: Date
  sha?: string
  upstream?: GitBranchUpstream
  worktree?: GitBranchWorktree
  metadata?: GitBranchMetadata
}

/** A branch as one worktree sees it. */
export class _GitBranch {
  readonly refType = 'branch'
  readonly id: string
  readonly repoPath: string
  readonly refName: string
  /** `feature/x`, or `origin/feature/x` for a remote branch. */
  readonly name: string
  readonly remote: boolean
  readonly current: boolean
  readonly detached: boolean
  readonly rebasing: boolean
  /** When the tip was committed. */
  readonly date: Date | undefined
  readonly sha: string | undefined
  readonly upstream: GitBranchUpstream | undefined
  /** Where the branch is checked out. */
  readonly worktree: GitBranchWorktree | undefined
  readonly metadata: GitBranchMetadata | undefined

  constructor(init: GitBranchInit) {
    this.repoPath = init.repoPath
    this.refName = init.refName
    this.name = shortRefName(init.refName)
    this.remote = init.refName.startsWith(remotesPrefix)
    this.id = getBranchId(init.repoPath, this.remote, this.name)
    this.current = init.current ?? false
    this.detached = this.current && isDetachedHeadName(this.name)
    this.rebasing = init.rebasing ?? false
    this.date = init.date
    this.sha = init.sha
    this.upstream = init.upstream
    this.worktree = init.worktree
    this.metadata = init.metadata
  }

  /** What to hand to git for this branch. */
  get ref(): string {
    return this.detached ? (this.sha ?? 'HEAD') : this.name
  }

  get nameWithoutRemote(): string {
    return splitBranchRemote(this).name
  }

  get remoteName(): string | undefined {
    return splitBranchRemote(this).remote
  }

  with(changes: Partial<GitBranchInit>): _GitBranch {
    const { repoPath, refName, current, rebasing, date, sha, upstream, worktree, metadata } = this
    return new _GitBranch({ repoPath, refName, current, rebasing, date, sha, upstream, worktree, metadata, ...changes })
  }
}

/** Takes the first slash for the end of a remote's name; `branchRemoteNames` also knows remotes that hold one. */
export function splitBranchRemote({ name, remote, upstream }: Pick<_GitBranch, 'name' | 'remote' | 'upstream'>): {
  name: string
  remote?: string
} {
  if (remote) {
    const slash = name.indexOf('/')
    return slash < 0 ? { name } : { name: name.slice(slash + 1), remote: name.slice(0, slash) }
  }
  if (!upstream || upstream.local) return { name }
  const slash = upstream.name.indexOf('/')
  return { name, remote: upstream.remote ?? (slash < 0 ? undefined : upstream.name.slice(0, slash)) }
}

/** `my/fork/feature` by the longest of the remotes that begins it. */
export function splitByRemoteNames(
  name: string,
  remotes: readonly string[],
): { name: string; remote: string } | undefined {
  const [remote] = remotes.filter((remote) => name.startsWith(`${remote}/`)).sort((a, b) => b.length - a.length)
  return remote === undefined ? undefined : { name: name.slice(remote.length + 1), remote }
}

/** From the fields of git's ref listing; `track` reads `[ahead 1, behind 2]` or `[gone]`. */
export function parseBranchUpstream(
  { upstream: ref, upstreamRemote: remote, upstreamMerge: mergeRef }: RefRecord,
  track = '',
): GitBranchUpstream | undefined {
  if (!ref) return undefined
  const upstream = { name: shortRefName(ref), ...parseTrackText(track) }
  if (remote ? remote === '.' : ref.startsWith(headsPrefix)) return { ...upstream, local: true }
  return remote ? { ...upstream, remote, remoteBranch: mergeRef.replace(/^refs\/heads\//, '') } : upstream
}

export function parseTrackText(track: string): { missing: boolean; state: GitTrackingState } {
  const count = (pattern: RegExp) => Number(pattern.exec(track)?.[1] ?? 0)
  return { missing: /\bgone\b/.test(track), state: { ahead: count(/ahead (\d+)/), behind: count(/behind (\d+)/) } }
}

const activityFields = {
  [branchFields.lastAccessed]: 'lastAccessedAt',
  [branchFields.lastModified]: 'lastModifiedAt',
  [branchFields.agentLastActivity]: 'agentLastActivityAt',
} as const
export type BranchActivityKey = keyof typeof activityFields
export type BranchMetadataKey = BranchActivityKey | typeof branchFields.disposition

export const isBranchMetadataKey = (key: string): key is BranchMetadataKey =>
  key === branchFields.disposition || Object.hasOwn(activityFields, key)

/** Changes `metadata` in place; an absent value removes the field. */
export function applyBranchMetadataKey(metadata: GitBranchMetadata, key: string, value: string | undefined): void {
  if (!isBranchMetadataKey(key)) return
  if (key !== branchFields.disposition) {
    if (value === undefined) delete metadata[activityFields[key]]
    else metadata[activityFields[key]] = value
  } else if (value === 'starred' || value === 'archived') metadata.disposition = value
  else delete metadata.disposition
}
