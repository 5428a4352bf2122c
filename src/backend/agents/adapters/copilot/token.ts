import { join } from 'node:path'
import { recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import type { Environment } from '../agent-adapter.ts'
import { homeOf } from '../shared/stored-files.ts'
import { readCopilotConfig } from './home.ts'

/** The variable that holds the token of a named account. */
export const tokenVariable = 'COPILOT_GITHUB_TOKEN'

/** The variables that may hold a token, in the order in which the program looks at them. */
export const tokenVariables = [tokenVariable, 'GH_TOKEN', 'GITHUB_TOKEN']

export type CopilotToken =
  | { kind: 'token'; token: string; source: 'account' | 'env' | 'config' }
  | { kind: 'none' | 'other-host' }
  | { kind: 'unreadable'; source: 'gh' | 'keychain' | 'unknown' }

/** The user who signed in last with `copilot login`. */
export function lastUserOf(config: JsonRecord): { host: string; login: string } | undefined {
  const user = recordOf(config.lastLoggedInUser ?? config.last_logged_in_user)
  const [host, login] = [textOf(user?.host), textOf(user?.login)]
  return host && login ? { host, login } : undefined
}

/** The GitHub token that the program runs with, or why it cannot be had. */
export async function resolveCopilotToken(
  env: Environment,
  accountId: string | null,
  { platform = process.platform }: { platform?: NodeJS.Platform } = {},
): Promise<CopilotToken> {
  const given = (accountId === null ? tokenVariables : [tokenVariable]).map((name) => env[name]?.trim()).find(Boolean)
  if (given) return { kind: 'token', token: given, source: accountId === null ? 'env' : 'account' }
  if (accountId !== null) return { kind: 'none' }

  const config = await readCopilotConfig(env).catch(() => undefined)
  if (!config) return { kind: 'unreadable', source: 'unknown' }
  const user = lastUserOf(config)
  if (!user) return (await readGhHostsUser(env)) ? { kind: 'unreadable', source: 'gh' } : { kind: 'none' }
  if (!/^(https:\/\/)?github\.com\/?$/.test(user.host)) return { kind: 'other-host' }
  const token = textOf(recordOf(config.copilotTokens ?? config.copilot_tokens)?.[`${user.host}:${user.login}`])
  if (token) return { kind: 'token', token, source: 'config' }
  return { kind: 'unreadable', source: platform === 'darwin' ? 'keychain' : 'unknown' }
}

function ghConfigDir(env: Environment): string {
  if (env.GH_CONFIG_DIR) return env.GH_CONFIG_DIR
  if (env.XDG_CONFIG_HOME) return join(env.XDG_CONFIG_HOME, 'gh')
  return process.platform === 'win32' && env.APPDATA
    ? join(env.APPDATA, 'GitHub CLI')
    : join(homeOf(env), '.config', 'gh')
}

/** Who the GitHub CLI is signed in as on the public host. Copilot falls back on that login. */
export async function readGhHostsUser(env: Environment): Promise<string | null> {
  const text = await readOutsideText(join(ghConfigDir(env), 'hosts.yml')).catch(() => '')
  let block: { indent?: number } | undefined
  for (const line of text.split(/\r?\n/)) {
    if (/^\s*(#|$)/.test(line)) continue
    const indent = line.search(/\S/)
    if (indent === 0) block = /^github\.com:\s*(#.*)?$/.test(line) ? {} : undefined
    else if (block && (block.indent ??= indent) === indent && line.startsWith('user:', indent)) {
      return (
        line
          .slice(indent + 'user:'.length)
          .trim()
          .replace(/^(["'])(.*)\1$/, '$2')
          .trim() || null
      )
    }
  }
  return null
}
