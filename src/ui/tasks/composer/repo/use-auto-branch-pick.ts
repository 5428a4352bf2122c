import { useEffect, useEffectEvent } from 'react'
import type { RepoStrategyValue } from '#ui/work/composer/staged-resources.ts'
import {
  listPickableBranches,
  useBranchList,
  useDefaultBranch,
  type PickableBranch,
} from '#ui/work/git/branch-reads.ts'

/** `automatic`: the choice was adjusted, and nobody has made another one. */
export type ChangeCause = 'person' | 'automatic'
export type ChangeStrategyValue = (value: RepoStrategyValue, cause: ChangeCause) => void

interface AutoBranchPick {
  repoPath: string
  value: RepoStrategyValue
  onChange: ChangeStrategyValue
  enabled?: boolean
  preferredBranch?: string | undefined
}

/** Chooses a branch where one is needed and none was chosen. */
export function useAutoBranchPick({ repoPath, value, onChange, enabled = true, preferredBranch }: AutoBranchPick) {
  const isActive = enabled && value.branch === null && value.strategy !== 'main'
  const { data: branches = [] } = useBranchList(repoPath, isActive)
  const { data: defaultBranch } = useDefaultBranch(repoPath, isActive)
  // Undefined until it is known, and where it can't be read: then the person chooses.
  const picked =
    isActive && defaultBranch !== undefined
      ? pickBranch(listPickableBranches(branches), preferredBranch, defaultBranch)
      : undefined
  const choose = useEffectEvent((branch: string) => {
    const { baseRefOverride: _ofAnotherBase, ...others } = value
    onChange({ ...others, branch }, 'automatic')
  })
  useEffect(() => {
    if (picked !== undefined) choose(picked)
  }, [picked])
}

function pickBranch(
  branches: readonly PickableBranch[],
  preferred: string | undefined,
  defaultBranch: string | null,
): string | undefined {
  const find = (wanted: string | null | undefined) => branches.find(({ name }) => name === wanted)
  return (find(preferred) ?? find(defaultBranch) ?? branches.find(({ current }) => current) ?? branches[0])?.name
}
