import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import { readTomlFile } from '#backend/agents/adapters/shared/toml/file.ts'
import { tomlString } from '#backend/agents/adapters/shared/toml/values.ts'
import { codexHome, configFileIn } from '../home.ts'

/**
 * A chat's bridge begins in a mode of its own, whatever the person's configuration says. Where that allows less, the bridge
 * is told so; more than its own mode allows, only the person gives.
 */
export function restrictChatMode(env: Environment): Environment {
  const modeId = env.INITIAL_AGENT_MODE || readRestrictedMode(env)
  return modeId ? { INITIAL_AGENT_MODE: modeId } : {}
}

function readRestrictedMode(env: Environment): string | undefined {
  try {
    const [root] = readTomlFile(configFileIn(codexHome(env)))
    const setting = (key: string) => tomlString(root?.entries.get(key))
    const sandbox = setting('sandbox_mode')
    if (sandbox === 'read-only') return sandbox
    return sandbox === 'workspace-write' && setting('approvals_reviewer') !== 'auto_review' ? sandbox : undefined
  } catch {
    // Codex itself tells what is wrong with the file.
    return undefined
  }
}
