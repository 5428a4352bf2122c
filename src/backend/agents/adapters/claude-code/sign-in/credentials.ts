/*
 * Finds an account's Claude login. The credentials file comes first, then a token from the
 * environment, and on macOS the keychain last. All three sources end in the same shape, where null
 * stands for an expiry that isn't known.
 */
import { hash } from 'node:crypto'
import { join } from 'node:path'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import { finiteNumberOf, parseJson, recordOf, textOf } from '#common/json/read.ts'
import { runExecFile } from '#backend/foundation/processes/run-program.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import { claudeConfigDir } from '../home.ts'

export interface ClaudeCredentials {
  accessToken: string
  /** When the login expires, in milliseconds. */
  expiresAt: number | null
  hasRefreshToken: boolean
  refreshTokenExpiresAt: number | null
}

const keychainTimeoutMs = 5000

export const credentialsPath = (env: Environment) => join(claudeConfigDir(env), '.credentials.json')

/**
 * A lone token tells nothing about its expiry or about refreshing.
 */
const bare = (accessToken: string): ClaudeCredentials => ({
  accessToken,
  expiresAt: null,
  hasRefreshToken: false,
  refreshTokenExpiresAt: null,
})

function normalise(stored: unknown): ClaudeCredentials | null {
  // The login may be nested under `claudeAiOauth` or be the stored record itself.
  const login = recordOf(recordOf(stored)?.claudeAiOauth ?? stored)
  const accessToken = textOf(login?.accessToken)
  if (!login || !accessToken) return null
  return {
    accessToken,
    expiresAt: finiteNumberOf(login.expiresAt) ?? null,
    hasRefreshToken: textOf(login.refreshToken) !== undefined,
    refreshTokenExpiresAt: finiteNumberOf(login.refreshTokenExpiresAt) ?? null,
  }
}

export async function readClaudeCredentials(env: Environment, now: number): Promise<ClaudeCredentials | null> {
  const ofFile = normalise(parseJson(await readOutsideText(credentialsPath(env)).catch(() => '')))
  // A login without an expiry counts as valid; one that expires exactly now doesn't.
  if (ofFile && (ofFile.expiresAt ?? Infinity) > now) return ofFile
  if (env.CLAUDE_CODE_OAUTH_TOKEN) return bare(env.CLAUDE_CODE_OAUTH_TOKEN)
  const user = env.USER || process.env.USER
  // An expired login from the file is still returned when no token is set, so the caller sees its
  // expiry and whether it has a refresh token. The keychain is asked only if the file held no
  // login.
  if (ofFile || process.platform !== 'darwin' || !user) return ofFile
  // Each folder has an item of its own. Falling back to the default one would answer another account's login.
  const suffix = env.CLAUDE_CONFIG_DIR ? `-${hash('sha256', env.CLAUDE_CONFIG_DIR.normalize()).slice(0, 8)}` : ''
  // With a folder of its own, the item's name ends in a hyphen and the first eight hex digits of
  // the SHA-256 of the folder's path.
  return readKeychainCredentials(user, `Claude Code-credentials${suffix}`)
}

export async function readKeychainCredentials(account: string, service: string): Promise<ClaudeCredentials | null> {
  const args = ['find-generic-password', '-a', account, '-w', '-s', service]
  // With `-w`, the tool prints only the item's password.
  const { exitCode, stdout } = await runExecFile('/usr/bin/security', args, keychainTimeoutMs)
  if (exitCode !== 0) return null
  const text = stdout.trim()
  const stored = parseJson(text)
  if (stored !== undefined) return normalise(stored)
  // Text that isn't JSON is taken as the token itself if it has at least ten characters, all of
  // them letters, digits, `_`, `.` or `-`.
  return /^[\w.-]{10,}$/.test(text) ? bare(text) : null
}
