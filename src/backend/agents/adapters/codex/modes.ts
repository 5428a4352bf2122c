/*
 * Keeps one table of modes and derives from it what the bridge and a terminal launch need, so that
 * both agree on what a mode id means. The level lookups are computed once on loading;
 * terminalModeArgs reads the table directly.
 */
import { permissionRank, type PermissionLevel } from '#common/records/permission-level.ts'
import type { ModeLevels } from '../members/management.ts'

/** The bridge's modes, with the arguments that make the program in a terminal behave the same. */
const modes: Record<string, { level: PermissionLevel; args: string[] }> = {
  'read-only': { level: 'ask', args: ['--sandbox', 'read-only', '--ask-for-approval', 'on-request'] },
  'workspace-write': { level: 'edit', args: ['--sandbox', 'workspace-write', '--ask-for-approval', 'on-request'] },
  agent: { level: 'auto', args: ['--approve-for-me'] },
  'agent-full-access': { level: 'full', args: ['--sandbox', 'danger-full-access', '--ask-for-approval', 'never'] },
}

/**
 * `launchAs` turns the table round: `edit` leads to `workspace-write`. Each level must therefore
 * belong to one mode, or a later entry would replace an earlier one.
 */
const levels = {
  launchAs: Object.fromEntries(Object.entries(modes).map(([modeId, { level }]) => [level, { modeId }])),
  modes: Object.fromEntries(
    Object.entries(modes).map(([id, { level }]) => [id, { rank: permissionRank(level), level }]),
  ),
}

export const modeLevels: ModeLevels = {
  ...levels,
  modeConfigOptionId: 'mode',
  liveModeObservable: { acp: true, terminal: true },
  holdsForTurn: true,
  refuseUnappliedRestriction: true,
}

export function terminalModeArgs(modeId: string): string[] {
  // An own-property check, so that an inherited name such as `toString` is refused too.
  if (!Object.hasOwn(modes, modeId)) throw new Error(`Codex cannot start in the mode "${modeId}" in a terminal.`)
  return modes[modeId]!.args
}
