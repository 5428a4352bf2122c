import { readdirSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Environment } from '../agent-adapter.ts'
import { homeOf } from '../shared/stored-files.ts'

export const openCodeId = 'opencode'

/**
 * How long a folder's listing is not trusted after a change: the folder may change again without its time showing it.
 */
const settlingMs = 2000

const listings = new Map<string, { modifiedAt: number; paths: string[] }>()

/** The folder that holds an account's logins and conversations. OpenCode follows XDG on every system. */
export const dataDir = (env: Environment) => join(env.XDG_DATA_HOME || join(homeOf(env), '.local', 'share'), 'opencode')

export const configDir = (env: Environment) => join(env.XDG_CONFIG_HOME || join(homeOf(env), '.config'), 'opencode')

/** The databases of the account: each release channel but the stable one has its own. */
export function databasePaths(env: Environment): string[] {
  const chosen = env.OPENCODE_DB ?? process.env.OPENCODE_DB
  if (chosen) return chosen === ':memory:' ? [] : [resolve(dataDir(env), chosen)]
  const folder = dataDir(env)
  try {
    const modifiedAt = statSync(folder).mtimeMs
    const known = listings.get(folder)
    if (known?.modifiedAt === modifiedAt) return known.paths
    const names = readdirSync(folder).filter((name) => /^opencode(-.+)?\.db$/.test(name))
    const paths = names.sort((a, b) => a.length - b.length).map((name) => join(folder, name))
    if (Date.now() - modifiedAt > settlingMs) listings.set(folder, { modifiedAt, paths })
    return paths
  } catch {
    listings.delete(folder)
    return []
  }
}

/** The database that this version of the program uses. A channel's builds are numbered `0.0.0-CHANNEL-TIME`. */
export function runtimeDatabase(env: Environment, cliVersion: string | null): string | undefined {
  if (env.OPENCODE_DB ?? process.env.OPENCODE_DB) return databasePaths(env)[0]
  const channel = /^0\.0\.0-([\w.-]+)-\d+$/.exec(cliVersion ?? '')?.[1]
  const hasOwn = channel && !['latest', 'beta', 'prod'].includes(channel) && !env.OPENCODE_DISABLE_CHANNEL_DB
  return join(dataDir(env), hasOwn ? `opencode-${channel}.db` : 'opencode.db')
}

export const forgetListings = () => listings.clear()
