import { isBuiltInActionId } from '#contract/prompts/actions.ts'
import type { PromptPreset } from '#contract/prompts/presets.ts'
import type { ActionFired } from '#common/insights/insights.ts'
import type { LaunchOverrides, SessionPreset } from '#common/session/start-request.ts'
import { isPresetSelection, parseAgentSelection } from '#common/agents/selection/agent-selection.ts'
import { defaultPresetId } from '#common/agents/selection/launch-options.ts'
import type { DashboardItem } from './items.ts'

/** A saved prompt that can be run on a task, an issue or a pull request. */
export type ItemAction = PromptPreset

/** The agent, account and options with which an action runs. */
export interface ItemAgentPick {
  adapterId: string
  accountId: string | null
  overrides?: LaunchOverrides
  preset?: SessionPreset
  /** What the person's organisation doesn't allow of this pick. */
  blockedByOrg?: string
}

export interface StartedItem {
  /** The id of the task in which the agent works. */
  itemId: string
  /** The id of the item on which the action was run. */
  originItemId: string
  sessionId?: string | undefined
  worktreeId?: string | undefined
}

/**
 * Why there is no place to work on an item. `unknown-repository`: nothing tells which repository it belongs to.
 * `folder-taken`: the folder into which that would be cloned exists already.
 */
export type MissingPlaceReason = 'unknown-repository' | 'folder-taken'

/** An action that a person runs somewhere in the window, and what happens next. */
export interface ItemActionRun {
  request: { action: ItemAction; surface: string }
  onStarted: (started: StartedItem) => void
  /** Called when the person has to choose the repository in which the agent works. */
  onNeedsResources: (item: DashboardItem, reason: MissingPlaceReason) => void
  /** Opens the settings page for agents, for a person who has none; null where there is no such page. */
  openAgentSettings: (() => void) | null
}

/** Whether the action names an agent of its own, or a preset other than the default. */
export function pinsAgent({ agentConfig }: Pick<ItemAction, 'agentConfig'>): boolean {
  const selection = parseAgentSelection(agentConfig)
  if (isPresetSelection(selection)) return selection.adapterId !== null || selection.presetId !== defaultPresetId
  return Object.keys(selection).length > 0
}

export function itemActionFiredEvent(
  { request: { action, surface } }: Pick<ItemActionRun, 'request'>,
  pick: Pick<ItemAgentPick, 'adapterId' | 'overrides'> | undefined,
  isPicked: boolean,
  taskId: string,
  itemKind: ActionFired['itemKind'],
): ActionFired {
  const { modelId = null, modeId = null, configOverrides = {}, launchConfigOverrides = {} } = pick?.overrides ?? {}
  return {
    taskId,
    itemKind,
    action: isBuiltInActionId(action.id) ? action.id : 'custom',
    surface,
    agentOrigin: isPicked ? 'explicit-pick' : pinsAgent(action) ? 'action-pinned' : 'inherited',
    adapterId: pick?.adapterId ?? null,
    modelId,
    modeId,
    configOptions: configOverrides,
    launchConfigOptions: launchConfigOverrides,
  }
}
