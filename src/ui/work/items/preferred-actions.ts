import type { ActionTarget, PromptPreset } from '#contract/prompts/presets.ts'

/** The settings that name the preferred action for each kind of item. */
export const preferredActionKeys: Record<ActionTarget, string> = {
  task: 'actions.preferred.task',
  issue: 'actions.preferred.issue',
  pr: 'actions.preferred.pr',
}

/** The setting that lets another action come first when an item's state calls for it. */
export const autoPickKey = 'actions.autoPick'

const usualActions: Record<ActionTarget, string> = {
  task: 'default-plan',
  issue: 'default-implement',
  pr: 'default-review',
}

/** Puts the preferred action first, or the default one when the preferred one isn't offered for this kind of item. */
export function sortActions(
  actions: readonly PromptPreset[],
  kind: ActionTarget,
  preferredId: unknown,
): readonly PromptPreset[] {
  const find = (wanted: unknown) => actions.find(({ id, targets }) => id === wanted && targets.includes(kind))
  const first = find(preferredId) ?? find(usualActions[kind])
  return first ? [first, ...actions.filter((action) => action !== first)] : actions
}
