import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { parse, type ParseError } from 'jsonc-parser'
import { isRecord, type JsonRecord } from '#common/json/read.ts'
import type { Environment } from '../agent-adapter.ts'
import { configDir } from './home.ts'

/**
 * Adds settings to one launch, through a variable. What the person put there stays: records are merged, lists are
 * joined.
 */
export function launchConfigEnv(env: Environment, added: JsonRecord): Environment {
  const errors: ParseError[] = []
  const given: unknown = parse(env.OPENCODE_CONFIG_CONTENT?.trim() || '{}', errors, { allowTrailingComma: true })
  if (errors.length > 0 || !isRecord(given)) throw new Error('OPENCODE_CONFIG_CONTENT is not valid JSON.')
  return { OPENCODE_CONFIG_CONTENT: JSON.stringify(merge(given, added)) }
}

function merge(given: unknown, added: unknown): unknown {
  if (Array.isArray(given) && Array.isArray(added)) return [...new Set([...given, ...added])]
  if (!isRecord(given) || !isRecord(added)) return added
  return {
    ...given,
    ...Object.fromEntries(Object.entries(added).map(([key, value]) => [key, merge(given[key], value)])),
  }
}

/**
 * Whether this OpenCode loads plugins without delay. Before the first one it waits for a package of its own, which it
 * begins to install with its first start; behind a firewall that may take more than a minute, each time.
 */
export const loadsPluginsAtOnce = (env: Environment) =>
  existsSync(join(configDir(env), 'node_modules/@opencode-ai/plugin'))

/**
 * A variable that shortens that wait: without a network, npm's retries hold the install up for a minute. Our plugins
 * take the variable away again, so that the agent's own commands don't get it.
 */
export const retriesVariable = 'npm_config_fetch_retries'
export const retriesMark = 'ORVANE_NO_FETCH_RETRIES'

export function pluginEnv(env: Environment, file: string): Environment {
  const isChosen = Object.keys(env).some((name) => name.toLowerCase() === retriesVariable)
  const noRetries = !isChosen && { [retriesVariable]: '0', [retriesMark]: '1' }
  return { ...noRetries, ...launchConfigEnv(env, { plugin: [pathToFileURL(file).href] }) }
}
