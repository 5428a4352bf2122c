import { once } from '#common/collections/once.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { abortError } from '#backend/foundation/processes/sleep.ts'
import { withDetails } from '#backend/remote/command-errors.ts'
import type {
  ConnectionResolver,
  ConnectOptions,
  PreparedUpdate,
  RemoteConnectResult,
  UpdateLockOp,
} from '#backend/remote/connection-resolver.ts'
import type { LoopbackForwards } from '#backend/remote/forward/loopback-forward.ts'
import { deliverLayers, type LayerDelivery } from '#backend/remote/install/delivery.ts'
import { createPosixHost, type HostSystem } from '#backend/remote/install/host-system.ts'
import { RemoteCopyMismatchError } from '#backend/remote/install/layers/layer-errors.ts'
import type { ServerLayer } from '#backend/remote/install/layers/manifest.ts'
import { copyVerified, uploadLayersInPhase } from '#backend/remote/install/layers/upload.ts'
import type { StopOptions } from '#backend/remote/install/posix/running-server.ts'
import { probeOverStdin } from '#backend/remote/install/probe.ts'
import { runStagedCommand, type OnProgress } from '#backend/remote/install/staged-command.ts'
import { neverHeld } from '#backend/remote/remote-executor.ts'
import type { ConnectCredentials } from '#backend/remote/ssh/askpass/credentials.ts'
import { serverFiles } from '#common/remote/server-files.ts'
import { deliverBuild, provideServer, type ServerDelivery } from '../server-steps.ts'
import { createPreparedUpdate, isUpdateAvailable } from '../start-plan.ts'
import { connectWslRelay, type StartRelay, type WslBridge } from './wsl-bridge.ts'
import { decodeWslOutput, WslCommandExecutor } from './wsl-executor.ts'

export interface WslResolverOptions extends ServerDelivery {
  forwards: LoopbackForwards
  forwardKey: (config: ConnectionConfig) => string
  /** The path of `wsl.exe`; tests name a stand-in. */
  program?: string
}

interface SharedBridge {
  bridge: WslBridge
  windows: number
}

const tag = 'wsl:installer'
const lockBudget = { stallMs: 45_000, ceilingMs: 30 * 60_000 }
const never = new AbortController().signal

/** Brings up the server in a WSL distribution of this machine, and leads to it. Nobody signs in there. */
export class WslResolver implements ConnectionResolver {
  readonly #options: WslResolverOptions
  /** Bridges by the key of their forward, which all windows of a distribution share. */
  readonly #bridges = new Map<string, SharedBridge>()

  constructor(options: WslResolverOptions) {
    this.#options = options
  }

  async start(
    config: ConnectionConfig,
    _credentials: ConnectCredentials,
    signal: AbortSignal,
    onProgress: OnProgress,
    options: ConnectOptions,
  ): Promise<RemoteConnectResult> {
    const { forwards } = this.#options
    const key = this.#options.forwardKey(config)
    const { executor, host } = this.#open(config, signal)
    const { port, token } = await this.#provide(host, config, signal, onProgress, options)
    onProgress({ stage: 'tunneling' })
    const relay = await connectWslRelay(port, () => this.#findRelay(executor, config), signal)
    const { latencyMs: roundTripMs, started } = relay.health
    const { port: bridgePort, leave } = await this.#share(key, relay.bridge)
    const forward = await forwards
      .acquireLoopbackForward(key, bridgePort, { remoteType: config.type, roundTripMs })
      .catch(async (err: unknown) => {
        await leave()
        throw err
      })
    return {
      localPort: forward.localPort,
      token,
      ...(started !== undefined && { daemonStarted: started }),
      roundTripMs,
      uiMode: forward.mode,
      cleanup: once(async () => {
        await forward.release()
        await leave()
      }),
    }
  }

  /**
   * Adds a bridge, or takes the present one when it leads to the same server, so that no window's connections are cut.
   */
  async #share(key: string, bridge: WslBridge): Promise<{ port: number; leave: () => Promise<void> }> {
    const known = this.#bridges.get(key)
    const isKnown = known?.bridge.daemonPort === bridge.daemonPort
    const shared = isKnown ? known : { bridge, windows: 0 }
    shared.windows += 1
    this.#bridges.set(key, shared)
    if (isKnown) await bridge.close()
    return {
      port: shared.bridge.port,
      leave: async () => {
        shared.windows -= 1
        if (shared.windows > 0) return
        if (this.#bridges.get(key) === shared) this.#bridges.delete(key)
        this.#options.forwards.retargetForward(key, shared.bridge.port, undefined)
        await shared.bridge.close()
      },
    }
  }

  async install(
    config: ConnectionConfig,
    _credentials: ConnectCredentials,
    signal: AbortSignal,
    onProgress: OnProgress,
    options: ConnectOptions,
  ): Promise<void> {
    await this.#provide(this.#open(config, signal).host, config, signal, onProgress, options)
  }

  async prepareUpdate(
    config: ConnectionConfig,
    _credentials: ConnectCredentials,
    signal: AbortSignal,
    onProgress: OnProgress,
    { updateLockOwner, force }: ConnectOptions,
  ): Promise<PreparedUpdate> {
    const { source } = this.#options
    const { host } = this.#open(config, signal)
    onProgress({ stage: 'probing' })
    const probe = await host.probe({ signal, onProgress, ownOwner: updateLockOwner })
    const isNeeded = force === true || isUpdateAvailable(probe.installedVersion, source.availableBuildId())
    return createPreparedUpdate({
      probeVersion: probe.installedVersion ?? '',
      delivery: isNeeded ? await deliverBuild(host, probe, source, { signal, onProgress }, tag) : undefined,
      removeFolder: (name) => this.#open(config, undefined).host.discard(name),
      release: async () => {},
    })
  }

  stopServer(
    config: ConnectionConfig,
    _credentials: ConnectCredentials,
    signal: AbortSignal | undefined,
    options: StopOptions,
  ): Promise<void> {
    return this.#open(config, signal).host.stop(options)
  }

  async runUpdateLockOp(
    config: ConnectionConfig,
    _credentials: ConnectCredentials,
    op: UpdateLockOp,
    { signal, onProgress }: { signal?: AbortSignal; onProgress?: OnProgress },
  ): Promise<string> {
    const child = this.#open(config, signal).host.spawnLockScript(op)
    const options = { ...lockBudget, label: 'Remote update lock', signal, onProgress }
    const { code, stdout, stderrTail } = await runStagedCommand(child, options)
    if (code === 0) return stdout
    throw new Error(withDetails(`The update lock failed in the distribution (exit=${code})`, stderrTail.slice(-500)))
  }

  #open(config: ConnectionConfig, signal: AbortSignal | undefined) {
    if (!config.wslDistro) throw new Error('WSL distro is required.')
    const { remoteDirName, program } = this.#options
    const executor = new WslCommandExecutor(config.wslDistro, signal, program)
    const cleanupExecutor = new WslCommandExecutor(config.wslDistro, undefined, program)
    const host: HostSystem = {
      ...createPosixHost(executor, remoteDirName()),
      probe: (options) => probeOverStdin(executor, remoteDirName(), { ...options, decodeOutput: decodeWslOutput }),
      // It has this computer's line, and what this computer has fetched already.
      pull: null,
      deliver: (layers, onProgress) => stageWslLayers(executor, layers, remoteDirName(), onProgress, cleanupExecutor),
    }
    return { executor, host }
  }

  async #provide(
    host: HostSystem,
    config: ConnectionConfig,
    signal: AbortSignal = never,
    onProgress: OnProgress,
    options: ConnectOptions,
  ) {
    const name = config.name || config.wslDistro!
    const request = { ...options, signal, onProgress, promptHold: neverHeld }
    return provideServer(host, this.#options, name, request, tag).catch((err: unknown) => {
      throw signal.aborted ? abortError(signal) : err
    })
  }

  /**
   * Finds a program that passes bytes to a port of the distribution: the server's own Node.js, which is certain to be
   * there.
   */
  async #findRelay(executor: WslCommandExecutor, { wslDistro }: ConnectionConfig): Promise<StartRelay | undefined> {
    const { program, remoteDirName } = this.#options
    const node = `"$HOME"/'${remoteDirName()}/${serverFiles.node}'`
    const { stdout, exitCode } = await executor.execFile('sh', ['-c', `[ -x ${node} ] && printf %s ${node}`])
    if (exitCode !== 0 || !stdout) return undefined
    const relays = new WslCommandExecutor(wslDistro!, undefined, program)
    return (port) => relays.spawn(stdout, ['-e', relayProgram, String(port)], { stdio: ['pipe', 'pipe', 'ignore'] })
  }
}

/** Connects standard input and output with a port. The text stands between double quotes on a shell's command line. */
const relayProgram =
  "const socket = require('net').connect({ port: Number(process.argv[1]), host: '127.0.0.1', allowHalfOpen: true }); socket.on('error', () => process.exit(1)).on('end', () => process.exit()); process.stdin.pipe(socket).pipe(process.stdout)"

export async function stageWslLayers(
  executor: WslCommandExecutor,
  layers: readonly ServerLayer[],
  remoteDirName: string,
  onProgress: OnProgress,
  cleanupExecutor: WslCommandExecutor,
): Promise<LayerDelivery> {
  return deliverLayers(executor, layers, {
    remoteDirName,
    onProgress,
    cleanupExecutor,
    upload: (some, incoming) =>
      uploadLayersInPhase(some, onProgress, async ({ id, tarballPath }, name, size, leftMs, onBytes) => {
        try {
          await copyVerified(executor, tarballPath, `${remoteDirName}/${incoming}/${name}`, size, leftMs, onBytes)
        } catch (err) {
          if (!(err instanceof RemoteCopyMismatchError)) throw err
          throw new Error(
            `orvane-server install failed: layer '${id}' copy incomplete (remote ${err.actual.size ?? '?'} bytes, expected ${size}). If a bundle build is still running, wait for it to finish and reconnect.`,
            { cause: err },
          )
        }
      }),
  })
}
