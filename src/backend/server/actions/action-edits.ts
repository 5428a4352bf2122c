/*
 * Works out what an edit makes of the actions setting, without storing anything or changing its
 * input. Both entry points return the next setting together with the changes to report, and throw
 * when a definition is refused. Built-in actions live in `overrides` as differences from their
 * preset, and custom ones live whole in `custom`; `withAction` decides between the two by the id.
 */
import { isDeepStrictEqual } from 'node:util'
import { CodedError, invalidRequest } from '#common/server/coded-error.ts'
import {
  listActions,
  parseCustomAction,
  type ActionChange,
  type ActionEdit,
  type ActionsSetting,
} from '#contract/prompts/actions.ts'
import { promptPresets, type PromptPreset } from '#contract/prompts/presets.ts'
import { isPresetSelection, parseAgentSelection } from '#common/agents/selection/agent-selection.ts'

export interface ActionEditResult {
  next: ActionsSetting
  changes: ActionChange[]
}

/** An edit with an action that wasn't checked yet. */
export type UncheckedActionEdit = Exclude<ActionEdit, { kind: 'create' }> | { kind: 'create'; action: unknown }

export function applyActionEdit(setting: ActionsSetting, edit: UncheckedActionEdit): ActionEditResult {
  const { custom, overrides } = setting
  switch (edit.kind) {
    case 'create': {
      const action = requireAction(edit.action)
      // The list holds built-in actions too, so a new action can't take the id of a preset either.
      if (listActions(setting).some(({ id }) => id === action.id)) {
        throw new CodedError('action_exists', 'Action ID already exists.', { kind: 'conflict' })
      }
      return { next: { overrides, custom: [...custom, action] }, changes: [{ operation: 'created', id: action.id }] }
    }
    // Only custom actions are filtered. The id of a built-in one removes nothing, yet the change
    // is still reported.
    case 'delete':
      return {
        next: { overrides, custom: custom.filter(({ id }) => id !== edit.actionId) },
        changes: [{ operation: 'deleted', id: edit.actionId }],
      }
    case 'restore-default': {
      // Copies all overrides but this one; the other built-in actions keep theirs.
      const { [edit.actionId]: _, ...others } = overrides
      return { next: { custom, overrides: others }, changes: [{ operation: 'restored-default', id: edit.actionId }] }
    }
    case 'restore-all-defaults':
      return { next: { custom, overrides: {} }, changes: [{ operation: 'restored-all-defaults', id: null }] }
    case 'replace-preset': {
      // Goes through the merged list, so a built-in action counts with its overrides applied. The
      // rest of the selection, such as its adapter, stays as it was.
      const moved = listActions(setting).flatMap((action) => {
        const selection = parseAgentSelection(action.agentConfig)
        const usesIt = isPresetSelection(selection) && selection.presetId === edit.fromId
        return usesIt ? [{ ...action, agentConfig: { ...selection, presetId: edit.toId } }] : []
      })
      // Each step starts from the setting that the step before returned, so several moved actions
      // add up. Without a match the setting itself comes back, with no changes.
      return { next: moved.reduce(withAction, setting), changes: moved.map(({ id }) => ({ operation: 'updated', id })) }
    }
  }
}

/**
 * Stores an edited action. A custom action that another window has deleted meanwhile is created again, so that the
 * person's text isn't lost.
 */
export function applyActionSave(setting: ActionsSetting, definition: unknown): ActionEditResult {
  // Checked before the lookup, since the id of an unchecked definition can't be relied on.
  const action = requireAction(definition)
  if (!listActions(setting).some(({ id }) => id === action.id)) {
    return applyActionEdit(setting, { kind: 'create', action })
  }
  return { next: withAction(setting, action), changes: [{ operation: 'updated', id: action.id }] }
}

/**
 * Turns unknown input into an action or throws. Content that is only white space counts as
 * missing.
 */
function requireAction(definition: unknown): PromptPreset {
  const action = parseCustomAction(definition)
  if (!action?.content.trim()) throw invalidRequest('Invalid Action definition.')
  return action
}

/**
 * Stores one action. Of a built-in one only the differences are stored, so that the rest follows new versions of
 * Orvane.
 */
function withAction({ custom, overrides }: ActionsSetting, action: PromptPreset): ActionsSetting {
  const preset = promptPresets.find(({ id }) => id === action.id)
  // Replaces in place, so the order stays. An unknown id would change nothing here, which is why
  // `applyActionSave` sends such actions to `create`.
  if (!preset) return { overrides, custom: custom.map((old) => (old.id === action.id ? action : old)) }
  // Looks only at the members that the action has: one that is absent from it isn't stored as a
  // difference.
  const differing = Object.entries(action).filter(
    ([member, value]) => !isDeepStrictEqual(value, preset[member as keyof PromptPreset]),
  )
  // The old override is dropped before the new differences are added, so a member set back to the
  // preset's value disappears. Saving a title 'Look' stores `{ title: 'Look' }`; saving the
  // preset's own title again leaves no entry at all.
  const { [action.id]: _, ...others } = overrides
  return {
    custom,
    overrides: differing.length > 0 ? { ...others, [action.id]: Object.fromEntries(differing) } : others,
  }
}
