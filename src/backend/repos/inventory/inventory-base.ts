import { splitByRemoteNames } from '#backend/git/records/branch.ts'
import { headsPrefix, remotesPrefix } from '#backend/git/records/ref-names.ts'
import { getDefaultBranch } from '../facade/default-branch.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { InventoryParts } from './parts.ts'

/** What all branches of a repository are measured against. */
export interface InventoryBase {
  /** `origin/main`, or `main` where no remote has a default branch. */
  name: string
  ref: string
  nameWithoutRemote: string
}

export async function findInventoryBase(
  { lib, logger }: Pick<InventoryParts, 'lib' | 'logger'>,
  repo: RepositoryHandle,
): Promise<InventoryBase | undefined> {
  const read = (preserveRemote: boolean) => getDefaultBranch(lib, repo, logger, { preserveRemote })
  const name = (await read(true)) ?? (await read(false))
  if (!name) return undefined
  // Also with its remote kept, the default branch of a repository that has none is a local one.
  const split = splitByRemoteNames(name, await repo.remotes.getRemoteNames())
  return split
    ? { name, ref: remotesPrefix + name, nameWithoutRemote: split.name }
    : { name, ref: headsPrefix + name, nameWithoutRemote: name }
}
