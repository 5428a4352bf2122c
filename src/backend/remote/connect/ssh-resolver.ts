/*
 * Carries out what a desktop wants from a host over SSH: connect, join, install, prepare an
 * update, stop the server, and work the update lock. Apart from joining, an operation first takes
 * a lease on the link to the host and asks it for the dial config, then opens steps, the cheapest
 * way to run commands there. A connect goes on from the server to a tunnel and from there to a
 * loopback forward, whose local port is the one windows use. Short operations give the lease back
 * when they end, while a connection, a prepared update and an update session keep it until they
 * are released. Failures leave most operations through one function that words them for the
 * person.
 */
import { rejectOnAbort } from '#common/async/cancellation.ts'
import { once } from '#common/collections/once.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { abortError } from '#backend/foundation/processes/sleep.ts'
import { withDetails } from '../command-errors.ts'
import type {
  ConnectionResolver,
  ConnectOptions,
  PreparedUpdate,
  RemoteConnectResult,
  UpdateLockOp,
} from '../connection-resolver.ts'
import type { ForwardLease, LoopbackForwards } from '../forward/loopback-forward.ts'
import { ServerStartError } from '../install/announce.ts'
import { createPosixHost, createWindowsHost, type HostSystem } from '../install/host-system.ts'
import type { StopOptions } from '../install/posix/running-server.ts'
import { buildPosixProbeScript, parseProbeOutput } from '../install/probe.ts'
import { remoteDaemonPaths } from '../install/server-layout.ts'
import { takeStages } from '../install/stage-markers.ts'
import { runStagedCommand, type OnProgress } from '../install/staged-command.ts'
import { packPowerShellCommand } from '../install/windows/powershell.ts'
import { buildWindowsProbeScript } from '../install/windows/windows-scripts.ts'
import { neverHeld, type RemoteExecutor } from '../remote-executor.ts'
import { HttpReadyTimeoutError, waitForRemoteHealth } from '../server-health.ts'
import { createCredentialMemory, type ConnectCredentials, type CredentialMemory } from '../ssh/askpass/credentials.ts'
import type { DialConfig } from '../ssh/dial-config.ts'
import { SshTunnelError, type SshTunnel } from '../ssh/forward/tunnel.ts'
import type { HostLinkLease, SshHostLinkRegistry } from '../ssh/links/host-links.ts'
import type { UpdateSessionSpec } from '../ssh/links/update-session.ts'
import type { Probe, RemoteOs } from '../ssh/session/probing-session.ts'
import { explainSshFailure, SshOneTimeCodeUnsupportedError } from '../ssh/ssh-errors.ts'
import { SshCommandExecutor } from '../ssh/ssh-executor.ts'
import {
  ForwardedPortTakenError,
  RemoteForwardingRefusedError,
  RemoteServerNotRespondingError,
} from './connect-errors.ts'
import { detectWindows } from './detect-windows.ts'
import { deliverBuild, provideServer, type ServerAddress, type ServerDelivery } from './server-steps.ts'
import { createPreparedUpdate, isUpdateAvailable } from './start-plan.ts'

export interface SshResolverOptions extends ServerDelivery {
  links: SshHostLinkRegistry
  /**
   * Owns the local ports that windows use. A forward can be led to another tunnel while its own
   * port stays the same.
   */
  forwards: LoopbackForwards
  /** Names the address under which windows find the server. */
  forwardKey: (config: ConnectionConfig) => string
  log: Pick<ScopedLogger, 'warn'>
}

/** One operation's use of a host. */
interface HostUse {
  /**
   * The use doesn't own the lease: whoever called `#acquire` has to release it.
   */
  lease: HostLinkLease
  dialConfig: DialConfig
  signal: AbortSignal | undefined
  onProgress: OnProgress
  /**
   * Tells whether a one-time code was asked for, which decides if a Windows host can be used.
   */
  memory: CredentialMemory
}

/**
 * A way to run commands on the host, together with what has to be given back after the last of
 * them.
 */
interface Steps {
  host: HostSystem
  /** Runs further commands on a POSIX host; absent for Windows. */
  executor?: RemoteExecutor
  /**
   * Set only when the commands go through a shared master connection.
   */
  controlPath?: string
  /**
   * Gives back a held session, if there is one. The lease stays with the operation.
   */
  release: () => void
}

const tag = 'ssh:resolver'
/**
 * The ceiling is 30 × 60,000 = 1,800,000 ms, or half an hour, and the stall limit is 45 seconds.
 */
const lockBudget = { stallMs: 45_000, ceilingMs: 30 * 60_000 }
/**
 * Its controller is dropped at once, so this signal can't fire. It serves where a signal is
 * required but the caller gave none.
 */
const never = new AbortController().signal

/** Brings up the server of a host that is reached over SSH, and leads to it. */
export class SshResolver implements ConnectionResolver {
  readonly #options: SshResolverOptions

  constructor(options: SshResolverOptions) {
    this.#options = options
  }

  async start(
    config: ConnectionConfig,
    credentials: ConnectCredentials,
    signal: AbortSignal,
    onProgress: OnProgress,
    options: ConnectOptions,
  ): Promise<RemoteConnectResult> {
    const { forwards, forwardKey } = this.#options
    const key = forwardKey(config)
    // Stands before the `try`, since there is nothing to release when no lease was gained.
    const { lease, use } = await this.#acquire(config, credentials, signal, onProgress)
    // Starts as the plain config, so that a failure to get the dial config can still be explained.
    let dialConfig: DialConfig = config
    let forward: ForwardLease | undefined
    const restarted = () => new Error(`The remote server on ${config.sshHost} restarted while connecting`)
    try {
      onProgress({ stage: 'detecting' })
      dialConfig = await lease.dialConfig(signal)
      // Has to come before the steps, which would otherwise send their commands through a master
      // whose host no longer answers.
      if (options.isHostSilent) await lease.dropSilentMaster(signal)
      // Can run twice. Each run opens and closes steps of its own, so the second takes nothing
      // over from a failed first.
      const reach = () => this.#reachServer(use(dialConfig), options)
      const { tunnel, token, controlPath } = await reach().catch((err: unknown) => {
        const isOver = signal.aborted || lease.askpass?.prompts.abortReason() !== undefined
        // A wrong guess about the system can make any command fail, so the guess is dropped and
        // all is tried once more. A cancelled connect or a system that was not just assumed gets
        // no second try, and a second failure is final.
        if (isOver || !lease.forgetUnprovenTargetOs(err)) throw err
        console.error(`[${tag}] the OS kept from an earlier run did not hold; checking it`)
        return reach()
      })
      if (signal.aborted) throw abortError(signal)
      // Another operation on the same link may have replaced the server meanwhile. If this tunnel
      // led to port 5001 on the host and the current one leads to 5002, the token in hand belongs
      // to a server that is gone.
      if (lease.currentTunnel()?.daemonPort !== tunnel.daemonPort) throw restarted()
      const { latencyMs: roundTripMs, started } = tunnel.health
      forward = await forwards.acquireLoopbackForward(key, tunnel.localPort, { remoteType: config.type, roundTripMs })
      // Asked again, because the link can change while the forward is being acquired.
      const current = lease.currentTunnel()
      if (current?.daemonPort !== tunnel.daemonPort) throw restarted()
      // Same server, but through a new tunnel. If local port 4001 became 4002, the forward is
      // moved over, and windows keep the port they know.
      if (current !== tunnel) forwards.retargetForward(key, tunnel.localPort, current.localPort)
      // From here on the connection owns the forward and the lease, and its `cleanup` gives both
      // back.
      return describeConnection(forward, () => lease.release(), { token, controlPath, started, roundTripMs })
    } catch (err) {
      // The forward goes first because it leads into a tunnel of the lease. It is absent when the
      // failure came before it was acquired.
      await forward?.release()
      await lease.release()
      throw explainFailure(err, lease, dialConfig, signal)
    }
  }

  /** Joins the connection of another window. Nothing when that one isn't connected any more. */
  async attachLive(
    config: ConnectionConfig,
    credentials: ConnectCredentials,
    live: LiveConnection,
    signal: AbortSignal,
  ): Promise<RemoteConnectResult | undefined> {
    const { links, forwards, forwardKey } = this.#options
    const joined = links.joinLive(config, credentials)
    // Here nobody else holds a live link, so there is nothing to release either.
    if (!joined) return undefined
    const { tunnel, controlPath } = joined
    const release = () => joined.release()
    const forward = await forwards
      .acquireLoopbackForward(forwardKey(config), tunnel.localPort)
      .catch(async (err: unknown) => {
        // No connection will exist to release the link later, so it has to happen here. The error
        // is passed on as it is.
        await release()
        throw err
      })
    // Hands over both the forward and the link: they end up in the connection's cleanup, or are
    // released when the server doesn't answer.
    return attachLiveSshConnection(live, forward, release, controlPath, signal)
  }

  async install(
    config: ConnectionConfig,
    credentials: ConnectCredentials,
    signal: AbortSignal,
    onProgress: OnProgress,
    options: ConnectOptions,
  ): Promise<void> {
    // Makes sure of the server just as a connect does, but drops its address and opens no tunnel.
    await this.#withHost(config, credentials, signal, onProgress, (use) =>
      this.#withSteps(use, ({ host }) => this.#provide(host, use, options)),
    )
  }

  async prepareUpdate(
    config: ConnectionConfig,
    credentials: ConnectCredentials,
    signal: AbortSignal,
    onProgress: OnProgress,
    { updateLockOwner, force }: ConnectOptions,
  ): Promise<PreparedUpdate> {
    const { source } = this.#options
    // On success the lease and the steps stay open and pass to the prepared update, so only the
    // failure path releases them here.
    const { lease, use } = await this.#acquire(config, credentials, signal, onProgress)
    let dialConfig: DialConfig = config
    let steps: Steps | undefined
    try {
      onProgress({ stage: 'detecting' })
      dialConfig = await lease.dialConfig(signal)
      const opened = use(dialConfig)
      steps = await this.#openSteps(opened)
      const { host, release } = steps
      onProgress({ stage: 'probing' })
      const probe = await host.probe({ signal, onProgress, ownOwner: updateLockOwner })
      const expected = source.availableBuildId()
      // `force` delivers even if the version is the same. Otherwise the versions decide: with
      // `first` installed and `second` on offer, a delivery is needed.
      const isNeeded = force === true || isUpdateAvailable(probe.installedVersion, expected)
      const daemon = probe.daemon ? 'running' : probe.daemonBooting ? 'starting' : 'none'
      console.error(
        `[${tag}] prepare: installedVersion=${probe.installedVersion ?? ''}, expectedVersion=${expected}, daemon=${daemon} -> ${isNeeded ? 'deliver' : 'nothing to deliver'}`,
      )
      return createPreparedUpdate({
        probeVersion: probe.installedVersion ?? '',
        delivery: isNeeded ? await deliverBuild(host, probe, source, { signal, onProgress }, tag) : undefined,
        // The signal of the preparation may have fired.
        removeFolder: (name) =>
          this.#withSteps({ ...opened, signal: undefined }, ({ host: again }) => again.discard(name)),
        async release() {
          // The session behind the steps was opened through the lease, so it is given back first.
          release()
          await lease.release()
        },
      })
    } catch (err) {
      steps?.release()
      await lease.release()
      throw explainFailure(err, lease, dialConfig, signal)
    }
  }

  async stopServer(
    config: ConnectionConfig,
    credentials: ConnectCredentials,
    signal: AbortSignal | undefined,
    options: StopOptions,
  ): Promise<void> {
    // Takes no progress callback, and the signal may be missing, so a stop can also run where
    // nobody is watching.
    await this.#withHost(
      config,
      credentials,
      signal,
      () => {},
      (use) => this.#withSteps(use, ({ host }) => host.stop(options)),
    )
  }

  async runUpdateLockOp(
    config: ConnectionConfig,
    credentials: ConnectCredentials,
    op: UpdateLockOp,
    { signal, onProgress = () => {} }: { signal?: AbortSignal; onProgress?: OnProgress },
  ): Promise<string> {
    return this.#withHost(config, credentials, signal, onProgress, (use) =>
      this.#withSteps(use, async ({ host }) => {
        const promptHold = use.lease.askpass?.prompts ?? neverHeld
        const options = { ...lockBudget, label: 'Remote update lock', promptHold, signal, onProgress }
        const { code, stdout, stderrTail } = await runStagedCommand(host.spawnLockScript(op), options)
        // The output goes back unread. What it says about the lock is for the caller to interpret.
        if (code === 0) return stdout
        // Keeps the last 500 characters, where the final words of the script are. Shorter output
        // is kept whole.
        throw new Error(withDetails(`The update lock failed on the host (exit=${code})`, stderrTail.slice(-500)))
      }),
    )
  }

  /** Opens a signed-in session that all steps of an update share, where SSH clients can't share a connection. */
  async openUpdateSession(
    config: ConnectionConfig,
    credentials: ConnectCredentials,
    signal: AbortSignal,
  ): Promise<{ release(): Promise<void> } | undefined> {
    const { lease, use } = await this.#acquire(config, credentials, signal, () => {})
    let dialConfig: DialConfig = config
    try {
      dialConfig = await lease.dialConfig(signal)
      const host = use(dialConfig)
      // The answer isn't used here, but the call still ends the operation for a Windows host that
      // wants one-time codes.
      await this.#detectWindows(host)
      const hold = await lease.openUpdateSession(this.#sessionSpec(host), signal)
      // No session could be held, so the caller gets nothing to release and the lease must go back
      // now.
      if (!hold) {
        await lease.release()
        return undefined
      }
      // Guards against a second call, which would give back a lease that is no longer held.
      const release = once(() => {
        hold.release()
        return lease.release()
      })
      return { release }
    } catch (err) {
      await lease.release()
      throw explainFailure(err, lease, dialConfig, signal)
    }
  }

  async #acquire(
    config: ConnectionConfig,
    credentials: ConnectCredentials,
    signal: AbortSignal | undefined,
    onProgress: OnProgress,
  ) {
    // Checked before the lease is taken. Later code relies on `sshHost` being there.
    if (!config.sshHost) throw new Error('SSH connection config missing `sshHost`')
    // With the caller's memory, an answer given once serves several operations. Without one, a new
    // memory lasts for this operation only.
    const withMemory = { ...credentials, memory: credentials.memory ?? createCredentialMemory() }
    const lease = await this.#options.links.acquire(config, withMemory, this.#options.forwardKey(config))
    const { memory } = withMemory
    // A function, because the dial config is known only after the lease has been asked for it.
    const use = (dialConfig: DialConfig): HostUse => ({
      lease,
      dialConfig,
      signal,
      onProgress,
      memory,
    })
    return { lease, use }
  }

  /** Runs an operation on a host and lets go of the connection at once. */
  async #withHost<T>(
    config: ConnectionConfig,
    credentials: ConnectCredentials,
    signal: AbortSignal | undefined,
    onProgress: OnProgress,
    run: (use: HostUse) => Promise<T>,
  ): Promise<T> {
    const { lease, use } = await this.#acquire(config, credentials, signal, onProgress)
    let dialConfig: DialConfig = config
    try {
      dialConfig = await lease.dialConfig(signal)
      // The `await` matters: without it the lease would be released while the operation still
      // runs, and its failure would pass by the `catch`.
      return await run(use(dialConfig))
    } catch (err) {
      throw explainFailure(err, lease, dialConfig, signal)
    } finally {
      await lease.release()
    }
  }

  async #detectWindows(use: HostUse): Promise<boolean> {
    const { lease, memory, signal } = use
    // Asked for before the check, so that the check can run through a master if there is one and
    // needs no sign-in of its own.
    const master = await lease.masterBeforeSniff(signal)
    // Given as a function, so the lease can answer from what it already knows without running a
    // command.
    const isWindows = await lease.detectWindowsTarget(() => detectWindows(this.#executorOf(use, master?.controlPath)))
    // Commands on Windows don't share a connection, so each signs in by itself, and a one-time
    // code is good for one sign-in only.
    if (isWindows && memory.askedOneTimeCode) throw new SshOneTimeCodeUnsupportedError()
    return isWindows
  }

  #executorOf({ lease, dialConfig, signal }: HostUse, controlPath?: string): SshCommandExecutor {
    // Without a control path, each command opens a connection of its own.
    return new SshCommandExecutor(dialConfig, lease.askpass, signal, controlPath)
  }

  #sessionSpec({ onProgress }: HostUse): UpdateSessionSpec {
    const remoteDirName = this.#options.remoteDirName()
    return {
      script: buildPosixProbeScript(remoteDaemonPaths({ remoteRoot: remoteDirName })),
      remoteDirName,
      takeStages,
      onStage: onProgress,
      log: this.#options.log,
    }
  }

  /**
   * Opens the way for an operation's commands: through the master connection, or else through one held session, for
   * which the host needs an installed server.
   */
  async #openSteps(use: HostUse): Promise<Steps> {
    const { lease, dialConfig, signal } = use
    const remoteDirName = this.#options.remoteDirName()
    const noRelease = () => {}
    // Has to be settled first, because a Windows host takes neither the master nor the held
    // session below.
    if (await this.#detectWindows(use)) {
      const { askpass } = lease
      const host = createWindowsHost(this.#executorOf(use), { dialConfig, askpass, signal, remoteDirName })
      return { host, release: noRelease }
    }
    const stepsOf = (executor: RemoteExecutor, release = noRelease) => ({
      host: createPosixHost(executor, remoteDirName),
      executor,
      release,
    })
    const { controlPath } = await lease.ensureMaster(signal)
    // The best case: all commands share the master, and there is nothing to give back but the
    // lease.
    if (controlPath !== undefined) return { ...stepsOf(this.#executorOf(use, controlPath)), controlPath }
    const hold = await lease.openUpdateSession(this.#sessionSpec(use), signal)
    // A session may open without an executor, when the host has no installed server to run one.
    const held = hold?.session.executor
    if (hold && held) return stepsOf(held, () => hold.release())
    // A session that can't run commands is of no use here. The steps fall back to one connection
    // for each command.
    hold?.release()
    return stepsOf(this.#executorOf(use))
  }

  async #withSteps<T>(use: HostUse, run: (steps: Steps) => Promise<T>): Promise<T> {
    // Outside the `try`: if opening fails, there are no steps to release.
    const steps = await this.#openSteps(use)
    try {
      return await run(steps)
    } finally {
      steps.release()
    }
  }

  #provide(
    host: HostSystem,
    { lease, dialConfig, signal = never, onProgress }: HostUse,
    options: ConnectOptions,
  ): Promise<ServerAddress> {
    const promptHold = lease.askpass?.prompts ?? neverHeld
    // `||` and not `??`, so that an empty name gives way to the address as well.
    const hostName = dialConfig.name || dialConfig.sshHost!
    // The options are spread first, so the signal, the progress and the prompts of this use win
    // over any in them.
    return provideServer(host, this.#options, hostName, { ...options, signal, onProgress, promptHold }, tag)
  }

  async #reachServer(use: HostUse, options: ConnectOptions) {
    // An update, a prepared build or a forced install must not end at the server that is already
    // there, so the shortcut is skipped for them.
    const isChange = options.replaceRunning === true || options.prepared !== undefined || options.force === true
    const known = isChange ? undefined : await this.#reachKnownServer(use)
    if (known) return known
    return this.#withSteps(use, async ({ host, executor, controlPath }) => {
      const { port, token } = await this.#provide(host, use, options)
      use.onProgress({ stage: 'tunneling' })
      // A failure is looked into while the steps are still open, since their executor is needed to
      // ask the host.
      const tunnel: SshTunnel = await use.lease
        .openTunnel(port, use.signal)
        .catch(async (err: unknown) => Promise.reject(await this.unansweredDaemonError(executor, err, use.signal)))
      // The tunnel belongs to the lease, so it stays open after the steps are released.
      return { tunnel, token, controlPath }
    })
  }

  /**
   * Reaches a server that was there at the last connect, with a single SSH connection. For clients that can't share
   * one, where each connection signs in by itself.
   */
  async #reachKnownServer(use: HostUse) {
    const { lease, signal, onProgress } = use
    // Sends the probe and opens the tunnel to the remembered port in one go. Nothing comes back
    // when the lease has no such server to try.
    const way = await lease.openProbeTunnel((os) => this.#probeFor(os, use))
    if (!way) return undefined
    onProgress({ stage: 'probing' })
    try {
      const { output, exitCode } = await rejectOnAbort(way.answer, signal)
      const { daemon } = parseProbeOutput(output)
      // The tunnel was aimed at the old port before the probe answered. If it was aimed at 5001
      // and the server now listens on 5002, it leads nowhere, and the full search follows.
      if (exitCode === 0 && daemon?.port === way.daemonPort) {
        onProgress({ stage: 'tunneling' })
        // Awaited here, so that a failure to serve reaches the `catch` below and leads to the
        // search too.
        return { tunnel: await way.serve(signal), token: daemon.token, controlPath: undefined }
      }
    } catch (err) {
      way.close()
      // Only a cancelled connect ends here. Any other failure just means that the shortcut didn't
      // work.
      if (signal?.aborted || lease.askpass?.prompts.abortReason()) throw err
      console.error(`[${tag}] the server could not be reached where it was; looking for it: ${errorMessage(err)}`)
    }
    way.close()
    return undefined
  }

  #probeFor(os: RemoteOs, use: HostUse): Probe {
    // The folder name is needed to build the Windows script, but it isn't part of a probe.
    const { remoteDirName, ...spec } = this.#sessionSpec(use)
    if (os === 'posix') return spec
    // Replaces just the script. The way of reading stages and reporting them stays the same for
    // both systems.
    return { ...spec, script: packPowerShellCommand('powershell', buildWindowsProbeScript(remoteDirName, {})) }
  }

  /** Asks the host itself why no server answers through the tunnel. */
  async unansweredDaemonError(executor: RemoteExecutor | undefined, err: unknown, signal?: AbortSignal) {
    // Only these two kinds mean that no answer came through the tunnel. Other errors already name
    // their cause and go back unchanged.
    const isUnanswered = err instanceof HttpReadyTimeoutError || err instanceof SshTunnelError
    if (!isUnanswered || signal?.aborted) return err
    const { sshStderr = '' } = err
    // The words of ssh settle this case, so the host needn't be asked. It is the port that is
    // taken, not the server that is silent.
    if (/address already in use|cannot listen to port/i.test(sshStderr)) return new ForwardedPortTakenError(sshStderr)
    const verdict = executor ? await this.#askOnHost(executor) : 'unchecked'
    console.error(`[${tag}] the server did not answer through the tunnel; on the remote machine it is ${verdict}`)
    // The server answers on its own machine, so the tunnel must be what fails. When the host
    // couldn't be asked, the first error stands.
    if (verdict === 'healthy') return new RemoteForwardingRefusedError(sshStderr)
    return verdict === 'not answering' ? new RemoteServerNotRespondingError() : err
  }

  async #askOnHost(executor: RemoteExecutor): Promise<'healthy' | 'not answering' | 'unchecked'> {
    const { nodeBin, portFile } = remoteDaemonPaths({ remoteRoot: this.#options.remoteDirName() })
    // Runs with the server's own Node.js and exits with 0 for a good answer, or with 3 for a bad
    // one or none within five seconds. It must contain no single quotes, because the shell command
    // wraps it in them.
    const ask = `fetch("http://127.0.0.1:" + process.argv[1] + "/api/health", { signal: AbortSignal.timeout(5000) })
      .then((answer) => process.exit(answer.ok ? 0 : 3), () => process.exit(3))`
    const run = await executor
      .execFile('sh', ['-c', `${nodeBin} -e '${ask}' "$(cat ${portFile})"`])
      .catch(() => undefined)
    if (run?.exitCode === 0) return 'healthy'
    // Any other code, such as the shell's 127 for a missing program, says nothing about the
    // server.
    return run?.exitCode === 3 ? 'not answering' : 'unchecked'
  }
}

function describeConnection(
  forward: ForwardLease,
  release: () => Promise<void>,
  facts: { token: string; controlPath: string | undefined; started: number | undefined; roundTripMs: number },
): RemoteConnectResult {
  const { token, controlPath, started, roundTripMs } = facts
  // The port is the forward's and not the tunnel's, so it stays valid when the tunnel is replaced.
  // Facts that aren't known are left out instead of being set to undefined.
  return {
    localPort: forward.localPort,
    token,
    ...(controlPath !== undefined && { controlPath }),
    ...(started !== undefined && { daemonStarted: started }),
    roundTripMs,
    uiMode: forward.mode,
    cleanup: once(async () => {
      // Closes the windows' way in before the link behind it. `once` keeps a repeated cleanup from
      // releasing either of them twice.
      await forward.release()
      await release()
    }),
  }
}

/** Gives a failure a message for the person. It keeps its kind, by which others tell failures apart. */
function explainFailure(
  err: unknown,
  { askpass }: HostLinkLease,
  config: DialConfig,
  signal: AbortSignal | undefined,
): unknown {
  // Comes first, because an abort breaks off commands and tunnels whose own errors would hide that
  // it was wanted. The reason the prompts ended is next, for the same purpose.
  if (signal?.aborted) return abortError(signal)
  const reason = askpass?.prompts.abortReason()
  if (reason) return reason
  if (!(err instanceof Error)) return err
  // A failed server start already tells what went wrong, in words that aren't about SSH, so it
  // keeps its message.
  if (!(err instanceof ServerStartError)) err.message = explainSshFailure(errorMessage(err), askpass, config)
  return err
}

/**
 * What the joining window must know of the connection it joins. The result of an earlier connect
 * fits as it is.
 */
export interface LiveConnection {
  localPort: number
  token: string
  roundTripMs: number
}

/** Lets a window join the connection of another one, if the server still answers through that. */
export async function attachLiveSshConnection(
  { localPort, token, roundTripMs }: LiveConnection,
  forward: ForwardLease,
  release: () => Promise<void>,
  controlPath: string | undefined,
  signal: AbortSignal,
): Promise<RemoteConnectResult | undefined> {
  // The limit grows with the measured round trip, and it holds for a single attempt as well as for
  // the whole wait.
  const timeoutMs = answerLimitMs(roundTripMs)
  const base = `http://127.0.0.1:${localPort}`
  // A failed wait turns into no result, so the caller gets nothing instead of an error.
  const health = await waitForRemoteHealth(base, { timeoutMs, perAttemptTimeoutMs: timeoutMs, signal }).catch(() => {})
  if (health) {
    const { started, latencyMs } = health
    return describeConnection(forward, release, { token, controlPath, started, roundTripMs: latencyMs })
  }
  // Errors are swallowed here, so that a failing forward can't keep the link from being released.
  await forward.release().catch(() => {})
  await release().catch(() => {})
  return undefined
}

/**
 * A round trip of 50 ms allows 2,000 + 10 × 50 = 2,500 ms. From 800 ms on, the limit stays at
 * 10,000 ms.
 */
const answerLimit = { baseMs: 2_000, roundTrips: 10, capMs: 10_000 }

/** How long a server may take to answer; far hosts get more time. */
export const answerLimitMs = (roundTripMs: number): number =>
  Math.min(answerLimit.capMs, answerLimit.baseMs + answerLimit.roundTrips * roundTripMs)
