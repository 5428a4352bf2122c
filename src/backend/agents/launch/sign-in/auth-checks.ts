import { hash } from 'node:crypto'
import type { AdapterAuthStatus } from '#common/agents/sign-in.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { errorMessage } from '#common/text/error-message.ts'
import {
  requireAdapter,
  type AgentAdapter,
  type AgentAdapterId,
  type Environment,
  type GetAdapterMap,
} from '#backend/agents/adapters/agent-adapter.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AccountPlaces } from '../accounts/account-places.ts'
import type { AccountListener } from '../accounts/account-scopes.ts'
import type { AgentAuthEnvStore } from '../auth-environment.ts'
import type { AuthPreflight } from '../auth-preflight.ts'
import type { AgentPrograms } from '../discovery/program-lookup.ts'
import { requireOpen } from '../readiness/stored-secrets.ts'
import type { LaunchCommands } from '../launch-command.ts'
import type { AuthState, AuthStates, ShownSignIn } from './auth-states.ts'

type AccountId = string | null
export type UsageOwnerListener = (adapterId: AgentAdapterId, accountId: AccountId, owner: string | null) => void

export const signInUnknown = (reason: string) => new CodedError('sign_in_unknown', reason, { kind: 'unavailable' })

/** Asks agent programs whether they are signed in, and as whom. */
export interface AuthChecks {
  /** Looks at the login anew each time, and announces a sign-in that has landed. */
  checkAdapterAuth: (adapterId: AgentAdapterId, accountId?: AccountId) => Promise<boolean>
  /** The sign-in state that is shown. `unknown` when the program gives no answer. */
  readSignIn: (adapterId: AgentAdapterId, accountId?: AccountId, opts?: { fresh?: boolean }) => Promise<ShownSignIn>
  /** Whether the account is signed in; fails where nobody can tell. */
  isAdapterAuthenticated: (adapterId: AgentAdapterId, accountId?: AccountId) => Promise<boolean>
  getAdapterAuthStatus: (adapterId: AgentAdapterId, accountId?: AccountId) => Promise<AdapterAuthStatus>
  readAccountIdentity: (adapterId: AgentAdapterId, accountId: AccountId) => Promise<Partial<AdapterAuthStatus>>
  /** The environment of a launch under the account. Fails when the program that the user chose is missing. */
  launchEnvOf: (adapter: AgentAdapter, accountId: AccountId) => Promise<Environment>
}

export interface AuthChecksOptions {
  getAdapterMap: GetAdapterMap
  accounts: AccountPlaces
  authEnv: AgentAuthEnvStore
  programs: AgentPrograms
  launchCommands: LaunchCommands
  preflight: AuthPreflight
  states: AuthStates
  onObserved: AccountListener
  onUsageOwner: UsageOwnerListener
  logger: ScopedLogger
}

const shown = (isSignedIn: boolean): ShownSignIn => ({ is: isSignedIn ? 'yes' : 'no' })
const cacheLifetimeMs = 30_000
const completionGapMs = 300_000

export function createAuthChecks(options: AuthChecksOptions): AuthChecks {
  const { getAdapterMap, accounts, authEnv, programs, launchCommands, preflight, states, logger } = options
  const { scopes } = accounts

  function open(adapterId: AgentAdapterId, accountId: AccountId) {
    const adapter = requireAdapter(getAdapterMap(), adapterId)
    return { adapter, state: states.of(adapterId, scopes.scope(adapterId, accountId)) }
  }
  const cachedAnswer = ({ cached }: AuthState) => (cached && cached.expiresAt > Date.now() ? cached.value : undefined)
  const cache = (state: AuthState, value: boolean) =>
    (state.cached = { value, expiresAt: Date.now() + cacheLifetimeMs })

  async function launchEnvOf(adapter: AgentAdapter, accountId: AccountId): Promise<Environment> {
    await programs.ready()
    const extraEnv = accounts.spawnEnv(adapter.id, accountId)
    return launchCommands.buildAgentEnv(adapter, launchCommands.buildLaunchCommand(adapter), { accountId, extraEnv })
  }

  function recheckIdentity(state: AuthState): void {
    if (!state.awaitsIdentityCheck) return
    state.awaitsIdentityCheck = false
    scopes.identityMaybeChanged(state.adapterId, state.accountId)
  }

  async function ask(adapter: AgentAdapter, scopeOf: () => AccountId): Promise<ShownSignIn> {
    try {
      const accountId = scopeOf()
      return shown(await adapter.isAuthenticated!(await launchEnvOf(adapter, accountId), { accountId }))
    } catch (err) {
      logger.debug('sign-in state not read', { adapterId: adapter.id, err })
      return { is: 'unknown', reason: errorMessage(err) }
    }
  }

  const readSignIn: AuthChecks['readSignIn'] = async (adapterId, accountId = null, opts) => {
    const { adapter, state } = open(adapterId, accountId)
    if (!adapter.isAuthenticated) return { is: 'no' }
    if (opts?.fresh) return ask(adapter, () => scopes.forWrite(adapterId, accountId))
    if (state.isRefused) return { is: 'no' }
    const known = cachedAnswer(state)
    if (known !== undefined) return shown(known)
    if (state.read) return state.read
    const read: Promise<ShownSignIn> = ask(adapter, () => state.accountId).then((signIn) => {
      if (state.read !== read) return signIn
      state.read = undefined
      if (signIn.is === 'yes') recheckIdentity(state)
      // No answer is asked for again the next time.
      if (signIn.is !== 'unknown') cache(state, signIn.is === 'yes')
      return signIn
    })
    state.read = read
    return read
  }

  const isAdapterAuthenticated: AuthChecks['isAdapterAuthenticated'] = async (adapterId, accountId) => {
    const signIn = await readSignIn(adapterId, accountId)
    if (signIn.is === 'unknown') throw signInUnknown(signIn.reason)
    return signIn.is === 'yes'
  }

  async function completeStoredIdentity(adapter: AgentAdapter, state: AuthState): Promise<void> {
    if (!adapter.completeStoredIdentity) return
    const { adapterId, accountId, lastCompletion: last } = state
    const digestOf = (values: Environment) => hash('sha256', JSON.stringify(values, Object.keys(values).toSorted()))
    const secrets = authEnv.get(adapterId, accountId)
    if (secrets.is !== 'open') return
    const stored = secrets.variables
    const digest = digestOf(stored)
    if (last?.digest === digest && Date.now() - last.at < completionGapMs) return
    state.lastCompletion = { digest, at: Date.now() }
    const completed = await adapter.completeStoredIdentity(stored)
    if (!completed) return
    state.lastCompletion = undefined
    const now = authEnv.get(adapterId, accountId)
    if (now.is !== 'open' || digestOf(now.variables) !== digest) return
    authEnv.set(adapterId, completed, accountId)
    options.onObserved(adapterId, accountId)
  }

  const readAccountIdentity: AuthChecks['readAccountIdentity'] = async (adapterId, id) => {
    const { adapter, state } = open(adapterId, id)
    const { accountId } = state
    if (!adapter.readIdentity && !adapter.readAuthState) return { identity: null }
    await completeStoredIdentity(adapter, state).catch((err: unknown) =>
      logger.warn('completeStoredIdentity failed', { adapterId, err }),
    )
    let answer: Partial<AdapterAuthStatus>
    try {
      await programs.ready()
      // Without the account's own keys, the program would tell of another login.
      requireOpen(authEnv.get(adapterId, accountId), adapter.name)
      const env = accounts.envOf(adapterId, accountId)
      answer = adapter.readAuthState
        ? await adapter.readAuthState(env, { accountId })
        : { identity: await adapter.readIdentity!(env, { accountId }) }
    } catch (err) {
      logger.warn('readAccountIdentity failed', { adapterId, err })
      answer = adapter.readAuthState ? { identity: null, usageOwner: null } : { identity: null }
    }
    if (adapter.readAuthState) options.onUsageOwner(adapterId, accountId, answer.usageOwner ?? null)
    return answer
  }

  return {
    launchEnvOf,
    readSignIn,
    isAdapterAuthenticated,
    readAccountIdentity,

    async checkAdapterAuth(adapterId, id = null) {
      const { adapter, state } = open(adapterId, id)
      if (adapter.terminalAuthRequiresSuccessMarker) return false
      if (!adapter.checkAuthenticated) return true
      const { accountId, writes } = state
      const env = await launchEnvOf(adapter, accountId).catch(() => accounts.envOf(adapterId, accountId))
      const passes = await (adapter.checkSignInLanded ?? adapter.checkAuthenticated)(env, { accountId })
      if (state.writes !== writes) return passes
      if (!passes) {
        state.awaitsLanding = true
        return false
      }
      if (cachedAnswer(state) === true && !state.awaitsLanding) recheckIdentity(state)
      else if (!state.isRefused || state.awaitsLanding) states.announce(state, { authenticated: true })
      // A login that was refused passes every look at its file.
      else states.announce(state, { quiet: true })
      preflight.recordPreflightSuccess(state.slot, programs.stamp(adapter))
      cache(state, true)
      return true
    },

    async getAdapterAuthStatus(adapterId, accountId = null) {
      const { adapter, state } = open(adapterId, accountId)
      const [{ identity = null, usageOwner, authenticated: told }, read] = await Promise.all([
        readAccountIdentity(adapterId, accountId),
        !adapter.readAuthState && isAdapterAuthenticated(adapterId, accountId),
      ])
      if (adapter.readAuthState && told === undefined) {
        throw signInUnknown(`Whether ${adapter.name} is signed in could not be read.`)
      }
      const authenticated = adapter.readAuthState ? told === true && !state.isRefused : read
      options.onObserved(adapterId, state.accountId)
      return {
        authenticated,
        identity,
        ...(usageOwner !== undefined && { usageOwner }),
        ...(!authenticated && state.refusal !== undefined && { refusal: { message: state.refusal } }),
      }
    },
  }
}
