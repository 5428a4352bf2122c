/*
 * Narrows the staged repositories and folders of a new task to those whose record says they are
 * not trusted. Both loops fill one map keyed by id, repositories first, and both returned lists
 * are read from it, so a location and its name share an index.
 */
import type { UntrustedPlace } from '#common/git/error-codes.ts'
import type { FsResourceRecord, RepoRecord } from '#common/repositories/catalog.ts'
import type { StagedFolder } from '#ui/work/composer/staged-resources.ts'

export interface UntrustedStagedLocations {
  locations: UntrustedPlace[]
  /** In the same order. */
  names: string[]
}

interface StagedPlaces {
  repoIds: readonly string[]
  folders: readonly Pick<StagedFolder, 'resourceId' | 'name'>[]
  repos: readonly Pick<RepoRecord, 'id' | 'name' | 'trusted'>[]
  resources: readonly Pick<FsResourceRecord, 'id' | 'trusted'>[]
  displayNames: ReadonlyMap<string, string>
}

/** The places of a new task that the person has not trusted. What nobody knows is left to the back end. */
export function untrustedStagedLocations(places: StagedPlaces): UntrustedStagedLocations {
  const { displayNames, folders, repoIds, repos, resources } = places
  const found = new Map<string, { kind: UntrustedPlace['kind']; name: string }>()
  for (const id of new Set(repoIds)) {
    const repo = repos.find((each) => each.id === id)
    // An id without a record gives undefined here, not false, and is passed over.
    if (repo?.trusted === false) found.set(id, { kind: 'repo', name: displayNames.get(id) ?? repo.name })
  }
  for (const { resourceId, name } of folders) {
    const isUntrusted = resources.some(({ id, trusted }) => id === resourceId && !trusted)
    // An id that is also staged as a repository is settled by the loop above, even when that
    // repository is trusted.
    if (isUntrusted && !repoIds.includes(resourceId) && !found.has(resourceId)) {
      found.set(resourceId, { kind: 'folder', name })
    }
  }
  return {
    locations: [...found].map(([id, { kind }]) => ({ kind, id })),
    names: [...found.values()].map(({ name }) => name),
  }
}
