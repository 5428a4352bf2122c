import { join } from 'node:path'
import { recordOf } from '#common/json/read.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import { folderForms } from '#backend/agents/adapters/shared/stored-files.ts'
import { readTomlFile } from '#backend/agents/adapters/shared/toml/file.ts'
import { isTableUnder } from '#backend/agents/adapters/shared/toml/tables.ts'
import { formatTomlString, tomlBoolean, tomlString } from '#backend/agents/adapters/shared/toml/values.ts'
import { configFileIn, defaultCodexHome } from '../home.ts'
import { overrideArgs, readChatOverrides } from './overrides.ts'

/** Trust in hooks, by the hook's key, which begins with the path of the file that declares it. */
export type HookTrust = Record<string, { enabled?: boolean; trusted_hash?: string; trusted_content_hash?: string }>

function readHookTrust(home: string): HookTrust {
  const tables = readTomlFile(configFileIn(home)).filter(
    (one) => one.path.length === 3 && isTableUnder(one, ['hooks', 'state']),
  )
  return Object.fromEntries(
    tables.map(({ path, entries }) => [
      path[2]!,
      withoutUndefined({
        enabled: tomlBoolean(entries.get('enabled')),
        trusted_hash: tomlString(entries.get('trusted_hash')),
        trusted_content_hash: tomlString(entries.get('trusted_content_hash')),
      }),
    ]),
  )
}

/** The trust in the person's own hooks, for an account's home: the hooks have another path there, and so other keys. */
function readCarriedTrust(env: Environment): HookTrust {
  const [from, to] = [defaultCodexHome(env), env.CODEX_HOME]
  if (!to || folderForms(to)[0] === folderForms(from)[0]) return {}
  const prefixesOf = (home: string) => folderForms(home).map((form) => `${join(form, 'hooks.json')}:`)
  try {
    const own = readHookTrust(to)
    const carried = Object.entries(readHookTrust(from)).flatMap(([key, state]) => {
      const prefix = prefixesOf(from).find((one) => key.startsWith(one))
      return prefix ? prefixesOf(to).map((other) => [other + key.slice(prefix.length), state] as const) : []
    })
    return Object.fromEntries(carried.filter(([key]) => !(key in own)))
  } catch {
    // The program then asks.
    return {}
  }
}

/**
 * Passes trust in hooks to a launch. `ofLaunch` is the trust in hooks that this launch brings; it has to go along,
 * because a second `hooks.state` would replace the first.
 */
export function carryHookTrust(
  env: Environment,
  strategy: SessionStrategy,
  ofLaunch: HookTrust = {},
): { args?: string[]; env?: Environment } | null {
  const trust = { ...readCarriedTrust(env), ...ofLaunch }
  if (Object.keys(trust).length === 0) return null
  if (strategy === 'terminal') return { args: overrideArgs('hooks.state', inlineTableOf(trust)) }
  const overrides = readChatOverrides(env)
  if (!overrides) return null
  const hooks = recordOf(overrides.hooks)
  const state = { ...trust, ...recordOf(hooks?.state) }
  return { env: { CODEX_CONFIG: JSON.stringify({ ...overrides, hooks: { ...hooks, state } }) } }
}

function inlineTableOf(trust: HookTrust): string {
  const field = ([name, value]: [string, string | boolean]) =>
    `${name}=${typeof value === 'string' ? formatTomlString(value) : value}`
  const entries = Object.entries(trust).map(
    ([key, state]) => `${formatTomlString(key)}={${Object.entries(state).map(field).join()}}`,
  )
  return `{${entries.join()}}`
}
