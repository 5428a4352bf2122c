/*
 * Shows one staged repository with its branch and its folder, and lets a person change both. The
 * stored config is turned into a strategy value, which the branch picker and the worktree switch
 * edit; each change goes up through `onChange` and returns as a new config. Hooks beside them pick
 * a branch, find a lock on the chosen one and look for a task that already occupies the place. A
 * pinned place shows a plain label in place of the two controls.
 */
import { FolderGit2, GitBranch, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import { baseName } from '#common/text/base-name.ts'
import { ChipButton, ChipLabel, ChipRemoveButton, SegmentedChip } from '#ui/components/chips/segmented-chip.tsx'
import { KeyValueTable } from '#ui/components/primitives/tooltip/key-value-table.tsx'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRepositoryList, useRepoWorktrees } from '#ui/work/tasks/places.ts'
import type { RepoStrategyValue } from '#ui/work/composer/staged-resources.ts'
import { BranchLockTooltip, SlotPopover } from './occupancy-card.tsx'
import { StrategyPicker } from './strategy-picker.tsx'
import { branchTooltip, strategyPickerLabel, worktreeTooltipLines } from './strategy-texts.ts'
import { defaultStrategyValue, isPinnedPlace, repoConfigToStrategyValue, useWorkingCopyMode } from './strategy-value.ts'
import { useAutoBranchPick, type ChangeStrategyValue } from './use-auto-branch-pick.ts'
import { useBranchLock } from './use-branch-lock.ts'
import { useHoverIntent } from './use-hover-intent.ts'
import { useSlotOccupancy, type SlotOccupancy } from './use-slot-occupancy.ts'

export interface StagedRepoChipProps {
  config: RepoConfig
  /** The repository's name, as it is told apart from others. */
  name: string
  /**
   * Called by the picker and the switch, and also handed to the hooks for branch pick and lock, so
   * a change need not come from a click.
   */
  onChange: ChangeStrategyValue
  onRemove: () => void
  /** Where one branch stands for several of the task's sessions: the task that the place is for. */
  ownTaskId?: string | undefined
  prompt?: string
  identifier?: string | undefined
  /** Beside the name, such as the mark of a repository that nobody trusts yet. */
  mark?: ReactNode
}

/** A repository of a new task, with the branch and the folder in which the task will work. */
export function StagedRepoChip(props: StagedRepoChipProps) {
  const { config, name, onChange, onRemove, ownTaskId, prompt, identifier, mark } = props
  const t = useTranslation()
  const [mode] = useWorkingCopyMode()
  const pinned = isPinnedPlace(config)
  // Git runs nowhere else.
  const isTrusted = useRepositoryList().data?.find(({ id }) => id === config.repoId)?.trusted ?? true
  const repo = { id: config.repoId, path: config.repoPath }
  // The default that goes with the working copy mode is passed along for what the config leaves
  // open.
  const value = repoConfigToStrategyValue(config, defaultStrategyValue(mode))
  // A new worktree needs none: it starts from the default one, as fresh as that is when the task starts.
  useAutoBranchPick({
    repoPath: repo.path,
    value,
    onChange,
    enabled: isTrusted && !pinned && !(value.strategy === 'new-branch' && value.worktree),
  })
  // Hooks can't be called conditionally, so a repository that isn't trusted is switched off
  // through the arguments. While the list is loading, or if it lacks the repository, `isTrusted`
  // is true. The lock found here is passed to the occupancy hook, so this call has to come first.
  const { lock } = useBranchLock(repo, value, onChange, isTrusted && !pinned)
  const occupancy = useSlotOccupancy({ config: isTrusted ? config : undefined, worktreeLock: lock, pinned, ownTaskId })

  const { data: worktrees } = useRepoWorktrees(isTrusted ? repo : undefined)
  // The branch checked out in the main worktree, which the picker's label needs.
  const current = worktrees?.find(({ isMainWorktree }) => isMainWorktree)?.branch
  // Only some strategies carry a `worktreeId`; the `in` check lets TypeScript read it and makes
  // the others find nothing.
  const chosen = worktrees?.find(({ id }) => 'worktreeId' in config && id === config.worktreeId)
  // A pinned worktree is labelled with its branch, or with its folder's name if it has none: one
  // at `/work/api-fix` without a branch shows `api-fix`. Until the worktrees are read, the label
  // is empty.
  const label = pinned
    ? (chosen?.branch ?? (chosen ? baseName(chosen.path) : ''))
    : strategyPickerLabel(value, current, t)
  return (
    <SegmentedChip tone={occupancy.tone ? 'warning' : 'default'} aria-label={name} role="group">
      <ChipLabel>{name}</ChipLabel>
      {mark}
      {pinned ? (
        <ChipLabel>
          <FolderGit2 aria-hidden />
          {label}
        </ChipLabel>
      ) : (
        <>
          <StrategyPicker repo={repo} value={value} onChange={onChange} prompt={prompt ?? ''} identifier={identifier}>
            <ChipButton chevron title={branchTooltip(config, t)}>
              <GitBranch aria-hidden />
              {label}
            </ChipButton>
          </StrategyPicker>
          <BranchLockTooltip lock={lock} branch={value.branch}>
            <WorktreeSwitch value={value} locked={lock !== undefined} onChange={onChange} />
          </BranchLockTooltip>
        </>
      )}
      {occupancy.occupant && occupancy.tone && <OccupancyMark occupancy={occupancy} />}
      <ChipRemoveButton aria-label={t('taskComposer.draft.remove', { name })} onClick={onRemove} />
    </SegmentedChip>
  )
}

interface WorktreeSwitchProps {
  /**
   * The whole value is needed, because a click sends it back with only `worktree` turned round.
   */
  value: RepoStrategyValue
  /** Git leaves no choice. */
  locked: boolean
  onChange: ChangeStrategyValue
}

/**
 * `trigger` gathers props beyond the three declared ones, such as those a surrounding tooltip
 * gives its child. They are spread first on the button, so its own role, state and click handler
 * win.
 */
function WorktreeSwitch({ value, locked, onChange, ...trigger }: WorktreeSwitchProps) {
  const t = useTranslation()
  const [defaultMode] = useWorkingCopyMode()
  // The default mode is mentioned in the tooltip only where the page for changing it exists.
  const hasPage = usePages().has('settings-tasks')
  const { strategy, worktree } = value
  // Besides a lock, the strategies `main` and `pr-branch` leave the switch nothing to change.
  const isFixed = locked || strategy === 'main' || strategy === 'pr-branch'
  const tip = worktreeTooltipLines(
    { worktree, currentInPlace: strategy === 'main', defaultMode: hasPage ? defaultMode : undefined },
    t,
  )
  // `aria-disabled` in place of `disabled` keeps the button focusable, so its tooltip can still
  // explain it. The click handler therefore has to check `isFixed` itself.
  const button = (
    <ChipButton
      {...trigger}
      role="switch"
      aria-checked={worktree}
      aria-disabled={isFixed || undefined}
      aria-label={t('taskComposer.worktreeSwitch')}
      onClick={() => !isFixed && onChange({ ...value, worktree: !worktree }, 'person')}
    >
      <FolderGit2 aria-hidden />
    </ChipButton>
  )
  // When locked, the surrounding `BranchLockTooltip` gives the reason; a tooltip here as well
  // would show two at once.
  return locked ? (
    button
  ) : (
    <OptionalTooltip size="card" content={<KeyValueTable {...tip} />}>
      {button}
    </OptionalTooltip>
  )
}

/**
 * Drawn only when there is both an occupant and a tone, so the fallbacks for a missing occupant
 * serve the types.
 */
function OccupancyMark({ occupancy }: { occupancy: SlotOccupancy }) {
  const t = useTranslation()
  // There is a single item to open, so any `openItem` other than null means that the card is
  // shown.
  const details = useHoverIntent<'occupant'>()
  const { occupant, ownTask, tone, branch } = occupancy
  // Any tone other than `blocked` is described as a shared place.
  const body = t(tone === 'blocked' ? 'taskComposer.occupancy.blocked' : 'taskComposer.occupancy.shared')
  const warning = t(ownTask ? 'taskComposer.occupancy.ownTask' : 'taskComposer.occupancy.otherTask')
  const slot = {
    taskName: occupant?.taskName ?? '',
    ownTask,
    body,
    actionTitle: t('taskComposer.occupancy.action'),
    meta: branch ?? undefined,
  }
  // Pointer and keyboard both reach the card: hovering goes through the hover intent, while focus
  // opens it directly and blur closes it. The button has no click action.
  return (
    <SlotPopover open={details.openItem !== null} slot={slot}>
      <ChipButton
        aria-label={`${warning}: ${occupant?.taskName}`}
        onPointerEnter={() => details.enter('occupant')}
        onPointerLeave={details.leave}
        onFocus={() => details.setOpen('occupant', true)}
        onBlur={details.close}
      >
        <TriangleAlert aria-hidden />
      </ChipButton>
    </SlotPopover>
  )
}
