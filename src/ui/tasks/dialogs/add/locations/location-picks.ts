import type { AddedLocation, RepoRecord } from '#common/repositories/catalog.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import type { PendingClone } from '#ui/work/composer/staged-resources.ts'
import { withoutRepeatedPlaces } from '#ui/tasks/launch/places/place-key.ts'
import { folderItem, repoItem, type LocationItem } from './location-items.ts'

/** A place that was picked, and not saved yet. A repository can be worked in at several branches. */
export interface LocationPick {
  item: LocationItem
  /** None for a folder. */
  configs: readonly RepoConfig[]
}

export interface LocationPicks {
  /** In the order in which they were picked. */
  picked: readonly LocationPick[]
  /** Repositories that are cloned when the composer's task starts. */
  clones: readonly PendingClone[]
  /** The ids of the task's resources that are to go. */
  removed: ReadonlySet<string>
}

export const noPicks: LocationPicks = { picked: [], clones: [], removed: new Set() }

const withPicked = (picks: LocationPicks, picked: readonly LocationPick[]): LocationPicks => ({ ...picks, picked })

export function togglePick(picks: LocationPicks, item: LocationItem, config: RepoConfig | undefined): LocationPicks {
  const others = picks.picked.filter((pick) => pick.item.key !== item.key)
  const isPicked = others.length < picks.picked.length
  return withPicked(picks, isPicked ? others : [...others, { item, configs: config ? [config] : [] }])
}

/** Picks one more place in a repository, or the repository itself. */
export function addConfig(picks: LocationPicks, item: LocationItem, config: RepoConfig): LocationPicks {
  if (!picks.picked.some((pick) => pick.item.key === item.key)) return togglePick(picks, item, config)
  return withPicked(
    picks,
    picks.picked.map((pick) =>
      pick.item.key === item.key ? { ...pick, configs: withoutRepeatedPlaces([...pick.configs, config]) } : pick,
    ),
  )
}

/** Nothing takes the place away, and with its last one the repository. */
export function replaceConfig(
  picks: LocationPicks,
  key: string,
  index: number,
  config: RepoConfig | undefined,
): LocationPicks {
  return withPicked(
    picks,
    picks.picked.flatMap((pick) => {
      if (pick.item.key !== key) return pick
      const configs = pick.configs.flatMap((each, at) => (at === index ? (config ?? []) : each))
      return configs.length > 0 ? { ...pick, configs } : []
    }),
  )
}

/** Once for each address. */
export const addClone = (picks: LocationPicks, clone: PendingClone): LocationPicks => ({
  ...picks,
  clones: [...withoutClone(picks, clone.cloneUrl).clones, clone],
})

export const withoutClone = (picks: LocationPicks, cloneUrl: string): LocationPicks => ({
  ...picks,
  clones: picks.clones.filter((clone) => clone.cloneUrl !== cloneUrl),
})

export const setRemoved = (picks: LocationPicks, id: string, isRemoved: boolean): LocationPicks => ({
  ...picks,
  removed: isRemoved ? picks.removed.union(new Set([id])) : picks.removed.difference(new Set([id])),
})

/** The place that the back end found at a path. */
export function itemOfAdded(
  added: Extract<AddedLocation, { kind: 'repo' | 'folder' }>,
  nameOf: (repo: RepoRecord) => string,
): { item: LocationItem; config?: RepoConfig } {
  if (added.kind === 'folder') return { item: folderItem(added.resource) }
  const { repo, worktree } = added
  const item = repoItem(repo, nameOf(repo))
  if (!worktree || worktree.isMainWorktree) return { item }
  return {
    item,
    config: { repoId: repo.id, repoPath: repo.path, strategy: 'existing-worktree', worktreeId: worktree.id },
  }
}
