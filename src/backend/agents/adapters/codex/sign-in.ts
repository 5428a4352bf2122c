import { join } from 'node:path'
import type { AgentIdentity } from '#common/agents/sign-in.ts'
import { parseJson, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { runAgentProgram } from '#backend/agents/launch/discovery/agent-program.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import { readOutsideTextSync } from '#backend/foundation/files/outside-files.ts'
import type { Environment } from '../agent-adapter.ts'
import type { SignInMembers } from '../members/sign-in.ts'
import { signOutFailure } from '../shared/sign-out-failure.ts'
import { readTomlFile } from '../shared/toml/file.ts'
import { tomlString } from '../shared/toml/values.ts'
import { readChatOverrides } from './config/overrides.ts'
import { codexHome, configFileIn, loginVariables } from './home.ts'

const authClaim = 'https://api.openai.com/auth'
const logoutTimeoutMs = 15_000
const planLabels = new Map(
  ['Free', 'Go', 'Plus', 'Pro', 'Team', 'Business', 'Enterprise', 'Edu'].map((label) => [label.toLowerCase(), label]),
)

const loginFile = (env: Environment) => join(codexHome(env), 'auth.json')

/** The stored login; empty when there is none, undefined when it cannot be read. */
function readLogin(env: Environment): JsonRecord | undefined {
  try {
    return recordOf(parseJson(readOutsideTextSync(loginFile(env))))
  } catch (err) {
    return isMissing(err) ? {} : undefined
  }
}

export function readTokens(env: Environment) {
  const tokens = recordOf(readLogin(env)?.tokens)
  return { access: textOf(tokens?.access_token), id: textOf(tokens?.id_token), accountId: textOf(tokens?.account_id) }
}

const claimsOf = (token = '') =>
  recordOf(parseJson(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString())) ?? {}

export function readCodexAuthState(env: Environment): 'authenticated' | 'unauthenticated' | 'indeterminate' {
  const login = readLogin(env)
  if (!login) return 'indeterminate'
  return textOf(login.OPENAI_API_KEY) || textOf(recordOf(login.tokens)?.access_token)
    ? 'authenticated'
    : 'unauthenticated'
}

/** How the program gets at a model, by its configuration; undefined when that cannot be read. */
function readAccess(env: Environment) {
  try {
    const [root] = readTomlFile(configFileIn(codexHome(env)))
    const setting = (key: string) => textOf(readChatOverrides(env)?.[key]) ?? tomlString(root?.entries.get(key))
    return {
      hasOwnProvider: (env.MODEL_PROVIDER || setting('model_provider') || 'openai') !== 'openai',
      // A profile may name a provider, and a login may lie in the keyring.
      isUnsure: setting('profile') !== undefined || (setting('cli_auth_credentials_store') ?? 'file') !== 'file',
    }
  } catch {
    return undefined
  }
}

export const hasOwnProvider = (env: Environment) => readAccess(env)?.hasOwnProvider === true

/** Whether the account's usage is limited by a plan. */
export function hasPlanUsage(env: Environment): boolean {
  return readTokens(env).access !== undefined || (readCodexAuthState(env) !== 'authenticated' && !hasOwnProvider(env))
}

const isSignedIn = async (env: Environment) =>
  readCodexAuthState(env) === 'authenticated' || hasOwnProvider(env) || loginVariables.some((name) => env[name])

/** Whether the account may be signed in: false only when the program is sure to be signed out. */
const mayBeSignedIn = async (env: Environment) =>
  (await isSignedIn(env)) || readCodexAuthState(env) === 'indeterminate' || (readAccess(env)?.isUnsure ?? true)

function readIdentity(env: Environment): AgentIdentity | null {
  const claims = claimsOf(readTokens(env).id)
  const label = textOf(claims.email)
  const detail = planLabels.get(textOf(recordOf(claims[authClaim])?.chatgpt_plan_type) ?? '')
  return label ? { label, ...(detail && { detail }) } : null
}

export function readUsageIdentity(env: Environment): string | null {
  const { access, accountId } = readTokens(env)
  const userId = textOf(recordOf(claimsOf(access)[authClaim])?.chatgpt_user_id)
  return accountId && userId ? JSON.stringify([accountId, userId]) : null
}

const deviceCode = 'chat-gpt-device-code'

export const signInMembers = {
  checkAuthenticated: mayBeSignedIn,
  checkSignInLanded: mayBeSignedIn,
  isAuthenticated: isSignedIn,
  readIdentity,
  loginFile,
  async logout(env, programPath) {
    const path = programPath()
    if (path) await runAgentProgram(path, ['logout'], { env, timeoutMs: logoutTimeoutMs })
    // With a configuration that it can't read, the program keeps its login.
    if (readCodexAuthState(env) === 'authenticated') throw signOutFailure('Codex', 'codex logout')
  },
  agentAuthInputs: { 'api-key': { vars: [{ name: 'CODEX_API_KEY', label: 'API key' }] } },
  filterAuthMethods: (methods) => [
    ...methods.filter(({ id }) => id !== deviceCode),
    { id: deviceCode, name: 'ChatGPT (device code)', description: 'Enter a one-time code in any browser' },
  ],
  // The browser must reach the program on this computer's own address.
  describeAuthMethod: ({ id }) => (id === 'chat-gpt' ? { bindings: ['local'] } : null),
  signInSpecs: {
    'chat-gpt': { kind: 'browser', args: ['login'] },
    [deviceCode]: {
      kind: 'device-code',
      args: ['login', '--device-auth'],
      userCodePattern: /\b[A-Z\d]{4}-[A-Z\d]{4,6}\b/,
    },
  },
} satisfies SignInMembers
