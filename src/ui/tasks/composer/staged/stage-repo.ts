import type { RepoConfig } from '#common/tasks/repo-config.ts'
import { createId } from '#ui/session/composer/attachments/composer-attachment.ts'
import { placeMergeAction } from '#ui/tasks/launch/places/place-key.ts'
import { withStrategyValue } from '../repo/strategy-value.ts'
import type { ChangeCause } from '../repo/use-auto-branch-pick.ts'
import type {
  PendingClone,
  RepoStrategyValue,
  StagedFolder,
  StagedResources,
} from '#ui/work/composer/staged-resources.ts'

/** The person decides about places from here on: the composer adds none by itself any more. */
export const takeOver = (staged: StagedResources): StagedResources =>
  staged.autoSeedLocked ? staged : { ...staged, autoSeedLocked: true }

/** A repository that the composer had chosen by itself yields to the place that the person picks, or an item belongs to. */
export function yieldToChoice(staged: StagedResources, repoId?: string): StagedResources {
  const { appliedAutoSeed: seeded, repos, repoPicked } = staged
  const isOwn = !repoPicked && seeded !== null && !staged.autoSeedLocked
  if (!isOwn || seeded.repoIds.includes(repoId ?? '')) return staged
  return { ...staged, repos: repos.filter(({ config }) => !seeded.repoIds.includes(config.repoId)) }
}

const configsOf = ({ repos }: StagedResources) => repos.map(({ config }) => config)

/** With its chip, a place loses the pasted links that wait to change it. */
export function dropChip(staged: StagedResources, chipId: string): StagedResources {
  return {
    ...staged,
    repos: staged.repos.filter(({ id }) => id !== chipId),
    pasteRecords: staged.pasteRecords.filter(({ owns }) => owns?.kind !== 'repo' || owns.chipId !== chipId),
  }
}

/** `provider`: it is the repository of an issue or pull request that was picked. Else the person has picked it. */
export function stageRepo(staged: StagedResources, config: RepoConfig, source?: 'provider'): StagedResources {
  const asked = placeMergeAction(configsOf(staged), config)
  const replaced = asked.kind === 'replace' ? staged.repos[asked.index] : undefined
  const room = replaced ? dropChip(staged, replaced.id) : staged
  const chosen = yieldToChoice(room, config.repoId)
  const adjusted = source === 'provider' ? chosen : { ...takeOver(chosen), repoPicked: true }

  const action = placeMergeAction(configsOf(adjusted), config)
  if (action.kind === 'skip') return adjusted
  if (action.kind === 'replace') {
    const chip = adjusted.repos[action.index]!
    return { ...adjusted, repos: adjusted.repos.with(action.index, { ...chip, config }) }
  }
  return { ...adjusted, repos: [...adjusted.repos, { id: createId(), config }] }
}

export const stageClone = (staged: StagedResources, clone: PendingClone): StagedResources =>
  staged.pendingClones.some(({ cloneUrl }) => cloneUrl === clone.cloneUrl)
    ? staged
    : { ...takeOver(yieldToChoice(staged)), pendingClones: [...staged.pendingClones, clone] }

export const stageFolder = (staged: StagedResources, folder: StagedFolder): StagedResources =>
  staged.folders.some(({ resourceId }) => resourceId === folder.resourceId)
    ? staged
    : { ...takeOver(yieldToChoice(staged)), folders: [...staged.folders, folder] }

/** What the person chooses for a repository is no longer up to a link that was pasted. */
export function changeStagedRepo(
  staged: StagedResources,
  chipId: string,
  value: RepoStrategyValue,
  cause: ChangeCause,
): StagedResources {
  const repos = staged.repos.map((chip) =>
    chip.id === chipId ? { ...chip, config: withStrategyValue(chip.config, value, cause) } : chip,
  )
  if (cause === 'automatic') return { ...staged, repos }
  const pasteRecords = staged.pasteRecords.filter(({ owns }) => owns?.kind !== 'repo' || owns.chipId !== chipId)
  return { ...takeOver(staged), repos, pasteRecords }
}
