import { homedir } from 'node:os'
import { normalize, resolve } from 'node:path'
import { parseJson, textOf } from '#common/json/read.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import { agentSettingKey, type AgentSettingName } from '#contract/settings/agent-keys.ts'
import type { AgentAdapterId } from '#backend/agents/adapters/agent-adapter.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/** What the user set for one agent. */
export interface AgentSettings {
  enabled: boolean
  /** The program that was chosen in place of the one that is found by itself. */
  binaryPath: string | null
  homePath: string | null
  selectedInstallMethodId: string | null
  strategy: SessionStrategy | null
}

export function readAgentSettings(db: Pick<AppDatabase, 'getSetting'>, adapterId: AgentAdapterId): AgentSettings {
  const read = (name: AgentSettingName) => parseJson(db.getSetting(agentSettingKey(adapterId, name)) ?? '')
  const readPath = (name: AgentSettingName) => {
    const path = textOf(read(name))?.trim()
    return path ? normalize(path.replace(/^~(?=$|[\\/])/, () => homedir())) : null
  }
  const strategy = read('strategy')
  const homePath = readPath('homePath')
  return {
    enabled: read('enabled') !== false,
    binaryPath: readPath('binaryPath'),
    // An agent would look for it in whatever repository it works in, and write its login there.
    homePath: homePath && resolve(homedir(), homePath),
    selectedInstallMethodId: textOf(read('installMethod')) ?? null,
    strategy: strategy === 'acp' || strategy === 'terminal' ? strategy : null,
  }
}
