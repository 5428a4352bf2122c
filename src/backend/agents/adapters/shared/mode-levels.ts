import { permissionRank, type PermissionLevel } from '#common/records/permission-level.ts'
import type { StrategyModeLevels } from '../members/management.ts'

/**
 * The levels of an agent whose every mode stands for one level. Where two modes have the same level, the last one is
 * launched.
 */
export const levelsOfModes = (modes: readonly { id: string; level: PermissionLevel }[]): StrategyModeLevels => ({
  launchAs: Object.fromEntries(modes.map(({ id, level }) => [level, { modeId: id }])),
  modes: Object.fromEntries(modes.map(({ id, level }) => [id, { rank: permissionRank(level), level }])),
})
