/*
 * Relates permission levels to the program's own mode ids. One table feeds the launch modes, the
 * ranks of modes and the cap on settings, so these agree on which mode stands for a level. The
 * options of the plan review name their modes separately.
 */
import { permissionRank, type PermissionLevel } from '#common/records/permission-level.ts'
import { recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { PlanReview } from '../members/chat.ts'
import type { ModeLevels } from '../members/management.ts'

/**
 * A mode id changed here must also be changed in `planReview`, which repeats the ids as text.
 */
const modeOfLevel: Record<PermissionLevel, string> = {
  plan: 'plan',
  ask: 'default',
  edit: 'acceptEdits',
  auto: 'auto',
  full: 'bypassPermissions',
}
const levels = Object.entries(modeOfLevel) as [PermissionLevel, string][]

export const modeLevels: ModeLevels = {
  modeConfigOptionId: 'mode',
  liveModeObservable: { acp: true, terminal: true },
  refuseUnappliedRestriction: true,
  launchAs: Object.fromEntries(levels.map(([level, modeId]) => [level, { modeId }])),
  modes: {
    ...Object.fromEntries(levels.map(([level, modeId]) => [modeId, { rank: permissionRank(level), level }])),
    // In this mode, the program refuses whatever it would have to ask for.
    dontAsk: { rank: permissionRank('ask') },
  },
}

export const planReview: PlanReview = {
  planModeId: 'plan',
  approveOptionModes: {
    'exit-plan-default': { modeId: 'default' },
    'exit-plan-accept-edits': { modeId: 'acceptEdits' },
    'exit-plan-auto': { modeId: 'auto' },
    'exit-plan-bypass': { modeId: 'bypassPermissions' },
    'exit-plan-clear-accept-edits': { modeId: 'acceptEdits', agentPublishesModeUpdate: true },
    'exit-plan-clear-auto': { modeId: 'auto', agentPublishesModeUpdate: true },
    'exit-plan-clear-bypass': { modeId: 'bypassPermissions', agentPublishesModeUpdate: true },
  },
}

/** A copy of the settings, under which the program itself offers no mode that is freer than the cap. */
export function fitSettingsToCap(given: unknown, cap: PermissionLevel | null): JsonRecord {
  // Both this record and `permissions` are copied before they change, so the caller's settings
  // stay untouched. Anything that isn't a record counts as empty settings.
  const settings = { ...recordOf(given) }
  if (cap === null || cap === 'full') return settings
  const permissions: JsonRecord = { ...recordOf(settings.permissions), disableBypassPermissionsMode: 'disable' }
  if (cap !== 'auto') permissions.disableAutoMode = 'disable'
  // A missing or unknown default mode counts as rank 0. Under the cap `edit`, a default that ranks
  // higher, such as `bypassPermissions`, becomes `acceptEdits`, and the bypass and auto modes are
  // both disabled.
  const rank = modeLevels.modes[textOf(permissions.defaultMode) ?? '']?.rank ?? 0
  if (rank > permissionRank(cap)) permissions.defaultMode = modeOfLevel[cap]
  return { ...settings, permissions }
}
