import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import { readTomlFile } from '#backend/agents/adapters/shared/toml/file.ts'
import { tomlString } from '#backend/agents/adapters/shared/toml/values.ts'
import { codexHome, configFileIn } from '../home.ts'

/**
 * The mode for a chat's bridge, which otherwise begins in one of its own, whatever the configuration says. It is set
 * only where the configuration allows less than the bridge's own mode; more than that, only the person allows.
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
