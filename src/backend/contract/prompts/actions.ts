import { isRecord, recordOf, textOf } from '#common/json/read.ts'
import { promptPresets, type ActionTarget, type PromptPreset } from './presets.ts'

export const actionsSettingKey = 'actions'

/** What the person has changed about the actions. */
export interface ActionsSetting {
  custom: PromptPreset[]
  /** The changed members of built-in actions, by the action's id. */
  overrides: Record<string, ActionOverride>
}

export type ActionOverride = Partial<Omit<PromptPreset, 'id'>>

export type ActionEdit =
  | { kind: 'create'; action: PromptPreset }
  | { kind: 'delete'; actionId: string }
  | { kind: 'restore-default'; actionId: string }
  | { kind: 'restore-all-defaults' }
  /** Moves the actions that use one agent preset to another. */
  | { kind: 'replace-preset'; fromId: string; toId: string }

export interface ActionChange {
  operation: 'created' | 'updated' | 'deleted' | 'restored-default' | 'restored-all-defaults'
  id: string | null
}

const actionTargets: readonly ActionTarget[] = ['task', 'issue', 'pr']

export const isBuiltInActionId = (id: string): boolean => promptPresets.some((preset) => preset.id === id)

/** Reads the stored setting. It never fails: what doesn't fit is dropped member by member. */
export function parseActionsSetting(stored: unknown): ActionsSetting {
  const { custom, overrides } = recordOf(stored) ?? {}
  const actions = new Map<string, PromptPreset>()
  for (const action of Array.isArray(custom) ? custom.map(parseCustomAction) : []) {
    if (action && !isBuiltInActionId(action.id) && !actions.has(action.id)) actions.set(action.id, action)
  }
  const changed = promptPresets
    .map(({ id }) => [id, parseOverride(recordOf(overrides)?.[id])] as const)
    .filter(([, override]) => Object.keys(override).length > 0)
  return { custom: [...actions.values()], overrides: Object.fromEntries(changed) }
}

/**
 * Reads an action of the person's own. It needs an id and a title. An action that names no targets is offered
 * everywhere.
 */
export function parseCustomAction(value: unknown): PromptPreset | undefined {
  const id = textOf(recordOf(value)?.id)?.trim()
  const { title, content = '', targets = actionTargets, agentConfig = {} } = parseOverride(value)
  return id && title ? { id, title, content, targets, agentConfig } : undefined
}

function parseOverride(value: unknown): ActionOverride {
  const { title, content, targets, agentConfig } = recordOf(value) ?? {}
  return {
    ...(typeof title === 'string' && title.trim() && { title: title.trim() }),
    ...(typeof content === 'string' && content.trim() && { content }),
    ...(Array.isArray(targets) && { targets: actionTargets.filter((target) => targets.includes(target)) }),
    ...(isRecord(agentConfig) && { agentConfig }),
  }
}

/** The built-in actions as the person changed them, then the custom ones. */
export const listActions = ({ custom, overrides }: ActionsSetting): PromptPreset[] => [
  ...promptPresets.map((preset) => ({ ...preset, ...overrides[preset.id] })),
  ...custom,
]
