/*
 * Carries out sign-ins and tracks each as an attempt under a request id. `start` checks the
 * request, cancels the account's earlier attempt and sets the new one going; `wait` hands out the
 * promise of its outcome. Form, terminal and agent all settle that one promise, and so does a
 * cancellation, so whichever comes first decides. Since a cancellation can fall between any two
 * awaits, the steps that record a login look at the attempt's abort signal as well.
 */
import { randomUUID } from 'node:crypto'
import type { AuthMethodDescriptor } from '#common/agents/auth-methods.ts'
import type { AuthenticationOutcome, StartedAuthentication } from '#common/agents/sign-in.ts'
import { CodedError, invalidRequest } from '#common/server/coded-error.ts'
import { errorMessage } from '#common/text/error-message.ts'
import {
  requireAdapter,
  type AgentAdapter,
  type AgentAdapterId,
  type Environment,
} from '#backend/agents/adapters/agent-adapter.ts'
import type { AgentLaunching } from '../agent-launching.ts'
import { readableForForm } from '../readiness/stored-secrets.ts'
import { withAgentConnection } from './agent-connection.ts'
import type { AuthTerminalHost } from './auth-terminals.ts'
import type { SignInMethods } from './sign-in-methods.ts'

export interface AuthenticationRequest {
  adapterId: AgentAdapterId
  methodId: string
  vars: Environment
  accountId: string | null
  /** Whether the form was filled in on the back end's own computer. */
  isLocal: boolean
}

/** Sign-ins by one of an agent's methods: a form, a terminal, or the agent's own way. An account has one at a time. */
export interface Authentications {
  start: (request: AuthenticationRequest) => Promise<StartedAuthentication>
  wait: (adapterId: AgentAdapterId, requestId: string) => Promise<AuthenticationOutcome>
  cancel: (adapterId: AgentAdapterId, requestId: string) => Promise<void>
  /** Answers whether the sign-in in that terminal has worked. */
  confirmTerminal: (adapterId: AgentAdapterId, terminalId: string, accountId: string | null) => Promise<boolean>
  cancelForAccount: (adapterId: AgentAdapterId, accountId: string | null) => Promise<void>
  cancelAll: () => Promise<void>
}

interface Attempt {
  adapter: AgentAdapter
  accountId: string | null
  /**
   * Resolves once and ignores later answers, so a cancelled sign-in stays cancelled whatever its
   * program reports while closing.
   */
  outcome: PromiseWithResolvers<AuthenticationOutcome>
  cancelled: AbortController
  /**
   * Unset until the terminal has started, so a cancellation before that can't close it;
   * `signInInTerminal` then does.
   */
  terminalId?: string
  sawMarker?: true
  /** Resolves when the sign-in's program has gone. */
  running?: Promise<unknown>
}

const agentSignInTimeoutMs = 15 * 60_000

export function createAuthentications({
  launching: { getAdapterMap, accounts, authEnv, signIns },
  methods,
  terminals,
}: {
  launching: Pick<AgentLaunching, 'getAdapterMap' | 'accounts' | 'authEnv' | 'signIns'>
  methods: SignInMethods
  terminals: AuthTerminalHost
}): Authentications {
  /**
   * The sign-ins by request id. One that is over stays until the account's next one, so that a late question finds its
   * outcome.
   */
  const attempts = new Map<string, Attempt>()

  // The part of each callback before its `await` runs at once, so all the meant attempts are
  // aborted and settled before this function first yields. What it then waits for is the end of
  // their programs. `forget` also drops the attempts, after which `wait` no longer knows their
  // ids.
  async function cancelWhere(isMeant: (attempt: Attempt, requestId: string) => boolean, forget = false) {
    const meant = [...attempts].filter(([requestId, attempt]) => isMeant(attempt, requestId))
    const ends = meant.map(async ([requestId, { cancelled, outcome, terminalId, running }]) => {
      if (forget) attempts.delete(requestId)
      cancelled.abort()
      outcome.resolve({ status: 'cancelled' })
      await (terminalId ? terminals.closeTerminalAndWait(terminalId, { force: true }) : running)
    })
    await Promise.all(ends)
  }
  const cancelForAccount: Authentications['cancelForAccount'] = (adapterId, accountId) =>
    cancelWhere((attempt) => attempt.adapter.id === adapterId && attempt.accountId === accountId, true)

  // Makes an error an outcome, so that `wait` resolves with the message instead of rejecting.
  const failure = (err: unknown): AuthenticationOutcome => ({ status: 'failed', message: errorMessage(err) })

  // The adapter's own form comes first, and what it throws becomes an invalid request. If it
  // builds nothing, the method's list of variables decides.
  function formVariables(adapter: AgentAdapter, method: AuthMethodDescriptor, request: AuthenticationRequest) {
    const { vars, isLocal, accountId } = request
    try {
      const built = adapter.signInForm?.build(
        method.id,
        vars,
        readableForForm(authEnv.get(adapter.id, accountId), adapter.name),
        isLocal,
      )
      if (built) return built
    } catch (err) {
      throw invalidRequest(errorMessage(err))
    }
    // Only what the method asks for: any other variable could change what the agent's process runs.
    const asked = method.type === 'terminal' ? [] : (method.vars ?? [])
    return Object.fromEntries(
      asked.map(({ name, label, optional }) => {
        // If A is required and B optional, `{ A: ' k ', C: 'x' }` gives `{ A: 'k', B: '' }`: C is
        // dropped, and a blank A would be refused.
        const value = vars[name]?.trim() ?? ''
        if (!value && !optional) throw invalidRequest(`${label ?? name} is required.`)
        return [name, value]
      }),
    )
  }

  async function signInThroughAgent({ adapter, accountId, cancelled }: Attempt, methodId: string, vars: Environment) {
    const program = await methods.agentProgram(adapter, accountId)
    const signal = AbortSignal.any([cancelled.signal, AbortSignal.timeout(agentSignInTimeoutMs)])
    await withAgentConnection({ ...program, env: { ...program.env, ...vars } }, signal, (agent) =>
      agent.authenticate({ methodId }),
    )
    // The cancellation may arrive just as the agent answers. Throwing here keeps the login from
    // being recorded; the resulting failure is ignored, because the outcome is already
    // 'cancelled'.
    cancelled.signal.throwIfAborted()
    // Variables are stored after the agent has accepted them, whereas an 'env_var' method stores
    // them untried.
    if (Object.keys(vars).length > 0) signIns.setAdapterAuthEnv(adapter.id, vars, accountId)
    else signIns.recordLogin(adapter.id, accountId)
  }

  async function afterTerminalExit({
    adapter,
    accountId,
    cancelled,
    sawMarker,
  }: Attempt): Promise<AuthenticationOutcome> {
    const { terminalAuthRequiresSuccessMarker: needsMarker, verifyTerminalLogin } = adapter
    if (needsMarker && !sawMarker) {
      return failure('The sign-in program closed before confirming sign-in. Please try again.')
    }
    if (verifyTerminalLogin && cancelled.signal.aborted) return { status: 'cancelled' }
    // Looks at the signal after the check, as the user may cancel while it runs.
    const verify = async (env: Environment) => (await verifyTerminalLogin!(env)) && !cancelled.signal.aborted
    // For an adapter that needs the marker, the marker stands in for the check, so none is passed
    // on.
    const mayVerify = verifyTerminalLogin && !needsMarker
    const isSignedIn = await signIns.settleSignInProgram(adapter.id, accountId, mayVerify ? verify : undefined)
    return { status: isSignedIn ? 'authenticated' : 'unconfirmed' }
  }

  async function signInInTerminal(attempt: Attempt, method: AuthMethodDescriptor & { type: 'terminal' }) {
    const { adapter, accountId, outcome, cancelled } = attempt
    const program = await methods.signInProgram(adapter, method, accountId)
    let hasExited = false
    // Reads the attempt only when called, so a marker seen in the meantime counts.
    const onExit = () => void afterTerminalExit(attempt).catch(failure).then(outcome.resolve)
    const { terminalId } = await terminals.startAuthTerminal({
      ...program,
      adapterId: adapter.id,
      label: `Sign in to ${adapter.name}`,
      filterOutput: adapter.createSignInOutputFilter?.(),
      successPattern: method.successPattern,
      onAuthSuccess() {
        attempt.sawMarker = true
        if (cancelled.signal.aborted) return
        // A method that wants confirmation records nothing yet; `confirmTerminal` settles it
        // later.
        if (!method.successRequiresConfirmation) signIns.recordLogin(adapter.id, accountId)
        outcome.resolve({ status: method.successRequiresConfirmation ? 'unconfirmed' : 'authenticated' })
      },
      onProducerExit() {
        hasExited = true
        // The terminal host skips `onAuthExit` once the pattern was seen, so the exit is handled
        // here. Without a marker, doing it here too would run it twice.
        if (attempt.sawMarker) onExit()
      },
      onAuthExit: onExit,
      onAuthDispose() {
        // After an exit `afterTerminalExit` may still be checking the login, and 'cancelled' must
        // not get in before its answer.
        if (!hasExited) outcome.resolve({ status: 'cancelled' })
      },
    })
    attempt.terminalId = terminalId
    // A cancellation during the start found no `terminalId` to close.
    if (cancelled.signal.aborted) await terminals.closeTerminalAndWait(terminalId, { force: true })
    return terminalId
  }

  return {
    async start(request) {
      const adapter = requireAdapter(getAdapterMap(), request.adapterId)
      const accountId = accounts.scopes.forWrite(adapter.id, request.accountId)
      const method = (await methods.list(adapter)).find(({ id }) => id === request.methodId)
      if (!method) throw invalidRequest(`Unknown sign-in '${request.methodId}' for '${adapter.id}'`)
      if (method.defaultAccountOnly && accountId !== null) {
        throw invalidRequest(`${method.name} signs in only the default account of ${adapter.name}.`)
      }
      // Done before anything is cancelled, so a form with errors leaves the account's running
      // sign-in alone.
      const vars = formVariables(adapter, method, { ...request, accountId })
      // Not awaited until the new attempt is in the map. The search for earlier attempts has
      // already been made, so it misses the new one, while another `start` for this account in the
      // meantime finds and cancels it.
      const replaced = cancelForAccount(adapter.id, accountId)
      const requestId = randomUUID()
      const attempt: Attempt = {
        adapter,
        accountId,
        outcome: Promise.withResolvers(),
        cancelled: new AbortController(),
      }
      attempts.set(requestId, attempt)
      await replaced
      if (method.type === 'terminal') return { requestId, terminalId: await signInInTerminal(attempt, method) }
      if (method.type === 'env_var') signIns.setAdapterAuthEnv(adapter.id, vars, accountId)
      const signIn = method.type === 'agent' ? signInThroughAgent(attempt, method.id, vars) : Promise.resolve()
      // Not awaited: the caller gets the request id at once and learns the result from `wait`.
      // `failure` catches errors, so a cancellation can await `running` without a rejection.
      attempt.running = signIn.then(() => ({ status: 'authenticated' }) as const, failure).then(attempt.outcome.resolve)
      return { requestId }
    },

    async wait(adapterId, requestId) {
      const attempt = attempts.get(requestId)
      if (attempt?.adapter.id === adapterId) return attempt.outcome.promise
      throw new CodedError('unknown_sign_in', 'This sign-in is no longer under way.', { kind: 'not-found' })
    },

    // Keeps the attempt, so `wait` still answers 'cancelled'. An unknown id does nothing.
    cancel: (adapterId, requestId) => cancelWhere(({ adapter }, id) => id === requestId && adapter.id === adapterId),

    async confirmTerminal(adapterId, terminalId, id) {
      const adapter = requireAdapter(getAdapterMap(), adapterId)
      const accountId = accounts.scopes.forWrite(adapterId, id)
      const attempt = attempts.values().find((one) => one.terminalId === terminalId)
      // Also turns away an unknown terminal, whose adapter id is undefined.
      if (attempt?.adapter.id !== adapterId || attempt.accountId !== accountId) return false
      if (attempt.cancelled.signal.aborted || (adapter.terminalAuthRequiresSuccessMarker && !attempt.sawMarker))
        return false
      const check = adapter.verifyTerminalLogin ?? adapter.checkSignInLanded ?? adapter.checkAuthenticated
      // Without a check, or with one that answers null or undefined, the user's word is taken;
      // false stays false.
      const verify = async (env: Environment) => (await check?.(env, { accountId })) ?? true
      const isSignedIn = await signIns.settleSignInProgram(adapterId, accountId, verify)
      // Has no effect if the outcome was already 'unconfirmed'; the caller then relies on the
      // returned answer.
      if (isSignedIn) attempt.outcome.resolve({ status: 'authenticated' })
      return isSignedIn
    },

    cancelForAccount,
    cancelAll: () => cancelWhere(() => true),
  }
}
