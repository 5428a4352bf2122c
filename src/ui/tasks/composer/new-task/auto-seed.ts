import { useEffect, useEffectEvent } from 'react'
import { workingCopyModes } from '#contract/settings/choices.ts'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { launchStrategyFromParams } from '#ui/foundation/links/launch-strategy.ts'
import { createStoredValue } from '#ui/foundation/stored-value.ts'
import { createId } from '#ui/session/composer/attachments/composer-attachment.ts'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { useTasks } from '#ui/work/tasks/tasks.ts'
import { defaultStrategyValue, useWorkingCopyMode, type WorkingCopyMode } from '../repo/strategy-value.ts'
import { sameDraftValue } from '../staged/new-task-draft.ts'
import type { StagedResources } from '#ui/work/composer/staged-resources.ts'
import type { TaskComposition } from './composition.ts'

const parseIds = (stored: unknown): readonly string[] | null =>
  Array.isArray(stored) && stored.every((id) => typeof id === 'string') ? stored : null

/** The repositories of the task that was started last from this browser. */
const lastRepositories = createStoredValue('newTaskRepositories', parseIds)
export const rememberRepositories = (repoIds: readonly string[]): void =>
  lastRepositories.update(() => [...new Set(repoIds)])

const noHistory: readonly string[] = []

/** What was chosen here before, and what the newest task of all shows. */
export function useMemoryAndHistory(enabled = true) {
  const { data: tasks, isPending } = useTasks({ enabled })
  if (!enabled) return { memory: undefined, historical: noHistory, settled: true }
  const newest = tasks?.reduce((one, other) => (other.createdAt > one.createdAt ? other : one), tasks[0]!)
  return {
    memory: lastRepositories.read() ?? undefined,
    historical: [...new Set((newest?.worktreeEntries ?? []).map(({ repoId }) => repoId))],
    settled: !isPending,
  }
}

/** Nothing is there that says where the task belongs. */
const asksForPlace = (staged: StagedResources): boolean => {
  const { appliedAutoSeed, autoSeedLocked, folders, links, pendingClones, repos, sourceSession } = staged
  const lists = [folders, links, pendingClones, repos]
  return !autoSeedLocked && appliedAutoSeed === null && !sourceSession && lists.every(({ length }) => length === 0)
}

const placeIn = (repoId: string, repoPath: string, mode: WorkingCopyMode) =>
  launchStrategyFromParams(repoId, repoPath, defaultStrategyValue(mode))

/** What the composer has chosen by itself works where new tasks do now, and not where they did when it was chosen. */
function followMode(staged: StagedResources, mode: WorkingCopyMode): StagedResources {
  if (staged.appliedAutoSeed === null || staged.autoSeedLocked) return staged
  const repos = staged.repos.map((chip) => {
    const { repoId, repoPath } = chip.config
    const isDefault = workingCopyModes.some((each) => sameDraftValue(chip.config, placeIn(repoId, repoPath, each)))
    return isDefault ? { ...chip, config: placeIn(repoId, repoPath, mode) } : chip
  })
  return { ...staged, repos }
}

/**
 * Begins a new task in the repository where the person works anyway. It yields to whatever they choose. True once the task
 * has its place: one that started before would work outside of the repository.
 */
export function useAutoSeed({ change }: TaskComposition, staged: StagedResources | undefined): boolean {
  const isWanted = staged !== undefined && asksForPlace(staged)
  const { data: repos = [], isPending } = useRepositoryList()
  const { memory, historical, settled } = useMemoryAndHistory(isWanted)
  const [mode] = useWorkingCopyMode()
  const isReady = isWanted && settled && !isPending
  const known = (ids: readonly string[] = []) => ids.flatMap((id) => repos.find((repo) => repo.id === id) ?? [])
  const chosen = isReady
    ? [known(memory), known(historical), repos.length === 1 ? repos : []].find(({ length }) => length > 0)
    : undefined
  const seed = useEffectEvent(() => {
    if (chosen) change((content) => ({ ...content, staged: seedWith(content.staged, chosen) }))
  })
  function seedWith(before: StagedResources, chosen: readonly RepoRecord[]): StagedResources {
    const repoIds = chosen.map(({ id }) => id)
    const chips = chosen.map(({ id, path }) => ({
      id: createId(),
      config: placeIn(id, path, mode),
    }))
    return { ...before, repos: chips, repoBaseline: repoIds, appliedAutoSeed: { repoIds } }
  }
  const follow = useEffectEvent(() => {
    change((content) => ({ ...content, staged: followMode(content.staged, mode) }))
  })
  // Not whenever a place differs: windows that know different modes would correct each other for ever.
  useEffect(() => follow(), [mode])
  const isChosen = chosen !== undefined
  useEffect(() => {
    if (isChosen) seed()
  }, [isChosen])
  return !isWanted || (isReady && !isChosen)
}
