import type { GitChangeScope } from '#common/git/change-scopes.ts'
import type { WorktreeSummary } from '#common/git/worktree-summary.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { parseSymbolicRef } from '#backend/git/process/head-state.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'

export interface WorktreeRefs {
  /** Null when detached. */
  branch: string | null
  /** The refs whose changes concern a linked worktree. */
  relevantRefs: string[] | undefined
}

/** What a checkout was when it was last watched, or is now. A member that could not be read is absent. */
export interface CheckoutState {
  headFile: string | undefined
  branch: string | null | undefined
  /** Commits by full ref name. */
  refTips: ReadonlyMap<string, string> | undefined
}

/** An upstream may be a local branch too. A branch without one may have been pushed all the same. */
function refsOfBranch(name: string | null | undefined, upstream: string | undefined): string[] {
  const own = name ? [`refs/heads/${name}`] : []
  if (upstream) return [...own, `refs/remotes/${upstream}`, `refs/heads/${upstream}`]
  return name ? [...own, `refs/remotes/origin/${name}`] : []
}

export async function readWorktreeRefs(
  repo: RepositoryHandle,
  { linked, base }: { linked: boolean; base: boolean },
  logger: ScopedLogger,
): Promise<WorktreeRefs> {
  const { path } = repo
  const current = await repo.branches.getBranch()
  const branch = current && !current.detached ? current.name : null
  if (!linked) return { branch, relevantRefs: undefined }

  const remoteDefault = await repo.branches
    .getDefaultBranchName('origin', { local: true })
    .catch((err: unknown) => logger.debug('default branch read', { path, err }))
  const defaultBranch = remoteDefault?.replace(/^origin\//, '')
  const defaults = defaultBranch
    ? [`refs/remotes/origin/${defaultBranch}`, 'refs/remotes/origin/HEAD', `refs/heads/${defaultBranch}`]
    : ['refs/heads/main', 'refs/heads/master']
  const measured =
    branch && base
      ? await repo.branches
          .getAheadOfBase(branch, { priority: 'background' })
          .catch((err: unknown) => logger.debug('ahead-of-base read', { path, branch, err }))
      : undefined
  const own = refsOfBranch(branch, current?.upstream?.name)
  return { branch, relevantRefs: [...new Set([...own, ...defaults, ...(measured?.dependsOn ?? [])])] }
}

/** A stale summary may lack refs that still count. */
export function relevantRefsOf(summary: WorktreeSummary, known: string[] | undefined): string[] | undefined {
  if (summary.stale && !known) return undefined
  const own = refsOfBranch(summary.branch, summary.upstream?.name)
  return [...new Set([...summary.baseDependsOn, ...(summary.stale ? known! : []), ...own])]
}

export const readRefTips = async (repo: RepositoryHandle): Promise<Map<string, string>> =>
  new Map((await repo.refs.getRefTips()).map(({ fullName, sha }) => [fullName, sha]))

/** What pages must read again of a checkout that nobody watched between the two states. */
export function scopesChangedBetween(
  before: CheckoutState,
  now: CheckoutState,
  relevantRefs: readonly string[] | undefined,
): GitChangeScope[] {
  const differ = (a: unknown, b: unknown) => a !== undefined && b !== undefined && a !== b
  if (differ(before.headFile?.trim(), now.headFile?.trim()) || differ(before.branch, now.branch)) return ['all']
  const [old, tips] = [before.refTips, now.refTips]
  if (!old || !tips) return ['all']
  const changed = new Set([...old.keys(), ...tips.keys()].filter((ref) => old.get(ref) !== tips.get(ref)))
  if (changed.size === 0) return []
  if (changed.has(parseSymbolicRef(now.headFile ?? '') ?? `refs/heads/${now.branch}`)) return ['all']
  return !relevantRefs?.length || relevantRefs.some((ref) => changed.has(ref)) ? ['refs'] : ['shared-refs']
}
