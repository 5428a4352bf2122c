import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { agentPresetsKey } from '#common/agents/selection/launch-options.ts'
import { defaultAgentKeys } from '#common/agents/selection/starting-agent.ts'
import { terminalColoursKey } from '#common/terminal/colours.ts'
import { actionsSettingKey } from '#contract/prompts/actions.ts'
import { guidedOnboardingKey } from '#common/onboarding/guided-onboarding.ts'
import { seenGuidesKey, welcomedAtKey } from '#common/settings/welcome-state.ts'
import { parseAgentSettingKey } from './agent-keys.ts'
import { desktopNotificationsKey, inAppAlertsKey, notificationKey, notificationKinds } from './notifications.ts'
import { isLocalPreference } from './preferences.ts'
import { settings, type SettingId } from './values.ts'

/** The settings that belong to one profile only: its folders, and an address that may hold a key. */
const ownSettings: readonly SettingId[] = ['defaults.tasks-root', 'defaults.worktrees-root', 'agents.model-endpoint']

/** The settings outside of the catalogue that hold what the person has made. */
const ownWork = [
  actionsSettingKey,
  'actions.preferred.task',
  'actions.preferred.issue',
  'actions.preferred.pr',
  'actions.autoPick',
  agentPresetsKey,
  customAgentsKey,
  defaultAgentKeys.tasks,
  defaultAgentKeys.askOrvane,
  terminalColoursKey,
  'voice.vocabulary',
]

const keys = new Set<string>([
  ...ownWork,
  ...Object.entries(settings).flatMap(([id, { key }]) => (ownSettings.includes(id as SettingId) ? [] : key)),
  ...notificationKinds.flatMap((kind) => [notificationKey(kind, 'desktop'), notificationKey(kind, 'inApp')]),
  desktopNotificationsKey,
  inAppAlertsKey,
])

/**
 * The settings of agents that are copied. The accounts to which sessions switch are left out, since they belong to one
 * profile.
 */
const agentSettings = [
  'enabled',
  'strategy',
  'homePath',
  'binaryPath',
  'installMethod',
  'artifactsByDefault',
  'artifactCommentTurns',
]

/** Whether a new profile that copies another one gets this setting. Secrets lie under these keys only sealed. */
export const isCopiedSetting = (key: string): boolean =>
  keys.has(key) || isLocalPreference(key) || agentSettings.includes(parseAgentSettingKey(key)?.name ?? '')

/**
 * Further settings that a new profile gets from the one who created it: its own folders, and what says that its person
 * needs no introduction.
 */
const seededKeys: readonly string[] = [
  settings['defaults.tasks-root'].key,
  settings['defaults.worktrees-root'].key,
  guidedOnboardingKey,
  welcomedAtKey,
  seenGuidesKey,
]

/** Whether a new profile takes this setting from the one who created it. */
export const isSeededSetting = (key: string): boolean => isCopiedSetting(key) || seededKeys.includes(key)
