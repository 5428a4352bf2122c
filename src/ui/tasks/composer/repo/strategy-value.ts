import { workingCopyModes } from '#contract/settings/choices.ts'
import { settings } from '#contract/settings/values.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import { launchStrategyFromParams } from '#ui/foundation/links/launch-strategy.ts'
import {
  findSettingText,
  parseSettingText,
  useChoiceSetting,
  type StoredSetting,
} from '#ui/foundation/settings/app-settings.ts'
import type { RepoStrategyValue } from '#ui/work/composer/staged-resources.ts'

export type WorkingCopyMode = (typeof workingCopyModes)[number]

const { key } = settings['tasks.working-copy']

/** Where new tasks work while nobody has chosen anything else for them. */
export const useWorkingCopyMode = () => useChoiceSetting(key, workingCopyModes, 'worktree')

export function workingCopyModeOf(stored: readonly StoredSetting[]): WorkingCopyMode {
  const value = parseSettingText(key, findSettingText(stored, key))
  return workingCopyModes.find((mode) => mode === value) ?? 'worktree'
}

const newBranch: RepoStrategyValue = { strategy: 'new-branch', branch: null, worktree: true, branchName: '' }
const defaultValues: Record<WorkingCopyMode, RepoStrategyValue> = {
  worktree: newBranch,
  'new-branch': { ...newBranch, worktree: false },
  'current-branch': { strategy: 'main', branch: null, worktree: false, branchName: '' },
}

export const defaultStrategyValue = (mode: WorkingCopyMode): RepoStrategyValue => defaultValues[mode]

/** How a choice shows what a place was made from. Places that no choice makes show the default one. */
export function repoConfigToStrategyValue(config: RepoConfig, defaultValue: RepoStrategyValue): RepoStrategyValue {
  switch (config.strategy) {
    case 'main':
      return { strategy: 'main', branch: null, worktree: false, branchName: '' }
    case 'direct':
      return { ...defaultValue, worktree: false }
    case 'pr-branch': {
      const { branch, headRepo, baseBranch } = config
      const { owner = '', cloneHttps, cloneSsh } = headRepo ?? {}
      const addresses = { ...(cloneHttps && { cloneHttps }), ...(cloneSsh && { cloneSsh }) }
      return {
        strategy: 'pr-branch',
        branch,
        worktree: true,
        branchName: '',
        ...(headRepo && { headRepo: { owner, ...addresses } }),
        ...(baseBranch && { baseBranch }),
      }
    }
    case 'branch':
    case 'branch-in-place':
      return {
        strategy: 'branch',
        branch: config.branch || null,
        worktree: config.strategy === 'branch',
        branchName: '',
      }
    case 'new-branch':
    case 'new-branch-in-place': {
      const { strategy, baseBranch, baseRefOverride, branchName = '', forkedFrom } = config
      const upstreamRemote = strategy === 'new-branch' ? config.upstreamRemote : undefined
      return {
        strategy: 'new-branch',
        branch: baseBranch || null,
        worktree: strategy === 'new-branch',
        branchName,
        ...(baseBranch && baseRefOverride && { baseRefOverride }),
        ...(forkedFrom && { forkedFrom }),
        ...(upstreamRemote && { upstreamRemote }),
      }
    }
    case 'existing-worktree':
    case 'replace-worktree':
      return defaultValue
  }
}

/** A worktree that was chosen as it stands. No branch can be picked for it, and nothing about it changes by itself. */
export const isPinnedPlace = ({ strategy }: RepoConfig): boolean =>
  strategy === 'existing-worktree' || strategy === 'replace-worktree'

/**
 * The place after another choice. One that the person makes is about the repository and no longer about the pull request
 * that the place came from; what is adjusted by itself still is.
 */
export function withStrategyValue(
  config: RepoConfig,
  value: RepoStrategyValue,
  cause: 'person' | 'automatic',
): RepoConfig {
  const { repoId, repoPath, prUrl, prProviderId, prSnapshot } = config
  const next = launchStrategyFromParams(repoId, repoPath, value)
  if (cause === 'person') return next
  if (isPinnedPlace(config)) return config
  return {
    ...next,
    ...(prUrl && { prUrl }),
    ...(prProviderId && { prProviderId }),
    ...(prSnapshot && { prSnapshot }),
  }
}
