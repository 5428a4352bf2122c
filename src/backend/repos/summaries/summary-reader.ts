import { isDeepStrictEqual } from 'node:util'
import { isCancellation } from '#common/async/cancellation.ts'
import type { AheadOfBaseResult } from '#common/git/bases.ts'
import type { SummaryUpstream, WorktreeSummary } from '#common/git/worktree-summary.ts'
import { readFileStamp } from '#backend/git/providers/refs/commit-answers.ts'
import type { CliGitProvider } from '#backend/git/providers/cli-git-provider.ts'
import { NoRepositoryError } from '#backend/git/process/errors.ts'
import { getRef, summarizeRefList, type RefList } from '#backend/git/providers/refs/ref-list.ts'
import { splitByRemoteNames, type GitBranchUpstream } from '#backend/git/records/branch.ts'

/**
 * What a read must do beyond its probe. The probe (`verify`) costs no process while the git cache holds: it takes the
 * branch and its counts, and finds out by itself whether the index, the head or anything that the base depends on moved.
 */
export type SummaryField = 'verify' | 'dirty' | 'base'

interface DirtyRead {
  dirty: boolean
  dirtyUntrackedOnly: boolean
  dirtyReadAt: number
  indexStamp: string | undefined
}

interface BaseRead {
  answer: AheadOfBaseResult
  /** Everything but refs that the answer depends on, the head included. */
  key: string
  /** The refs as they were before it was measured. */
  refs: RefList
}

/** A summary, with what the next read needs in order to skip work. */
export interface SummaryRead extends DirtyRead {
  summary: WorktreeSummary
  base: BaseRead | undefined
  baseRetry: { error: unknown; attempts: number; dueAt: number } | undefined
}

const firstBaseRetryMs = 2000
const lastBaseRetryMs = 5 * 60_000

/** A summary that equals the previous one is the previous object. A failure to read the base makes it stale. */
export async function readSummary(
  provider: CliGitProvider,
  repoPath: string,
  previous: SummaryRead | undefined,
  fields: ReadonlySet<SummaryField>,
  signal: AbortSignal,
): Promise<SummaryRead> {
  const [record, indexStamp] = await Promise.all([
    provider.branches.getBranch(repoPath, undefined, {}, signal),
    provider.config.getGitDir(repoPath).then(({ uri }) => readFileStamp(`${uri}/index`)),
  ])
  if (!record) throw new NoRepositoryError(repoPath)
  const { sha } = record
  const detached = record.detached || record.rebasing
  const branch = detached ? undefined : record.name
  const upstream = detached ? undefined : record.upstream
  const isSameHead = previous !== undefined && previous.summary.sha === sha && previous.summary.branch === branch

  async function readDirty(): Promise<DirtyRead> {
    if (isSameHead && !fields.has('dirty') && indexStamp && indexStamp === previous.indexStamp) return previous
    const dirtyReadAt = Date.now()
    const { files } = await provider.status.readStatus(repoPath, { branch: false, priority: 'background' }, signal)
    const dirty = files.length > 0
    return { dirty, dirtyUntrackedOnly: dirty && files.every(({ status }) => status === '?'), dirtyReadAt, indexStamp }
  }

  async function readBaseOrRetry(): Promise<Pick<SummaryRead, 'base' | 'baseRetry'>> {
    const retry = isSameHead && !fields.has('base') ? previous.baseRetry : undefined
    if (retry && retry.dueAt > Date.now()) return { base: previous?.base, baseRetry: retry }
    try {
      const known = fields.has('base') || retry ? undefined : previous?.base
      return { base: await readBase(provider, repoPath, { branch, sha }, known, signal), baseRetry: undefined }
    } catch (error) {
      if (isCancellation(error)) throw error
      const attempts = (retry?.attempts ?? 0) + 1
      const dueAt = Date.now() + Math.min(firstBaseRetryMs * 2 ** (attempts - 1), lastBaseRetryMs)
      // Another branch's base would be wrong, not just old.
      return {
        base: previous?.summary.branch === branch ? previous?.base : undefined,
        baseRetry: { error, attempts, dueAt },
      }
    }
  }

  const [dirtyRead, baseRead, remotes] = await Promise.all([
    readDirty(),
    readBaseOrRetry(),
    provider.remotes.getRemoteNames(repoPath, signal),
  ])
  const summary: WorktreeSummary = {
    repoPath,
    branch,
    detached,
    sha,
    ahead: upstream?.state.ahead ?? 0,
    behind: upstream?.state.behind ?? 0,
    dirty: dirtyRead.dirty,
    stale: baseRead.baseRetry !== undefined,
    baseDependsOn: baseRead.base?.answer.dependsOn ?? [],
    upstream: upstream && toSummaryUpstream(upstream, remotes),
    base: baseRead.base?.answer.base,
  }
  return {
    ...dirtyRead,
    ...baseRead,
    summary: previous && isDeepStrictEqual(previous.summary, summary) ? previous.summary : summary,
  }
}

async function readBase(
  { branches, refs: refReads, config }: CliGitProvider,
  repoPath: string,
  { branch, sha }: Pick<WorktreeSummary, 'branch' | 'sha'>,
  known: BaseRead | undefined,
  signal: AbortSignal,
): Promise<BaseRead> {
  const [refs, listing, { values }] = await Promise.all([
    refReads.getRefs(repoPath, signal),
    branches.getAheadOfBaseConfigListing(repoPath, signal),
    config.getQmConfigMap(repoPath),
  ])
  const mergeTargets = [...values].filter(([name]) => name.startsWith(`branch.${branch}.qm-merge-`))
  const key = JSON.stringify([branch, sha, listing, mergeTargets, summarizeRefList(refs).replaced])

  if (known?.key === key && !known.answer.unpinned) {
    // A remote's HEAD counts by the branch that it names, which is a dependency of its own.
    const valueIn = (list: RefList, ref: string) => getRef(list, ref)?.symref || getRef(list, ref)?.objectname
    const moved = new Set(known.answer.dependsOn.filter((ref) => valueIn(known.refs, ref) !== valueIn(refs, ref)))
    const kept =
      moved.size === 0
        ? known.answer
        : branch && (await branches.getAheadOfBaseAfterMove(repoPath, branch, known.answer, moved, signal))
    if (kept) return { answer: kept, key, refs }
  }
  return { answer: await branches.getAheadOfBase(repoPath, branch, { priority: 'background' }, signal), key, refs }
}

function toSummaryUpstream(
  { name, missing, local, remote, remoteBranch }: GitBranchUpstream,
  remotes: string[],
): SummaryUpstream {
  if (remote && remoteBranch) return { name, missing, remote, branch: remoteBranch }
  const split = local ? undefined : splitByRemoteNames(name, remote ? [remote] : remotes)
  return split?.name ? { name, missing, remote: split.remote, branch: split.name } : { name, missing }
}
