import type { AdvertisedAuthMethod } from '#common/agents/auth-methods.ts'
import { compareVersions } from '#common/text/version-order.ts'
import { AgentRuntimeUnsupportedError } from '#backend/agents/launch/launch-errors.ts'
import type { Environment } from '../agent-adapter.ts'
import type { AccountOfCheck, SignInMembers } from '../members/sign-in.ts'
import { fetchGithubLogin, type GithubFetch } from './github.ts'
import { copilotId, hasOwnProvider, readCopilotConfig } from './home.ts'
import { lastUserOf, readGhHostsUser, resolveCopilotToken, tokenVariable } from './token.ts'

export const copilotName = 'GitHub Copilot'

const minimumVersion = '1.0'
/** The variable, stored beside a token, that tells whose it is. */
const loginVariable = 'ORVANE_COPILOT_LOGIN'

/** The client id of a GitHub OAuth application with the device flow. Without one, that sign-in is not offered. */
export const deviceClientIdOf = (env: NodeJS.ProcessEnv) => env.ORVANE_COPILOT_CLIENT_ID?.trim() ?? ''

const deviceMethod = { id: 'copilot-device', name: 'Sign in with GitHub', description: 'Enter a code at GitHub.' }
const loginMethod = { id: 'copilot-login', name: 'Sign in with the Copilot CLI', type: 'terminal', args: ['login'] }
const tokenMethod: AdvertisedAuthMethod = {
  id: 'copilot-token',
  name: 'Personal access token',
  description: 'A fine-grained token with the permission "Copilot Requests".',
  type: 'env_var',
  vars: [{ name: tokenVariable, label: 'Token' }],
}

/** Whether the account is signed in. A login that cannot be read counts: the program may well read it. */
const isSignedIn = async (env: Environment, { accountId }: AccountOfCheck) =>
  hasOwnProvider(env) || (await resolveCopilotToken(env, accountId)).kind !== 'none'

const readLastUser = async (env: Environment) => lastUserOf(await readCopilotConfig(env).catch(() => ({})))

export function signInMembers(fetch: GithubFetch, installedVersion: () => Promise<string | null>): SignInMembers {
  return {
    async checkAuthenticated(env, account) {
      const version = await installedVersion()
      if (version && compareVersions(version.split('-')[0]!, minimumVersion) < 0) {
        const tooOld = `Copilot CLI ${version} is too old. ACP support requires v${minimumVersion}.0 or newer.`
        const hint = 'Update it with "npm install --global @github/copilot".'
        throw new AgentRuntimeUnsupportedError(copilotId, copilotName, `${tooOld} ${hint}`)
      }
      // The check knows only the GitHub CLI's login for the public host.
      const usesOtherHost = account.accountId === null && Boolean(env.COPILOT_GH_HOST || env.GH_HOST)
      return usesOtherHost || isSignedIn(env, account)
    },
    checkSignInLanded: isSignedIn,
    isAuthenticated: isSignedIn,
    verifyTerminalLogin: async (env) => (await readLastUser(env)) !== undefined,
    async readIdentity(env, { accountId }) {
      const found = await resolveCopilotToken(env, accountId)
      const isGiven = accountId !== null || (found.kind === 'token' && found.source !== 'config')
      const stored = async () => (await readLastUser(env))?.login ?? readGhHostsUser(env)
      const label = isGiven ? env[tokenVariable] && env[loginVariable] : await stored()
      return label ? { label } : null
    },
    async completeStoredIdentity(stored) {
      const token = stored[tokenVariable]
      const login = token && !stored[loginVariable] && (await fetchGithubLogin(fetch, token))
      return login ? { ...stored, [loginVariable]: login } : null
    },
    filterAuthMethods: () => [...(deviceClientIdOf(process.env) ? [deviceMethod] : []), loginMethod, tokenMethod],
    describeAuthMethod({ id }) {
      if (id === deviceMethod.id) return { flow: deviceMethod.id, cancellable: true }
      // A named account is its token: its home is always given the normal home's login.
      return id === loginMethod.id ? { defaultAccountOnly: true } : null
    },
  }
}
