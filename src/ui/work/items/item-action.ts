import { isBuiltInActionId } from '#contract/prompts/actions.ts'
import type { PromptPreset } from '#contract/prompts/presets.ts'
import type { ActionFired } from '#common/insights/insights.ts'
import type { LaunchOverrides, SessionPreset } from '#common/session/start-request.ts'
import { isPresetSelection, parseAgentSelection } from '#common/agents/selection/agent-selection.ts'
import { defaultPresetId } from '#common/agents/selection/launch-options.ts'
import type { DashboardItem } from './items.ts'

/** A saved instruction that a person fires on a task, an issue or a pull request. */
export type ItemAction = PromptPreset

/** With which agent an action runs. */
export interface ItemAgentPick {
  adapterId: string
  accountId: string | null
  overrides?: LaunchOverrides
  preset?: SessionPreset
  /** What the person's organisation doesn't allow of it. */
  blockedByOrg?: string
}

export interface StartedItem {
  /** Of the task in which the agent works. */
  itemId: string
  /** On what the action was fired. */
  originItemId: string
  sessionId?: string | undefined
  worktreeId?: string | undefined
}

/**
 * `unknown-repository`: nothing tells where the work on the item belongs. `folder-taken`: something else lies where its
 * repository would be cloned to.
 */
export type MissingPlaceReason = 'unknown-repository' | 'folder-taken'

/** An action as some place in the window fires it. */
export interface ItemActionRun {
  request: { action: ItemAction; surface: string }
  onStarted: (started: StartedItem) => void
  /** The person has to say in which repository the agent is to work. */
  onNeedsResources: (item: DashboardItem, reason: MissingPlaceReason) => void
  /** Leads to where agents are set up, for a person who has none; null in a build without that page. */
  openAgentSettings: (() => void) | null
}

/** An agent of its own, or a preset that isn't the default. */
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
