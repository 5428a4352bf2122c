import { permissionRank } from '#common/records/permission-level.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'

/** Whether an agent in this mode may do less than edit files on its own. */
export function isRestrictingMode(adapter: AgentAdapter, modeId: string, strategy: SessionStrategy): boolean {
  const { modeLevels } = adapter
  const levels = strategy === 'terminal' ? (modeLevels?.terminal ?? modeLevels) : modeLevels
  const level = levels?.modes[modeId]?.level
  return level !== undefined && permissionRank(level) < permissionRank('edit')
}
