import type { AdvertisedAuthMethod } from '#common/agents/auth-methods.ts'
import type { StoredFormValues } from '#common/agents/sign-in.ts'
import { CodedError, invalidRequest } from '#common/server/coded-error.ts'
import { requireAdapter, type AgentAdapterId, type Environment } from '#backend/agents/adapters/agent-adapter.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { scopeOfSlot } from '../accounts.ts'
import type { AccountListener } from '../accounts/account-scopes.ts'
import { AdapterAuthRequiredError } from '../launch-errors.ts'
import type { AgentSignIns } from '../sign-ins.ts'
import { SignInUnknownError } from '#backend/agents/adapters/shared/sign-in-unknown.ts'
import { readableForForm } from '../readiness/stored-secrets.ts'
import {
  signInUnknown,
  createAuthChecks,
  type AuthChecks,
  type AuthChecksOptions,
  type UsageOwnerListener,
} from './auth-checks.ts'
import { createAuthStates, type AuthState } from './auth-states.ts'
import { readLoginMtime, writePushedLogin } from './pushed-login.ts'

type AccountId = string | null
type ForAccount<Answer> = (adapterId: AgentAdapterId, accountId: AccountId) => Answer

/** Knows whether each account of each agent is signed in, and announces every change with `adapter-auth-changed`. */
export interface AdapterAuthService extends AgentSignIns, AuthChecks {
  isSignedOut: ForAccount<boolean>
  /** What the agent said when it last refused the account's sign-in. */
  refusalOf: ForAccount<string | undefined>
  /** Replaces the stored sign-in variables. The account counts as signed in afterwards. */
  setAdapterAuthEnv: (adapterId: AgentAdapterId, variables: Environment, accountId: AccountId) => void
  getAdapterAuthFormValues: (
    adapterId: AgentAdapterId,
    methodId: string,
    accountId: AccountId,
  ) => StoredFormValues | null
  /** Notes that the program has stored a login. */
  recordLogin: ForAccount<void>
  /**
   * Notes that a sign-in program has ended. Answers whether `verify` found a login, with nothing else having changed
   * meanwhile.
   */
  settleSignInProgram: (adapterId: AgentAdapterId, accountId: AccountId, verify?: LoginVerifier) => Promise<boolean>
  /** Asks the program again, and believes it also after a refusal: the user says that they have signed in. */
  revalidateAdapterLogin: ForAccount<Promise<boolean>>
  clearAdapterAuth: ForAccount<Promise<void>>
  /**
   * Answers a function that signs the program out of the account's home. It works also after the account itself is
   * gone.
   */
  prepareProgramSignOut: ForAccount<() => Promise<void>>
  pushAdapterAuthCache: (
    adapterId: AgentAdapterId,
    json: string,
    expectedMtime: number | undefined,
    accountId: AccountId,
  ) => Promise<void>
  getAdapterAuthCacheMtime: ForAccount<Promise<number | null>>
  /** Calls the listener after every announcement and every read of a status. */
  onObserved: (listener: AccountListener) => () => void
  onUsageOwner: (listener: UsageOwnerListener) => () => void
  /** Registers `end`, which stops a sign-in that is under way when the back end shuts down. */
  onShutdown: (end: () => Promise<unknown>) => () => void
}

type LoginVerifier = (env: Environment) => Promise<boolean>

export type AdapterAuthServiceOptions = Omit<AuthChecksOptions, 'states' | 'onObserved' | 'onUsageOwner'> & {
  events: BackendEventEmitter
}

const addingTo =
  <Listener>(listeners: Set<Listener>) =>
  (listener: Listener) => {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }

export function createAdapterAuthService(options: AdapterAuthServiceOptions): AdapterAuthService {
  const { getAdapterMap, accounts, authEnv, programs, preflight, logger } = options
  const { scopes } = accounts
  const methods = new Map<AgentAdapterId, readonly AdvertisedAuthMethod[]>()
  const observers = new Set<AccountListener>()
  const ownerObservers = new Set<UsageOwnerListener>()
  const ends = new Set<() => Promise<unknown>>()
  const onObserved: AccountListener = (...account) => observers.forEach((observe) => observe(...account))
  const onUsageOwner: UsageOwnerListener = (...owner) => ownerObservers.forEach((observe) => observe(...owner))
  const states = createAuthStates({ ...options, onChanged: scopes.identityMaybeChanged, onObserved })
  const checks = createAuthChecks({ ...options, states, onObserved, onUsageOwner })

  const adapterOf = (adapterId: AgentAdapterId) => requireAdapter(getAdapterMap(), adapterId)
  const forRead: ForAccount<AuthState> = (id, accountId) => states.of(adapterOf(id).id, scopes.scope(id, accountId))
  const forWrite: ForAccount<AuthState> = (id, accountId) => states.of(adapterOf(id).id, scopes.forWrite(id, accountId))
  const ofSlot = (slot: string) => {
    const { adapterId, accountId } = scopeOfSlot(slot)
    return states.of(adapterId, accountId)
  }
  const forgetFacts = ({ adapterId, accountId }: AuthState) =>
    adapterOf(adapterId).forgetSignInFacts?.(accounts.envOf(adapterId, accountId))

  function recordWrite(state: AuthState, authenticated: boolean): void {
    state.writes++
    state.refusal = undefined
    state.awaitsIdentityCheck = false
    forgetFacts(state)
    states.announce(state, { authenticated })
  }

  function recordSignedIn(slot: string): void {
    const state = ofSlot(slot)
    if (state.awaitsLanding) states.announce(state, { authenticated: true })
  }

  function recordNeedsSignIn(slot: string, refusal?: string): void {
    const state = ofSlot(slot)
    // Only news is announced: listeners answer with probes, which are refused again.
    const isNews = !state.isRefused || (refusal !== undefined && state.refusal === undefined)
    if (isNews) states.announce(state, { authenticated: false, quiet: true, refusal })
    if (refusal === undefined) state.awaitsLanding = true
  }

  const checkSignIn: AdapterAuthService['checkSignIn'] = async (adapter, id, { anew = false } = {}) => {
    const state = states.of(adapter.id, scopes.scope(adapter.id, id))
    const { accountId, slot, writes } = state
    const extraEnv = accounts.spawnEnv(adapter.id, accountId)
    try {
      const request = { cacheKey: slot, accountId, extraEnv, bypassCache: anew }
      const hasChecked = await preflight.preflightAdapterAuth(adapter, (one) => methods.get(one), logger, request)
      if (hasChecked && state.writes === writes) recordSignedIn(slot)
      return { is: 'yes' }
    } catch (err) {
      if (err instanceof SignInUnknownError) return { is: 'unknown', reason: err.message }
      if (!(err instanceof AdapterAuthRequiredError)) throw err
      if (state.writes === writes) recordNeedsSignIn(slot)
      return { is: 'no', refusal: err }
    }
  }

  const prepareProgramSignOut: AdapterAuthService['prepareProgramSignOut'] = (adapterId, accountId) => {
    const adapter = getAdapterMap().get(adapterId)
    const env = { ...accounts.envOf(adapterId, accountId) }
    // With them, the program would try to sign out of the variables instead of its own login.
    for (const name of authEnv.listNames(adapterId, accountId)) delete env[name]
    return async () => {
      await programs.ready()
      await adapter?.logout?.(env, () => programs.stamp(adapter).path)
    }
  }

  /**
   * Fails when the program still has a login: some can only be signed out in their own screens. A program with a
   * `logout` is not checked, because that fails by itself.
   */
  async function assertNoLoginLeft({ adapterId, accountId }: AuthState): Promise<void> {
    const { name, logout, checkSignInLanded, isAuthenticated } = adapterOf(adapterId)
    const hasLogin = logout ? undefined : (checkSignInLanded ?? isAuthenticated)
    if (!(await hasLogin?.(accounts.envOf(adapterId, accountId), { accountId }))) return
    const message = `${name} is still signed in, with a login that Orvane doesn't keep. Sign out in ${name} itself.`
    throw new CodedError('sign_out_failed', message, { kind: 'conflict' })
  }

  function loginFileOf({ adapterId, accountId }: AuthState): string {
    const { loginFile } = adapterOf(adapterId)
    if (!loginFile) throw invalidRequest(`Adapter ${adapterId} does not take a login from another computer`)
    return loginFile(accounts.envOf(adapterId, accountId))
  }

  return {
    ...checks,
    advertisedMethods: (adapterId) => methods.get(adapterId),
    rememberAdvertisedMethods: (adapterId, advertised) => void methods.set(adapterId, advertised),
    generation: (slot) => ofSlot(slot).changes,
    recordSignedIn,
    recordNeedsSignIn,
    recordAccepted(slot) {
      const state = ofSlot(slot)
      if (state.refusal !== undefined) states.announce(state, { authenticated: true })
    },
    checkSignIn,
    async assertSignedIn(adapter, accountId) {
      const signIn = await checkSignIn(adapter, accountId)
      if (signIn.is === 'no') throw signIn.refusal
    },
    async shutdown() {
      await Promise.allSettled([...ends].map((end) => end()))
    },

    isSignedOut: (adapterId, accountId) => forRead(adapterId, accountId).isRefused,
    refusalOf: (adapterId, accountId) => forRead(adapterId, accountId).refusal,

    setAdapterAuthEnv(adapterId, variables, id) {
      const state = forWrite(adapterId, id)
      scopes.assertUsable(adapterId, state.accountId)
      // What an earlier method stored would take this one's requests elsewhere.
      const earlier = authEnv.listNames(adapterId, state.accountId).map((name) => [name, ''])
      authEnv.set(adapterId, { ...Object.fromEntries(earlier), ...variables }, state.accountId)
      recordWrite(state, true)
    },
    listAdapterAuthEnvNames(adapterId, id) {
      const { accountId, hidesVariables } = forRead(adapterId, id)
      return hidesVariables ? [] : authEnv.listNames(adapterId, accountId)
    },
    getAdapterAuthFormValues: (adapterId, methodId, id) =>
      adapterOf(adapterId).signInForm?.read(
        methodId,
        readableForForm(authEnv.get(adapterId, forWrite(adapterId, id).accountId), adapterOf(adapterId).name),
      ) ?? null,

    recordLogin: (adapterId, accountId) => recordWrite(forWrite(adapterId, accountId), true),
    async settleSignInProgram(adapterId, id, verify) {
      const state = forWrite(adapterId, id)
      forgetFacts(state)
      state.awaitsIdentityCheck = true
      states.announce(state, { quiet: true })
      if (!verify) return false
      const { changes, writes } = state
      try {
        const isSignedIn = await verify(await checks.launchEnvOf(adapterOf(adapterId), state.accountId))
        if (!isSignedIn) return false
        // The page's own check may have seen the sign-in land first.
        if (state.changes !== changes || state.writes !== writes) return !state.isRefused
        recordWrite(state, true)
        return true
      } catch (err) {
        logger.debug('Terminal sign-in verification was inconclusive', { adapterId, err })
        return false
      }
    },
    async revalidateAdapterLogin(adapterId, id) {
      const state = forWrite(adapterId, id)
      const { writes } = state
      forgetFacts(state)
      const signIn = await checks.readSignIn(adapterId, id, { fresh: true })
      const authenticated = signIn.is === 'yes'
      if (signIn.is === 'unknown') throw signInUnknown(signIn.reason)
      if (state.writes === writes) states.announce(state, { authenticated, quiet: !authenticated })
      if (!authenticated) state.awaitsLanding = true
      return authenticated
    },

    prepareProgramSignOut,
    async clearAdapterAuth(adapterId, id) {
      const state = forWrite(adapterId, id)
      const signOut = prepareProgramSignOut(adapterId, state.accountId)
      state.writes++
      // The keys that Orvane keeps go also when the program holds on to its own login.
      authEnv.clear(adapterId, state.accountId)
      try {
        await signOut()
        await assertNoLoginLeft(state)
      } catch (err) {
        forgetFacts(state)
        states.announce(state, {})
        throw err
      }
      recordWrite(state, false)
    },

    async pushAdapterAuthCache(adapterId, json, expectedMtime, id) {
      const state = forWrite(adapterId, id)
      await accounts.awaitReady(adapterId, state.accountId)
      await writePushedLogin(loginFileOf(state), json, expectedMtime)
      recordWrite(state, true)
    },
    getAdapterAuthCacheMtime: async (adapterId, id) => readLoginMtime(loginFileOf(forWrite(adapterId, id))),

    onObserved: addingTo(observers),
    onUsageOwner: addingTo(ownerObservers),
    onShutdown: addingTo(ends),
  }
}
