import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { isPassThroughError } from '#backend/git/process/errors.ts'
import type { _GitBranch } from '#backend/git/records/branch.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { InventoryBase } from './inventory-base.ts'

export interface BranchFacts {
  /** Each knows its date, its upstream and its recorded activity. */
  branches: _GitBranch[]
  baseTip: string | undefined
  /** Full refs, since a local branch may be named like a remote one. None of them is at the base's own commit. */
  mergedBranches: Set<string>
}

/** What git can't tell stays empty. */
export async function readBranchFacts(
  logger: ScopedLogger,
  repo: RepositoryHandle,
  base: InventoryBase | undefined,
  { remotes }: { remotes: boolean },
): Promise<BranchFacts> {
  const warnOf = (probe: string) => (err: unknown) => {
    if (isPassThroughError(err)) throw err
    logger.warn('repo branch facts read failed', { repoPath: repo.path, probe, err })
    return undefined
  }
  const listed = await repo.branches.getBranches({ sort: false }).catch(warnOf('getBranches'))
  const branches = listed?.values.filter(({ detached }) => !detached) ?? []
  const baseTip = branches.find(({ refName }) => refName === base?.ref)?.sha
  const ancestors =
    base && baseTip
      ? await repo.branches.getMergedBranches(base.ref, { remotes }).catch(warnOf('getMergedBranches'))
      : undefined
  const merged = branches.filter(({ refName, sha }) => sha !== baseTip && ancestors?.has(refName))
  return { branches, baseTip, mergedBranches: new Set(merged.map(({ refName }) => refName)) }
}
