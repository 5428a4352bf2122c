import { remotePlatformKey } from '#common/remote/platform-key.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { TimeoutHold } from '#backend/foundation/processes/time-limit.ts'
import { withDetails } from '../command-errors.ts'
import type { ConnectOptions } from '../connection-resolver.ts'
import { launchUntilAnnounce, ServerStartError } from '../install/announce.ts'
import type { LayerDelivery } from '../install/delivery.ts'
import type { HostSystem } from '../install/host-system.ts'
import { findPulledLayers } from '../install/layers/pull.ts'
import { selectLayersToShip, summarizeSelection } from '../install/layers/select-layers.ts'
import type { InstalledBuild } from '../install/posix/install-script.ts'
import type { DaemonStartOptions } from '../install/posix/running-server.ts'
import type { RemoteProbeResult } from '../install/probe.ts'
import type { RemoteServerBuildSource } from '../install/source/build-source.ts'
import type { OnProgress } from '../install/staged-command.ts'
import { RemoteServerStoppedError } from './connect-errors.ts'
import { planRemoteStart } from './start-plan.ts'

/** What is needed to install and start a server on a host, whichever way leads there. */
export interface ServerDelivery {
  source: RemoteServerBuildSource
  /** The version of the data that this desktop's build can read. */
  schemaVersion: number
  /** Answers the name of the server's folder, which lies below the home folder. */
  remoteDirName: () => string
  start: DaemonStartOptions
}

export interface StepOptions {
  signal: AbortSignal
  onProgress: OnProgress
}

/** How to reach a server that answers on its host. */
export interface ServerAddress {
  port: number
  token: string
}

/** The limits of a start that installs. The script prints signs of life, and may first wait for another install. */
const launchBudget = { stallMs: 90_000, ceilingMs: 30 * 60_000 }

/**
 * Brings what the host lacks of this desktop's build. The host fetches it from the store of layers, if there is one
 * that it reaches.
 */
export async function deliverBuild(
  host: HostSystem,
  probe: RemoteProbeResult,
  source: RemoteServerBuildSource,
  { signal, onProgress }: StepOptions,
  tag: string,
): Promise<LayerDelivery> {
  const platformKey = remotePlatformKey(probe.os, probe.arch)
  const layers = await source.resolveLayers(platformKey, { signal, onProgress })
  if (layers.length === 0) throw new Error('orvane-server install failed: no payload layers resolved for this arch.')
  const selection = selectLayersToShip(layers, probe.layerStamps)
  console.error(`[${tag}] layers: ${summarizeSelection(selection)}`)
  const pulled = host.pull && findPulledLayers(selection.toShip, (layer) => source.cdnLayerUrl(layer, platformKey))
  if (host.pull && pulled?.length) {
    try {
      return await host.pull(pulled, { signal, onProgress })
    } catch (err) {
      if (signal.aborted) throw err
      console.error(`[${tag}] the host could not fetch its layers; uploading them: ${errorMessage(err)}`)
    }
  }
  const there = await source.ensureLayersDownloaded(platformKey, selection.toShip, { signal, onProgress })
  try {
    return await host.deliver(there, onProgress)
  } catch (err) {
    if (err instanceof Error && saysFull(err.message)) err.message = withDetails(hostIsFull, err.message)
    throw err
  }
}

const hostIsFull = 'The disk of the host is full. Make room there, then connect again'
const saysFull = (message: string) => /No space left on device|Disk quota exceeded/.test(message)

type ProvideOptions = StepOptions & ConnectOptions & { promptHold: TimeoutHold }

/** Sees to it that a server runs on a host, and answers where. `hostName` is for the person. */
export async function provideServer(
  host: HostSystem,
  delivery: ServerDelivery,
  hostName: string,
  options: ProvideOptions,
  tag: string,
): Promise<ServerAddress> {
  try {
    return await findOrStartServer(host, delivery, hostName, options, tag)
  } catch (err) {
    if (err instanceof ServerStartError && err.explanation) err.message = err.explanation
    if (err instanceof Error && saysDamaged(err.message)) err.message = withDetails(arrivedDamaged, err.message)
    throw err
  }
}

const arrivedDamaged = 'The server did not arrive whole on the host. Connect again to send it anew'
const saysDamaged = (message: string) =>
  /failed sha256 verification|does not match the local file|uploaded layer \S+ is -?\d+ bytes/.test(message)

async function findOrStartServer(
  host: HostSystem,
  delivery: ServerDelivery,
  hostName: string,
  { signal, onProgress, promptHold, takeUpdateLock, ...options }: ProvideOptions,
  tag: string,
): Promise<ServerAddress> {
  const { source, schemaVersion, start } = delivery
  onProgress({ stage: 'probing' })
  const ownOwner = options.updateLockOwner ?? options.abandonedLockOwner
  const probe = await host.probe({ signal, onProgress, ownOwner })
  if (options.respectDeliberateStop && probe.stoppedOnPurpose) throw new RemoteServerStoppedError(hostName)
  const plan = planRemoteStart(probe, source.availableBuildId(), options)
  if (plan.kind === 'warm') return plan.daemon
  if (plan.kind === 'install' && !plan.prepared && takeUpdateLock) {
    // Whoever had the lock until now has most likely installed what this connect was about to bring.
    const lock = await takeUpdateLock()
    const locked = { ...options, signal, onProgress, promptHold, ...(lock && { updateLockOwner: lock.owner }) }
    try {
      return await findOrStartServer(host, delivery, hostName, locked, tag)
    } finally {
      await lock?.release()
    }
  }

  let build: InstalledBuild | undefined
  if (plan.kind === 'install') {
    const isPrepared = plan.prepared !== undefined && options.prepared?.consume() === true
    const brought = isPrepared ? plan.prepared! : await deliverBuild(host, probe, source, { signal, onProgress }, tag)
    // Packing may have made a newer build available.
    build = { ...brought, version: source.availableBuildId(), schemaVersion }
  }
  const replaceRunning = plan.kind === 'spawn' ? plan.replaceRunning : plan.installOptions.replaceRunning === true
  return launchUntilAnnounce(host.spawnServerScript({ ...(build && { build }), replaceRunning, start }), undefined, {
    ...launchBudget,
    label: build ? 'Remote install' : 'Remote start',
    promptHold,
    signal,
    onProgress,
  })
}
