/*
 * Puts the choice of branch and worktree into words: the label of the picker's button, a tooltip
 * for the branch and a longer one for the worktree. The functions keep no state and take their
 * texts from the `t` that is passed in. The label reads the choice as the picker holds it, whereas
 * `branchTooltip` reads the place made from it, which knows more strategies.
 */
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { RichTip, TipDetail } from '#ui/components/primitives/tooltip/key-value-table.tsx'
import type { RepoStrategyValue } from '#ui/work/composer/staged-resources.ts'
import type { WorkingCopyMode } from './strategy-value.ts'

/** What the button of the branch picker says. */
export function strategyPickerLabel(
  { strategy, branch }: RepoStrategyValue,
  currentBranch: string | null | undefined,
  t: Translator,
): string {
  // `branch` is null for `main`, so the name has to come from `currentBranch`. Null, undefined and
  // an empty name all count as unknown.
  if (strategy === 'main') {
    return currentBranch
      ? t('taskDetail.addDialog.worktree.pickerCurrentBranch', { branch: currentBranch })
      : t('taskDetail.addDialog.worktree.pickerCurrentBranchUnknown')
  }
  // `branch` and `pr-branch` show the bare name, such as `fix`. Only a new branch is described by
  // its base.
  if (strategy !== 'new-branch') return branch ?? t('taskDetail.addDialog.worktree.pickerDirect')
  const base = branch ?? t('taskDetail.addDialog.worktree.defaultBranch')
  return t('taskDetail.addDialog.worktree.pickerNewFromBase', { base })
}

export function branchTooltip(config: RepoConfig, t: Translator): string {
  switch (config.strategy) {
    case 'pr-branch':
      return t('taskComposer.repoStrategy.branchTooltipUse', { branch: config.branch })
    case 'new-branch':
    case 'new-branch-in-place':
      // An empty base is treated like a missing one: the new branch then starts from the default
      // branch.
      return config.baseBranch
        ? t('taskComposer.repoStrategy.branchTooltipNew', { branch: config.baseBranch })
        : t('taskComposer.repoStrategy.branchTooltipNewDefault')
    case 'branch':
    case 'branch-in-place':
      return config.branch
        ? t('taskComposer.repoStrategy.branchTooltipUse', { branch: config.branch })
        : t('taskComposer.repoStrategy.branchTooltipCurrent')
    case 'main':
      return t('taskComposer.repoStrategy.branchTooltipCurrentInPlace')
    // Takes `direct`, `existing-worktree` and `replace-worktree`. A strategy that is added later
    // lands here too, without an error from the compiler.
    default:
      return t('taskComposer.repoStrategy.branchTooltipCurrent')
  }
}

interface WorktreeTip {
  worktree: boolean
  /** The current branch is worked on where it is checked out, so no worktree is made. */
  currentInPlace: boolean
  /**
   * Shown only where no worktree is made; the tip for a worktree leaves it out.
   */
  extraLine?: string | undefined
  /** What new tasks do by default. */
  defaultMode?: WorkingCopyMode | undefined
}

/**
 * The lines come in a fixed order: the detail, then `extraLine`, then the default for new tasks
 * and where to change it. The last two appear only if `defaultMode` is given.
 */
export function worktreeTooltipLines(
  { worktree, currentInPlace, extraLine, defaultMode }: WorktreeTip,
  t: Translator,
): RichTip {
  // Joined from the translated titles, so that the path reads as the settings do in the person's
  // language.
  const where = [t('settings.title'), t('settings.tasks.title'), t('settings.tasks.newTasks')].join(' › ')
  const trailing: TipDetail[] = defaultMode
    ? [
        {
          value: t('taskDetail.addDialog.worktree.defaultValue', {
            mode: t(`settings.taskWorkingCopy.${defaultMode}.label`),
          }),
          meta: true,
          divider: true,
        },
        { value: t('taskComposer.repoStrategy.worktreeDefaultWhere', { path: where }), meta: true },
      ]
    : []
  const extra: TipDetail[] = extraLine ? [{ value: extraLine, meta: true }] : []
  const tip = (title: string, detail: string, others: TipDetail[]): RichTip => ({
    title,
    layout: 'list',
    details: [{ value: detail }, ...others, ...trailing],
  })
  // Has to come before `worktree` is looked at, because it decides the tip whatever that switch
  // says.
  if (currentInPlace) {
    const detail = t('taskDetail.addDialog.worktree.currentBranchOffHint')
    return tip(t('taskComposer.repoStrategy.worktreeOffTitle'), detail, extra)
  }
  return worktree
    ? tip(t('taskComposer.repoStrategy.worktreeOnTitle'), t('taskComposer.repoStrategy.worktreeOnDetail'), [])
    : tip(t('taskComposer.repoStrategy.worktreeOffTitle'), t('taskComposer.repoStrategy.worktreeOffDetail'), extra)
}
