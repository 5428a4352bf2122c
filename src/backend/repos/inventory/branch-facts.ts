import { goOnWithout } from '#backend/git/providers/failed-reads.ts'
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

/** Raises git's failure. Where only the merged branches can't be told, none counts as merged. */
export async function readBranchFacts(
  repo: RepositoryHandle,
  base: InventoryBase | undefined,
  { remotes }: { remotes: boolean },
): Promise<BranchFacts> {
  const branches = (await repo.branches.getBranches({ sort: false })).values.filter(({ detached }) => !detached)
  const baseTip = branches.find(({ refName }) => refName === base?.ref)?.sha
  const ancestors =
    base && baseTip
      ? await repo.branches.getMergedBranches(base.ref, { remotes }).catch(goOnWithout('the merged branches'))
      : undefined
  const merged = branches.filter(({ refName, sha }) => sha !== baseTip && ancestors?.has(refName))
  return { branches, baseTip, mergedBranches: new Set(merged.map(({ refName }) => refName)) }
}
