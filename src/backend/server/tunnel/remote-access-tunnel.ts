import type { TunnelState } from '#common/remote-access/tunnel.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import { writeKnownHostsFile } from '#backend/remote/ssh/known-hosts.ts'
import type { RelayDial, RelayDialer, RelayExit } from '#backend/remote/ssh/relay-dialer.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { createDeviceTokenChecks, type DeviceTokenChecks } from './device-tokens.ts'
import { createRetrySchedule } from './retry-schedule.ts'
import { createSessionKeeper } from './session-keeper.ts'
import type { TunnelApi } from './tunnel-api.ts'
import {
  TunnelCredentialRejectedError,
  TunnelDialRefusedError,
  TunnelFatalError,
  TunnelNoCredentialError,
  TunnelSessionLimitError,
  TunnelSignInEndedError,
} from './tunnel-errors.ts'
import { createTunnelIdentities, type TunnelAccount } from './tunnel-identity.ts'
import { createTunnelKeyFile } from './tunnel-key.ts'
import type { TunnelSession } from './tunnel-session.ts'

/** Keeps one SSH connection to the relay, through which paired devices reach this machine's own server. */
export interface RemoteAccessTunnel extends DeviceTokenChecks {
  getState(): TunnelState
  /** Switches remote access on. Settles when the first attempt has ended; further ones follow by themselves. */
  enable(): Promise<TunnelState>
  /** Switches remote access off, and unpairs every device. */
  disable(): Promise<TunnelState>
  retryNow(): void
  /** Connects again if remote access was on when the back end ended. */
  resume(): Promise<void>
  onAuthChanged(change: { authenticated: boolean }): Promise<void>
  /** Ends the connection. The switch, the session and the devices stay as they are for the next start. */
  dispose(): Promise<void>
}

export const tunnelTimes = {
  /** How long an `ssh` must live to count as connected, because it doesn't say when it is. */
  settleMs: 2_500,
  fastRetryMs: [1_000, 2_000, 5_000, 10_000, 20_000],
  slowRetryMs: 60_000,
  slowJitterMs: 30_000,
  /** After a connection has lasted this long, the fast retries begin anew. */
  upTimeResetMs: 60_000,
}

export interface RemoteAccessTunnelOptions {
  db: AppDatabase
  events: BackendEventEmitter
  logger: ScopedLogger
  dataDir: string
  account: TunnelAccount
  api: TunnelApi
  dialer: RelayDialer
  /** The address of the website that pairs devices. */
  consoleUrl: string
  /** The relay's keys by SSH host. Without any, there is no remote access. */
  relayHostKeys: ReadonlyMap<string, readonly string[]>
  getLocalServerPort: () => number | null | Promise<number>
  /** Removes what the paired devices have beside their sessions. Called while those are still valid. */
  dropDeviceGrants: (reason: 'remote-access-off') => Promise<void>
  times: typeof tunnelTimes
}

const switchKey = 'remoteAccess.enabled'
/** Failures after which a fast retry would fail, too. */
const beyondFastRetry = [
  TunnelFatalError,
  TunnelSessionLimitError,
  TunnelNoCredentialError,
  TunnelSignInEndedError,
  TunnelCredentialRejectedError,
]

export function createRemoteAccessTunnel(options: RemoteAccessTunnelOptions): RemoteAccessTunnel {
  const { db, events, logger, dataDir, account, api, dialer, consoleUrl, relayHostKeys, times } = options
  const isAvailable = relayHostKeys.size > 0
  const offState: TunnelState = { status: 'off', ...(!isAvailable && { unavailable: true }) }
  let state = offState
  let isOn = false
  /**
   * Aborted when remote access is switched on or off again. A step that has waited checks whether that happened
   * meanwhile.
   */
  let generation = new AbortController()
  const retries = createRetrySchedule(times)
  let isLooping = false
  /** Set after a new sign-in, which gets fast retries again, however many the old one has used up. */
  let isFreshStart = false
  let dial: RelayDial | undefined
  let stopped: Promise<unknown> = Promise.resolve()
  let activeSince: number | undefined
  let isDisposed = false

  const keyFile = createTunnelKeyFile(dataDir, logger)
  const identities = createTunnelIdentities({ db, account, isOn: () => isOn, turnOff })
  const sessions = createSessionKeeper({ db, api, account, identities, keyFile, consoleUrl, logger })

  function setState(next: TunnelState) {
    state = next
    events.emit('tunnel-state-changed', state)
  }

  function setStatus(
    status: TunnelState['status'],
    failure: Pick<TunnelState, 'error' | 'errorKind' | 'manageSessionsUrl'> = {},
  ) {
    const { base: url, sessionId, shareUrl } = sessions.held ?? {}
    setState({ status, ...(url && { url, sessionId }), ...(shareUrl && { shareUrl }), ...failure })
  }

  function beginGeneration(): AbortSignal {
    generation.abort()
    generation = new AbortController()
    retries.restart()
    isLooping = false
    return generation.signal
  }

  /** Stops the process. Also waits when somebody else is stopping it already. */
  function stopDial(): Promise<unknown> {
    if (dial) stopped = Promise.all([stopped, dial.stop()])
    dial = activeSince = undefined
    return stopped
  }

  async function dialSession(session: TunnelSession, localPort: number, superseded: AbortSignal) {
    const { sessionId, sshHost, sshPort } = session
    const identityFile = keyFile.load().privateKeyPath
    const hostKeys = relayHostKeys.get(sshHost.toLowerCase())
    if (!hostKeys) throw new TunnelFatalError(`no pinned host key for relay ${sshHost}; update required`)
    const raw = hostKeys.map((key) => `* ${key}`).join('\n')
    const knownHostsPath = await writeKnownHostsFile({ id: 'relay', raw, userDataPath: dataDir })
    if (superseded.aborted) return

    const exited = new AbortController()
    const onExit = (exit: RelayExit) => {
      exited.abort(exit)
      if (!superseded.aborted && activeSince !== undefined) handleDrop(exit, superseded)
    }
    dial = dialer.dial({ sessionId, sshHost, sshPort, localPort, identityFile, knownHostsPath, onExit })
    if (state.status !== 'waiting') setStatus('connecting')

    await sleep(times.settleMs, { signal: AbortSignal.any([superseded, exited.signal]) })
    if (superseded.aborted) return
    if (exited.signal.aborted) {
      const exit = exited.signal.reason as RelayExit
      dial = undefined
      if (exit.signInEnded()) throw new TunnelSignInEndedError()
      throw new TunnelDialRefusedError(exit.code, exit.authRefused(), exit.errorOutput)
    }
    sessions.noteDialled()
    activeSince = Date.now()
    isFreshStart = false
    retries.noteSuccess()
    setStatus('active')
    logger.info('tunnel active', { url: session.base })
  }

  async function bringUp(superseded: AbortSignal, { mayReuse }: { mayReuse: boolean }) {
    const localPort = await options.getLocalServerPort()
    if (superseded.aborted) return
    if (localPort === null) throw new Error('local server is not ready')
    const session = await sessions.obtain({ mayReuse, superseded })
    if (!session || superseded.aborted) return
    try {
      await dialSession(session, localPort, superseded)
    } catch (err) {
      if (err instanceof TunnelDialRefusedError && !superseded.aborted) await sessions.noteRefusedDial(err, superseded)
      throw err
    }
  }

  function handleFailure(err: unknown) {
    if (beyondFastRetry.some((kind) => err instanceof kind)) retries.slowDown()
    if (isFreshStart) {
      isFreshStart = false
      sessions.resetRefusals()
      if (err instanceof TunnelCredentialRejectedError) retries.slowDown()
      else retries.restart()
    }
    if (err instanceof TunnelFatalError) {
      const { held } = sessions
      sessions.drop()
      if (held) void sessions.release(sessions.credentialsOf(held), held.sessionId)
    }
    const { isSlow, attempts } = retries
    if (!(err instanceof TunnelCredentialRejectedError)) {
      logger.warn('tunnel: bring-up attempt failed', { err, attempts, next: isSlow ? 'slow retry' : 'fast retry' })
    }
    setStatus(isSlow ? 'waiting' : 'reconnecting', {
      error: errorMessage(err),
      ...(err instanceof TunnelSessionLimitError && { errorKind: 'session-limit', manageSessionsUrl: consoleUrl }),
      ...(err instanceof TunnelNoCredentialError && { errorKind: 'needs-sign-in' }),
    })
  }

  async function reconnect(superseded: AbortSignal) {
    while (!superseded.aborted) {
      if (retries.isSlow && state.status !== 'waiting') setState({ ...state, status: 'waiting' })
      await retries.wait(superseded)
      if (superseded.aborted) return
      try {
        return await bringUp(superseded, { mayReuse: true })
      } catch (err) {
        if (superseded.aborted) return
        await stopDial()
        if (!superseded.aborted) handleFailure(err)
      }
    }
  }

  function startReconnecting(superseded: AbortSignal) {
    isLooping = true
    void reconnect(superseded)
      .catch((err: unknown) => logger.error('tunnel: the reconnect loop failed', { err }))
      .finally(() => {
        if (!superseded.aborted) isLooping = false
      })
  }

  function handleDrop(exit: RelayExit, superseded: AbortSignal) {
    if (Date.now() - activeSince! >= times.upTimeResetMs) retries.restart()
    dial = activeSince = undefined
    if (exit.signInEnded()) handleFailure(new TunnelSignInEndedError())
    else {
      logger.warn('tunnel: relay connection dropped', { attempts: retries.attempts, errorOutput: exit.errorOutput })
      setStatus('reconnecting')
    }
    if (isLooping) logger.info('tunnel: drop while a reconnect loop is already running; not scheduling a redial')
    else startReconnecting(superseded)
  }

  async function turnOn({ byUser }: { byUser: boolean }): Promise<TunnelState> {
    if (isDisposed) return state
    logger.info(byUser ? 'tunnel: turning Remote Access on' : 'tunnel: resuming Remote Access')
    db.setSetting(switchKey, 'true')
    isOn = true
    const superseded = beginGeneration()
    sessions.resetRefusals()
    await stopDial()
    if (superseded.aborted) return state
    setState({ status: 'connecting' })
    try {
      if (byUser) await identities.capture({ maySwitch: true })
      await bringUp(superseded, { mayReuse: false })
    } catch (err) {
      if (!superseded.aborted) await stopDial()
      if (superseded.aborted) return state
      handleFailure(err)
      startReconnecting(superseded)
    }
    return state
  }

  async function turnOff(reason: string): Promise<TunnelState> {
    logger.info('tunnel: turning Remote Access off', { reason })
    db.setSetting(switchKey, 'false')
    isOn = false
    // Not waited for: a slow push service must not keep the devices in.
    options
      .dropDeviceGrants('remote-access-off')
      .catch((err: unknown) => logger.warn('tunnel: failed to drop the paired device sign-in', { err }))
    const { held } = sessions
    const credentials = held && sessions.credentialsOf(held)
    identities.forget()
    sessions.forgetRejectedToken()
    // At once, or turning on meanwhile would take up the session that is being released.
    sessions.drop()
    const superseded = beginGeneration()
    try {
      if (db.revokeClientRemoteSessions(new Date().toISOString()) > 0) events.emit('tunnel-devices-changed', {})
    } catch (err) {
      logger.error('tunnel: failed to revoke client sessions on teardown', { err })
    }
    await stopDial()
    if (credentials) await sessions.release(credentials, held.sessionId)
    if (!superseded.aborted) setState(offState)
    return state
  }

  function findActive() {
    const session = sessions.held
    if (!session || activeSince === undefined) return undefined
    return { session, credentials: sessions.credentialsOf(session), superseded: generation.signal }
  }

  return {
    ...createDeviceTokenChecks({ api, findActive, logger }),
    getState: () => state,
    retryNow: () => retries.retryNow(),
    async enable() {
      if (isAvailable) return turnOn({ byUser: true })
      throw new CodedError('no_relay', 'No relay is set up for this Orvane, so no phone can be paired.', {
        kind: 'unavailable',
      })
    },
    disable: () => turnOff('the user asked for it'),
    async resume() {
      if (isAvailable && !isOn && db.getSettingParsed(switchKey) === true) await turnOn({ byUser: false })
    },
    async onAuthChanged({ authenticated }) {
      if (!isOn) return
      if (!authenticated) return logger.info('tunnel: live sign-in withdrawn; keeping the tunnel credential')
      const tokenBefore = identities.captured?.token
      const userId = await identities.readUserId()
      if (!isOn) return
      const { boundUserId } = identities
      if (userId && boundUserId && userId !== boundUserId) {
        await turnOff('a different Quillmere account signed in')
        return
      }
      if (userId) await identities.capture({ maySwitch: false })
      const hasNewToken = identities.captured?.token !== tokenBefore
      if (!isOn || activeSince !== undefined || (state.status !== 'waiting' && !hasNewToken)) return
      isFreshStart ||= hasNewToken
      retries.retryNow()
    },
    async dispose() {
      isDisposed = true
      isOn = false
      generation.abort()
      keyFile.dispose()
      await stopDial()
    },
  }
}
