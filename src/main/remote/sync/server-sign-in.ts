import { recordOf, textOf } from '#common/json/read.ts'
import type { AuthChange } from '#common/account/auth-state.ts'
import { connectionKinds } from '#common/remote/connection-kinds.ts'
import { isCancellation, toError, waitWithTimeout } from '#common/async/cancellation.ts'
import { digestToken, shortDigest } from '#backend/account/credential.ts'
import type { ExpiringToken } from '#backend/account/stored-token.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import { MissingLocalAuthTokenError } from '#backend/remote/connect/connect-errors.ts'
import type { RemoteBinding } from '../../windows/first-load.ts'
import type { SignInCommit } from '../windows/follow-coordinator.ts'
import type { AccountDecision, AskAccountChoice } from './account-decider.ts'
import { callServer } from './call-server.ts'

export interface LocalAccount {
  /** False while the maker's account service has no address: then no server needs a sign-in. */
  isConfigured: boolean
  exportTokenSnapshot(): ExpiringToken | undefined
}

export interface ServerSignInPorts {
  auth: LocalAccount
  events: Pick<BackendEventEmitter, 'on' | 'off'>
  logger: ScopedLogger
  /** Names this desktop among those that lend the server a token. */
  holderId: string
  decide: (binding: RemoteBinding, ask: AskAccountChoice) => Promise<AccountDecision>
}

type SyncResult = { ok: true } | { ok: false; error: Error }

const requestMs = 10_000
const standardReleaseMs = 3_000
/** A token that was just replaced is there again soon. */
const tokenWaitMs = 500

/** Lends the servers of other machines the person's sign-in, and takes it back. Servers hold it in memory alone. */
export function createServerSignIn({ auth, events, logger, holderId, decide }: ServerSignInPorts) {
  const log = logger.child('remote-auth')
  /** The digests of the tokens that servers were given, by their address. */
  const pushedTokenDigests = new Map<string, string>()
  /** Servers that hold nothing of ours: it was taken back, or they have an account of their own. */
  const clearedServers = new Set<string>()
  /** The last push to each address. What is taken back must have arrived. */
  const pushes = new Map<string, Promise<void>>()

  const needsSignIn = ({ config }: RemoteBinding) =>
    auth.isConfigured && connectionKinds[config.type].hostAccess !== 'none'

  /** A server that knows no account service takes no token, and works without. */
  async function isWithoutAccounts(binding: RemoteBinding): Promise<boolean> {
    const response = await callServer(binding, 'app.getAuthState', [], requestMs).catch(() => undefined)
    return recordOf(await response?.json().catch(() => undefined))?.serviceConfigured === false
  }

  function pushSignInToServer(binding: RemoteBinding, snapshot: ExpiringToken | undefined): Promise<void> {
    const push = sendSignIn(binding, snapshot)
    pushes.set(
      binding.baseUrl,
      push.catch(() => {}),
    )
    return push
  }

  async function sendSignIn(binding: RemoteBinding, snapshot: ExpiringToken | undefined): Promise<void> {
    const { baseUrl, config } = binding
    const tokenDigest = snapshot && shortDigest(snapshot.token)
    try {
      if (!snapshot) throw new MissingLocalAuthTokenError()
      const args = [snapshot.token, snapshot.expiresAt, holderId]
      const response = await callServer(binding, 'app.setAccessToken', args, requestMs)
      const answer = recordOf(await response.json().catch(() => undefined))
      const error = textOf(answer?.error)
      if (!response.ok) throw new Error(['push failed:', response.status, error].filter(Boolean).join(' '))
      if (answer?.errorCode === 'auth_token_rejected')
        throw new Error(`push rejected: ${error || 'Quillmere rejected the pushed token'}`)
      if (answer?.authenticated !== true) throw new Error(`push rejected: ${error || 'remote did not authenticate'}`)
      pushedTokenDigests.set(baseUrl, digestToken(snapshot.token))
      clearedServers.delete(baseUrl)
      log.info('propagate ok', { configId: config.id, tokenDigest })
    } catch (err) {
      log.warn('propagate failed', { configId: config.id, err, ...(tokenDigest && { tokenDigest }) })
      throw err
    }
  }

  async function probeServerSignIn(binding: RemoteBinding): Promise<boolean> {
    const response = await callServer(binding, 'app.getAuthState', [], requestMs)
    if (!response.ok) throw new Error(`auth state probe failed: ${response.status}`)
    const answer: unknown = await response.json().catch(() => {
      throw new Error('auth state probe failed: invalid JSON')
    })
    const authenticated = recordOf(answer)?.authenticated
    if (typeof authenticated !== 'boolean') throw new Error('auth state probe failed: invalid response')
    return authenticated
  }

  /** Goes on until what the server has is what this desktop has now. */
  async function syncServerSignIn(binding: RemoteBinding, ask: AskAccountChoice): Promise<SyncResult> {
    const isCurrent = (token: string | undefined) => auth.exportTokenSnapshot()?.token === token
    let hasTried = false
    for (;;) {
      const snapshot = auth.exportTokenSnapshot()
      if (snapshot) {
        const decision = await decide(binding, ask)
        if (!isCurrent(snapshot.token)) continue
        if (decision === 'keep') {
          clearedServers.add(binding.baseUrl)
          return { ok: true }
        }
        hasTried = true
        const error = await pushSignInToServer(binding, snapshot).then(() => undefined, toError)
        if (isCurrent(snapshot.token)) return error ? { ok: false, error } : { ok: true }
        continue
      }
      if (hasTried) {
        await sleep(tokenWaitMs)
        if (isCurrent(undefined)) return { ok: false, error: new MissingLocalAuthTokenError() }
        continue
      }
      const probe = await probeServerSignIn(binding).then(
        (authenticated) => ({ authenticated }),
        (err: unknown) => ({ error: toError(err) }),
      )
      if (!isCurrent(undefined)) continue
      if ('error' in probe) return { ok: false, error: probe.error }
      if (!probe.authenticated) return { ok: false, error: new MissingLocalAuthTokenError() }
      clearedServers.add(binding.baseUrl)
      return { ok: true }
    }
  }

  async function sync(binding: RemoteBinding, ask: AskAccountChoice) {
    const result = await syncServerSignIn(binding, ask)
    if (!result.ok) throw result.error
  }

  return {
    needsSignIn,

    /** The window is bound in `commit`, under the sign-in that the server has just been given. */
    async beginServerSignInSync(binding: RemoteBinding, ask: AskAccountChoice): Promise<SignInCommit> {
      if (!needsSignIn(binding) || (await isWithoutAccounts(binding)))
        return { commit: async (bind) => bind(), dispose() {} }
      let generation = 0
      const note = () => {
        generation++
      }
      events.on('auth-changed', note)
      let state: 'active' | 'committing' | 'committed' | 'disposed' = 'active'
      const dispose = () => {
        if (state !== 'committed') state = 'disposed'
        events.off('auth-changed', note)
      }
      let synced = generation
      try {
        await sync(binding, ask)
      } catch (err) {
        dispose()
        throw err
      }
      const requireState = (expected: typeof state) => {
        if (state !== expected) throw new Error('This sign-in of the server is over')
      }
      return {
        dispose,
        async commit(bind) {
          requireState('active')
          state = 'committing'
          try {
            while (synced !== generation) {
              synced = generation
              await sync(binding, ask)
              requireState('committing')
            }
            bind()
            state = 'committed'
          } finally {
            dispose()
          }
        },
      }
    },

    /** Never fails. */
    async releaseServerSignIn(
      binding: RemoteBinding,
      { mode = 'release', reason }: { mode?: 'release' | 'revoke'; reason?: 'sign-out' } = {},
      limitMs = standardReleaseMs,
    ): Promise<void> {
      if (!needsSignIn(binding)) return
      const { baseUrl } = binding
      await waitWithTimeout(Promise.resolve(pushes.get(baseUrl)), limitMs)
      const tokenDigest = pushedTokenDigests.get(baseUrl)
      if (!tokenDigest && clearedServers.has(baseUrl)) return
      if (!tokenDigest) log.debug('clear without digest', { configId: binding.config.id })
      const args = tokenDigest ? [{ tokenDigest, mode, holderId, ...(reason && { reason }) }] : []
      const response = await callServer(binding, 'app.clearInMemoryAuth', args, limitMs).catch(() => undefined)
      await response?.body?.cancel()
      if (!response?.ok || !tokenDigest || pushedTokenDigests.get(baseUrl) !== tokenDigest) return
      pushedTokenDigests.delete(baseUrl)
      clearedServers.add(baseUrl)
    },

    /** Brings all servers in line whenever the person signs in or out here. Answers how to end it. */
    fanOutSignIn(
      bindings: () => readonly RemoteBinding[],
      askerFor: (binding: RemoteBinding, signal: AbortSignal) => AskAccountChoice,
    ): () => void {
      let questions = new AbortController()
      const follow = async ({ authenticated, explicitSignOut }: AuthChange) => {
        // They were about the account that was here before.
        questions.abort()
        questions = new AbortController()
        const { signal } = questions
        const servers = [...new Map(bindings().map((binding) => [binding.baseUrl, binding])).values()]
        if (!authenticated) {
          const reason = explicitSignOut && ({ reason: 'sign-out' } as const)
          await Promise.all(servers.map((binding) => this.releaseServerSignIn(binding, { mode: 'revoke', ...reason })))
          return
        }
        const snapshot = auth.exportTokenSnapshot()
        const isCurrent = () => auth.exportTokenSnapshot()?.token === snapshot?.token
        // The person may take long to answer, and by then something else may listen there.
        const isBound = ({ baseUrl, token }: RemoteBinding) =>
          bindings().some((other) => other.baseUrl === baseUrl && other.token === token)
        await Promise.all(
          servers.filter(needsSignIn).map(async (binding) => {
            try {
              if ((await decide(binding, askerFor(binding, signal))) === 'push' && isCurrent() && isBound(binding))
                await pushSignInToServer(binding, snapshot)
            } catch (err) {
              // Whoever gives no answer leaves the server as it is.
              if (!isCancellation(err)) log.warn('signin fanout entry failed', { configId: binding.config.id, err })
            }
          }),
        )
      }
      const listener = (change: AuthChange) => void follow(change)
      events.on('auth-changed', listener)
      return () => {
        events.off('auth-changed', listener)
        questions.abort()
      }
    },
  }
}
