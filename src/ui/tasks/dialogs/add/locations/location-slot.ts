import type { RepoConfig } from '#common/tasks/repo-config.ts'
import type { FolderResource, TaskResourceRecord, WorktreeResource } from '#common/tasks/task-resources.ts'
import { repoPlaceKey } from '#ui/tasks/launch/places/place-key.ts'
import type { AddResourceTarget } from '../dialog-input.ts'
import type { LocationItem } from './location-items.ts'
import type { LocationPicks } from './location-picks.ts'

/** How a picked place stands to those that the task has, or that are staged for it. */
export type SlotBinding =
  | { kind: 'folder'; binding: FolderResource }
  | { kind: 'slot'; branch: string | null; binding?: WorktreeResource }
  /** `repo`: the task will work elsewhere in the same repository. */
  | { kind: 'none'; hint?: 'repo' }

interface SlotQuestion {
  item: LocationItem
  config?: RepoConfig | undefined
  resources: readonly TaskResourceRecord[]
  /** The `repoPlaceKey`s of staged places. */
  stagedSlots: ReadonlySet<string>
  stagedRepoIds: ReadonlySet<string>
}

function placeKeysOf({ repo, worktreeId, branch, isMain }: WorktreeResource): string[] {
  return [
    `wt:${repo.id}:${worktreeId}`,
    ...(branch === null ? [] : [`ref:${repo.id}:${branch}`]),
    ...(isMain ? [`main:${repo.id}`] : []),
  ]
}

const branchOf = (config: RepoConfig): string | null => ('branch' in config && config.branch) || null

export function locationSlot({ item, config, resources, stagedSlots, stagedRepoIds }: SlotQuestion): SlotBinding {
  if (item.kind === 'folder') {
    const binding = resources.find(
      // One that was archived, or is on its way out, can be added again.
      (each) => each.kind === 'folder' && each.resourceId === item.resourceId && each.bindingState === 'live',
    )
    return binding?.kind === 'folder' ? { kind: 'folder', binding } : { kind: 'none' }
  }
  if (!config) return { kind: 'none' }
  const worktrees = resources.flatMap((each) => (each.kind === 'worktree' && each.goneAt === null ? each : []))
  const findBinding = (key: string) => worktrees.find((worktree) => placeKeysOf(worktree).includes(key))
  const slotOf = (binding: WorktreeResource | undefined, branch: string | null): SlotBinding => ({
    kind: 'slot',
    branch,
    ...(binding && { binding }),
  })

  if (config.strategy === 'branch-in-place' && config.branch) {
    const key = `ref:${config.repoId}:${config.branch}`
    const binding = findBinding(key)
    if (binding || stagedSlots.has(key)) return slotOf(binding, config.branch)
  }
  const key = repoPlaceKey(config)
  if (key !== undefined) {
    const binding = findBinding(key)
    if (binding || stagedSlots.has(key)) {
      return slotOf(binding, binding?.branch ?? (key.startsWith('main:') ? null : branchOf(config)))
    }
  }
  return stagedRepoIds.has(config.repoId) ? { kind: 'none', hint: 'repo' } : { kind: 'none' }
}

const noStaged = { stagedSlots: new Set<string>(), stagedRepoIds: new Set<string>() }

/** Whether the task, or the composer, lacks a picked place. */
export function isNewPlace(
  target: AddResourceTarget,
  resources: readonly TaskResourceRecord[],
  item: LocationItem,
  config?: RepoConfig,
): boolean {
  const { stagedSlots, stagedRepoIds } = target.mode === 'collect' ? target.collect : noStaged
  return locationSlot({ item, config, resources, stagedSlots, stagedRepoIds }).kind === 'none'
}

/** How many places the picks add. One that the task has already, such as a worktree whose path was typed, is none. */
export const countNewPlaces = (
  target: AddResourceTarget,
  resources: readonly TaskResourceRecord[],
  { picked, clones }: LocationPicks,
): number =>
  clones.length +
  picked.flatMap(({ item, configs }) =>
    (item.kind === 'folder' ? [undefined] : configs).filter((config) => isNewPlace(target, resources, item, config)),
  ).length
