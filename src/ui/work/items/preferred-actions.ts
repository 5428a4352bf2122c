import type { ActionTarget, PromptPreset } from '#contract/prompts/presets.ts'

/** The settings that hold which action comes first for each kind of item. */
export const preferredActionKeys: Record<ActionTarget, string> = {
  task: 'actions.preferred.task',
  issue: 'actions.preferred.issue',
  pr: 'actions.preferred.pr',
}

/** The setting that lets another action come first where an item plainly needs it. */
export const autoPickKey = 'actions.autoPick'

const usualActions: Record<ActionTarget, string> = {
  task: 'default-plan',
  issue: 'default-implement',
  pr: 'default-review',
}

/** Puts the preferred action first. Without one that is offered for this kind of item, the usual one comes first. */
export function sortActions(
  actions: readonly PromptPreset[],
  kind: ActionTarget,
  preferredId: unknown,
): readonly PromptPreset[] {
  const find = (wanted: unknown) => actions.find(({ id, targets }) => id === wanted && targets.includes(kind))
  const first = find(preferredId) ?? find(usualActions[kind])
  return first ? [first, ...actions.filter((action) => action !== first)] : actions
}
